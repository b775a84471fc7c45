import type { QuestionAnswers } from "../../../../common/jobs/agentQuestion.ts";
import { errorText, isOneOf, type UnknownRecord } from "../../../../common/records.ts";
import { compositeKey } from "../../../../common/text/text.ts";
import { makeFrame, newCallId, type RelayFrame, requestFrameTypes } from "../protocol/frames.ts";
import { type RemoteVerdict, type RequestFrame, validateExecutorFrame } from "../protocol/requestFrames.ts";

export interface RemoteAnswer {
  verdict: RemoteVerdict;
  always: boolean;
}

/** A task that another device asks for. */
export type RemoteStart = Extract<RequestFrame, { t: "session.start" }>;

export interface RemoteRun extends RemoteStart {
  signal: AbortSignal;
  /** Tells which session here the result belongs to. */
  onThread(id: string): void;
  onEvent(event: UnknownRecord): void;
  /** Asks the user at the other device. */
  requestApproval(request: UnknownRecord): Promise<RemoteAnswer>;
}

export interface JobAnswer {
  jobId: string;
  requestId: string;
  answer: QuestionAnswers;
}

export interface ExecutorOptions {
  send(frame: RelayFrame): void;
  runSession(run: RemoteRun): Promise<UnknownRecord>;
  /** Whether others may run tasks here now. */
  allowRemote(): boolean;
  /** True when the answer was taken. */
  onJobAnswer(answer: JobAnswer): boolean | Promise<boolean>;
  /** A frame was refused or repaired. */
  onInvalidFrame(detail: UnknownRecord): void;
}

interface RunningSession {
  from?: string;
  controller: AbortController;
  approvals: Map<string, PendingApproval>;
}

interface PendingApproval {
  question: RelayFrame;
  resolve(answer: RemoteAnswer): void;
}

/** How long ended sessions are remembered. A start may be sent twice, as when the relay's answer to it was lost. */
const endedMemoryMs = 24 * 3_600_000;

/** Does what the user's other devices ask of this one. */
export function createExecutor({
  send,
  runSession,
  allowRemote,
  onJobAnswer,
  onInvalidFrame,
}: ExecutorOptions) {
  const running = new Map<string, RunningSession>();
  /** When each session ended, the oldest first. */
  const ended = new Map<string, number>();
  /** Answers to jobs that were accepted. One that is sent twice is no failure the second time. */
  const taken = new Set<string>();

  function hasEnded(sid: string): boolean {
    for (const [known, endedAt] of ended) {
      if (endedAt > Date.now() - endedMemoryMs) break;
      ended.delete(known);
    }
    return ended.has(sid);
  }

  async function start(frame: RemoteStart): Promise<void> {
    const { sid, from } = frame;
    if (running.has(sid) || hasEnded(sid)) return;
    if (!allowRemote()) {
      const message = "This device isn't accepting remote tasks.";
      send(makeFrame("session.rejected", { sid, reason: "not_sharing", message }));
      return;
    }
    const session: RunningSession = { from, controller: new AbortController(), approvals: new Map() };
    running.set(sid, session);
    send(makeFrame("session.accepted", { sid }));
    let thread: string | undefined;
    const done = (result: UnknownRecord) =>
      send(makeFrame("session.done", { sid, ...(thread && { thread }), result }));
    try {
      const result = await runSession({
        ...frame,
        signal: session.controller.signal,
        onThread: (id) => {
          thread = id;
        },
        onEvent: (event) => send(makeFrame("session.event", { sid, event })),
        requestApproval(request) {
          // A turn that was stopped may still come to its next call.
          if (session.controller.signal.aborted) return Promise.resolve({ verdict: "deny", always: false });
          const callId = newCallId();
          const question = makeFrame("session.approval", { sid, callId, request });
          return new Promise((resolve) => {
            session.approvals.set(callId, { question, resolve });
            send(question);
          });
        },
      });
      done(result);
    } catch (error) {
      done({ text: `Remote task failed: ${errorText(error)}`, stopped: true, error: true });
    }
    denyAll(session);
    running.delete(sid);
    ended.set(sid, Date.now());
  }

  function approve(frame: Extract<RequestFrame, { t: "session.approve" }>): void {
    const { sid, callId, from, verdict, always } = frame;
    const session = running.get(sid);
    // Only the device that asked for the work may allow what it does.
    if (!session || session.from !== from) return;
    session.approvals.get(callId)?.resolve({ verdict, always });
    session.approvals.delete(callId);
  }

  function stop(sid: string): void {
    const session = running.get(sid);
    if (!session) return;
    session.controller.abort();
    denyAll(session);
  }

  function denyAll({ approvals }: RunningSession): void {
    for (const { resolve } of approvals.values()) resolve({ verdict: "deny", always: false });
    approvals.clear();
  }

  async function answerJob({ from, ...given }: Extract<RequestFrame, { t: "jobs.answer" }>): Promise<void> {
    const { jobId, requestId, answer } = given;
    const key = compositeKey(from, jobId, requestId);
    const isTaken = await Promise.resolve({ jobId, requestId, answer })
      .then(onJobAnswer)
      .catch(() => false);
    if (isTaken === true) taken.add(key);
    if (from) send(makeFrame("jobs.answer.result", { to: from, jobId, requestId, ok: taken.has(key) }));
  }

  return {
    handle(given: RelayFrame): void {
      if (!isOneOf(given.t, requestFrameTypes)) return;
      const checked = validateExecutorFrame(given);
      if (!checked.ok) {
        const { t, sid, field } = checked;
        onInvalidFrame({ t, sid, field });
        if (t === "session.start" && sid && !running.has(sid)) {
          const message = "Unsupported remote inference request.";
          send(makeFrame("session.rejected", { sid, reason: "bad_request", message }));
        }
        return;
      }
      const { frame, clamped } = checked;
      if (clamped.length > 0) onInvalidFrame({ t: frame.t, sid: "sid" in frame ? frame.sid : null, clamped });
      if (frame.t === "session.start") void start(frame);
      else if (frame.t === "session.stop") stop(frame.sid);
      else if (frame.t === "jobs.answer") void answerJob(frame);
      else approve(frame);
    },
    /** Sends the open questions once more, for devices that were away. */
    askAgain(): void {
      for (const { approvals } of running.values()) {
        for (const { question } of approvals.values()) send(question);
      }
    },
    stop,
    stopAll(): void {
      for (const sid of [...running.keys()]) stop(sid);
    },
  };
}
