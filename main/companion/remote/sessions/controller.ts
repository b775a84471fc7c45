/*
 * Starts one task on another device and turns the frames that come back into handler calls. The
 * start frame leaves while the controller is being created, and the caller then passes the
 * session's frames to feed. A rejection and a final frame both end in settle, which lets one
 * result through to onDone. Approving and stopping only send a frame: the session stays open until
 * a last frame arrives or the caller settles it.
 */
import type { UnknownRecord } from "../../../../common/records.ts";
import { makeFrame, newSessionId, type RelayFrame } from "../protocol/frames.ts";
import { type SessionResult, validateControllerFrame } from "../protocol/replyFrames.ts";
import type { RemoteVerdict } from "../protocol/requestFrames.ts";

export interface ControllerOptions {
  send(frame: RelayFrame): void;
  /** The device that is to do the work. */
  to: string;
  /** A request to the model service; made from the prompt when it is left out. */
  request?: UnknownRecord;
  prompt?: string;
  model?: string;
  extensions?: UnknownRecord;
  context?: UnknownRecord;
  live?: { conversationId: string };
  /** The other device's session to go on with. */
  thread?: string;
  handlers?: Partial<ControllerHandlers>;
}

export interface ControllerHandlers {
  onAccepted(by: { from?: string }): void;
  onReject(reason: string, message: string): void;
  onEvent(event: unknown): void;
  onApproval(question: { callId: string; request: UnknownRecord }): void;
  onThread(thread: string): void;
  /** Called once, however the session ends. */
  onDone(result: SessionResult): void;
}

export type Controller = ReturnType<typeof createController>;

/** Begins a task on another device and follows it. */
export function createController({
  send,
  to,
  prompt = "",
  model = "morvane-1",
  request = { model, messages: [{ role: "user", content: prompt }] },
  context = {},
  live,
  thread,
  extensions,
  handlers = {},
}: ControllerOptions) {
  // Goes into each frame sent from here. Feed doesn't compare it with what arrives, so the caller
  // must pass on only this session's frames.
  const sid = newSessionId();
  let isSettled = false;

  const own = {
    ...(Object.keys(context).length > 0 && { context }),
    ...(live && { live }),
    ...(thread && { thread }),
  };
  // Given extensions replace context, live and thread altogether. With only a thread "t1" the
  // result is { mivo: { thread: "t1" } }, and with nothing to add the key is left out of the
  // frame.
  const added = extensions ?? (Object.keys(own).length > 0 ? { mivo: own } : undefined);
  send(makeFrame("session.start", { sid, to, request, ...(added && { extensions: added }) }));

  function settle(result: SessionResult): void {
    if (isSettled) return;
    // Set before the handler runs, so that settling again from within onDone does nothing.
    isSettled = true;
    handlers.onDone?.(result);
  }

  return {
    sid,
    to,
    settled: () => isSettled,
    settle,
    feed(given: RelayFrame): void {
      const checked = validateControllerFrame(given);
      if (!checked.ok) return;
      const { frame } = checked;
      const { t } = frame;
      if (t === "session.accepted") handlers.onAccepted?.({ from: frame.from });
      else if (t === "session.event") handlers.onEvent?.(frame.event);
      else if (t === "session.approval") {
        handlers.onApproval?.({ callId: frame.callId, request: frame.request });
      } else if (t === "session.rejected") {
        const { reason, message } = frame;
        handlers.onReject?.(reason, message);
        settle({ text: message || "The device declined the task.", stopped: true, rejected: true });
      } else {
        // The thread is told before the result, so onDone can already rely on it.
        if (frame.thread) handlers.onThread?.(frame.thread);
        settle(frame.result);
      }
    },
    approve: (callId: string, verdict: RemoteVerdict, always = false) =>
      send(makeFrame("session.approve", { sid, to, callId, verdict, always })),
    stop: () => send(makeFrame("session.stop", { sid, to })),
  };
}
