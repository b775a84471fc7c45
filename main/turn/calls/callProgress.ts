/** What the user sees of a tool call while it runs: its output when it takes long, and a line on how far it is. */
import { isCount } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { clipText } from "../../../common/text/text.ts";
import { toolOutputBudget } from "../../tools/shell/outputBounds.ts";

const outputHoldMs = 1000;
/** A program may print its progress dot by dot. */
const outputSpacingMs = 100;
const idleNoticeMs = 1000;
const statusSpacingMs = 250;
const statusTextLimit = 239;

export interface CallProgressOptions {
  tool: string;
  callId: string;
  emit: (event: SessionEvent) => void;
  now?: () => number;
  schedule?: (action: () => void, ms: number) => unknown;
  cancel?: (timer: never) => void;
}

export interface ToolStatus {
  text: string;
  progress?: number;
  total?: number;
}

const defaults = {
  now: Date.now,
  schedule: (action: () => void, ms: number): unknown => setTimeout(action, ms),
  cancel: clearTimeout as (timer: never) => void,
};

/** Says nothing of a short call, whose output comes with its result. */
export function createOutputStreamer(options: CallProgressOptions): {
  onOutput(chunk: string): void;
  finish(): void;
} {
  // Callers leave out what they don't replace: an option given as undefined would overwrite its
  // default.
  const { tool, callId, emit, now, schedule, cancel } = { ...defaults, ...options };
  const startedAt = now();
  let held = "";
  // Characters that may still be taken over the whole call. Held text counts as soon as it
  // arrives, and sending it gives nothing back.
  let left = toolOutputBudget;
  let state: "holding" | "streaming" | "finished" = "holding";

  let isSendDue = false;
  const send = () => {
    isSendDue = false;
    if (held) emit({ type: "tool_output", tool, callId, output: held });
    held = "";
  };
  const stream = () => {
    state = "streaming";
    send();
  };
  // The state is checked because finish may have come first, and a cancel passed in need not stop
  // the timer.
  const timer = schedule(() => {
    if (state === "holding") stream();
  }, outputHoldMs);

  return {
    onOutput(chunk) {
      if (state === "finished" || typeof chunk !== "string" || !chunk || left <= 0) return;
      const taken = chunk.slice(0, left);
      left -= taken.length;
      held += taken;
      // While holding, text only gathers for the timer above. While a send is due, it joins that
      // send, so a burst of dots becomes one event.
      if (state !== "streaming" || isSendDue) return;
      isSendDue = true;
      schedule(() => {
        // finish doesn't cancel this timer; the state alone keeps it from sending afterwards.
        if (state === "streaming") send();
      }, outputSpacingMs);
    },
    finish() {
      cancel(timer as never);
      // The clock is asked as well, since a call may pass the hold before its timer had a chance
      // to fire. A call that ends after 300 ms sends nothing here.
      if (state === "streaming" || now() - startedAt >= outputHoldMs) stream();
      // Must follow stream, which sets the state to "streaming" and would reopen a finished call.
      state = "finished";
    },
  };
}

/** At most four lines a second; the ones between are dropped. */
export function createStatusThrottle(options: CallProgressOptions): {
  onStatus(status: ToolStatus): void;
  finish(): void;
} {
  const { tool, callId, emit, now, schedule, cancel } = { ...defaults, ...options };
  // Null until a first line is shown. The idle notice sets it too, so a status 100 ms after the
  // notice is dropped.
  let shownAt: number | null = null;
  let isFinished = false;

  const show = (text: string, numbers: Partial<ToolStatus> = {}) => {
    shownAt = now();
    emit({ type: "tool_status", tool, callId, text, ...numbers });
  };
  const timer = schedule(() => {
    if (!isFinished && shownAt === null) show("Still working…");
  }, idleNoticeMs);

  return {
    onStatus(status) {
      if (isFinished || typeof status?.text !== "string") return;
      const text = clipText(status.text.trim(), statusTextLimit);
      // A dropped line isn't kept for later: of lines at 0, 100 and 300 ms, the first and third
      // are shown. Blank text is dropped without starting a new wait.
      if (!text || (shownAt !== null && now() - shownAt < statusSpacingMs)) return;
      const { progress, total } = status;
      // A number that isCount refuses, such as NaN, leaves its field out of the event altogether.
      show(text, { ...(isCount(progress) && { progress }), ...(isCount(total) && { total }) });
    },
    finish() {
      isFinished = true;
      cancel(timer as never);
    },
  };
}
