/*
 * Sorts the frames that come from the relay by their `t` and passes each to its handler:
 * controllers for sessions begun here on other devices, the executor for tasks asked of this
 * device, live audio for spoken conversations. `start` enters a controller under its sid,
 * `receive` feeds it the replies, and a final frame, a failed send or `close` takes it out again.
 * Controllers and executor share the one `send` from the options. A frame whose type is on no list
 * is dropped silently.
 */
import { isOneOf, recordOf, textOf, type UnknownRecord } from "../../../common/records.ts";
import type { DeviceDescriptor } from "../../../common/remote/remoteStatus.ts";
import { isExecutorRole, rosterOf } from "./protocol/devices.ts";
import {
  clipRemoteText,
  liveFrameTypes,
  makeFrame,
  type RelayFrame,
  replyFrameTypes,
  requestFrameTypes,
} from "./protocol/frames.ts";
import { type Controller, type ControllerOptions, createController } from "./sessions/controller.ts";
import { createExecutor, type ExecutorOptions } from "./sessions/executor.ts";

export interface RelayLinkOptions extends Omit<ExecutorOptions, "send"> {
  send(frame: RelayFrame): void;
  /** This device as it is now. */
  self(): DeviceDescriptor;
  onPresence(devices: DeviceDescriptor[]): void;
  onError(detail: UnknownRecord): void;
  /** Holds spoken conversations for other devices. */
  liveAudio?: { handle(frame: RelayFrame): void; stopAll(): void };
}

export type RelayLink = ReturnType<typeof createLink>;

/** Gives the device its place among the user's others: it hands each frame to whom it is for. */
export function createLink({ send, self, onPresence, onError, liveAudio, ...work }: RelayLinkOptions) {
  const controllers = new Map<string, Controller>();
  // The role is read once, when the link is made, so a later change of role needs a new link.
  // Without an executor, task requests end at the `?.` calls below.
  const executor = isExecutorRole(self().role) ? createExecutor({ send, ...work }) : null;

  /** Feeds a session of another device; true when it is steered from here. */
  function feed(sid: unknown, frame: RelayFrame): void {
    const controller = controllers.get(textOf(sid));
    controller?.feed(frame);
    // Dropped after the feed, so that the controller still sees its last frame. Later frames with
    // this sid find no controller and are ignored.
    if (frame.t === "session.done" || frame.t === "session.rejected") controllers.delete(textOf(sid));
  }

  return {
    /** Introduces the device. */
    hello(): RelayFrame {
      const device = self();
      return makeFrame("hello", { role: device.role, device });
    },
    receive(frame: RelayFrame): void {
      const { t, sid } = frame;
      if (t === "welcome" || t === "presence") {
        const devices = rosterOf(t === "welcome" ? frame.peers : frame.devices);
        if (devices) onPresence(devices);
      } else if (t === "error") {
        onError(frame);
        const text = clipRemoteText(frame.message) || "Remote error.";
        controllers.get(textOf(sid))?.settle({ text, stopped: true, error: true });
      } else if (isOneOf(t, replyFrameTypes)) feed(sid, frame);
      else if (isOneOf(t, liveFrameTypes)) liveAudio?.handle(frame);
      else if (isOneOf(t, requestFrameTypes)) {
        executor?.handle(frame);
        // A stop may be meant for a task or for a spoken conversation, so both are told.
        if (t === "session.stop") liveAudio?.handle(frame);
      }
    },
    /** A frame was given up. */
    sendFailed(failure: { status?: number; frame: RelayFrame }): void {
      onError({ code: "send_failed", ...failure });
      const sid = textOf(recordOf(failure.frame).sid);
      const text = "Couldn't reach the relay to control this session.";
      controllers.get(sid)?.settle({ text, stopped: true, error: true });
      // Taken out after it was settled, so that a late reply can't reach a session already told as
      // failed.
      controllers.delete(sid);
    },
    /** Begins a task on another device. */
    start(options: Omit<ControllerOptions, "send">): Controller {
      const controller = createController({ ...options, send });
      controllers.set(controller.sid, controller);
      return controller;
    },
    askAgain: () => executor?.askAgain(),
    stopIncoming: (sid: string) => executor?.stop(sid),
    close(): void {
      executor?.stopAll();
      liveAudio?.stopAll();
      for (const controller of controllers.values()) controller.stop();
      controllers.clear();
    },
  };
}
