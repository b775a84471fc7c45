import type { LiveState } from "../../../../common/voice/voiceRecords.ts";
import { condenseForSpeech } from "../speech/spokenText.ts";
import { toolOutcomeSentence } from "../speech/toolOutcome.ts";
import {
  type ControlAction,
  type Correction,
  classifyUtterance,
  type SpokenVerdict,
} from "./classifyUtterance.ts";
import { announcementKey, jobAnnouncement, type SpokenJob } from "./jobAnnouncement.ts";
import { createLiveDigest } from "./liveDigest.ts";
import { createSpeechQueue, type Speak } from "./speechQueue.ts";
import { createSpokenApprovals, type Timers } from "./spokenApprovals.ts";

/** A task of the conversation: an agent turn in a session of its own. */
export interface LiveTaskHandle {
  /** That of its session. */
  id: string;
  /** The model's answer and the rows of the turn; rejected when the turn failed. */
  done: Promise<{ text?: string; events?: unknown }>;
  /** Notes in the session what was said about the task, and what that rests on. */
  recordClaim(claim: SpokenClaim): unknown;
}

export interface SpokenClaim {
  basis: "tool_ledger" | "model_response" | "turn_error";
  text: string;
  spokenText: string;
}

export interface LiveOptions {
  startTask(text: string, options: { context: string }): LiveTaskHandle;
  speak: Speak;
  /** Called once, when the farewell waits to be spoken. */
  onEnd?(): void;
  /** Ends the running task and cuts what is being spoken. */
  requestStop?(): void;
  controls?: { pause(): void; resume(): void };
  digest?: ReturnType<typeof createLiveDigest>;
  approvalTimeoutMs?: number;
  /** Silence before the user is asked whether they are still there. */
  idleTimeoutMs?: number;
  idleGraceMs?: number;
  now?: () => number;
  timers?: Timers;
}

export type Live = ReturnType<typeof createLive>;

/** Holds a spoken conversation: what was said becomes tasks, answers and commands, and what came of them is spoken. */
export function createLive({
  startTask,
  speak,
  onEnd = () => {},
  requestStop = () => {},
  controls,
  digest = createLiveDigest(),
  approvalTimeoutMs = 60_000,
  idleTimeoutMs = 30 * 60_000,
  idleGraceMs = 60_000,
  now = Date.now,
  timers = globalThis,
}: LiveOptions) {
  const { say, clear } = createSpeechQueue(speak);
  const approvals = createSpokenApprovals({ say, timeoutMs: approvalTimeoutMs, timers });
  const announced = new Set<string>();
  /** Tasks that were stopped: what they still answer is dropped. */
  const abandoned = new WeakSet<LiveTaskHandle>();
  let running: LiveTaskHandle | null = null;
  let queued: string[] = [];
  let isActive = false;
  let isListening = false;
  let jobsAnnounced = 0;
  let lastReply = "";
  let lastUtteranceAt = 0;
  let isUnheardTold = false;
  let silence: ReturnType<typeof setTimeout> | undefined;

  const actions: Record<ControlAction, () => void> = {
    stop,
    end,
    pause() {
      if (!isListening) return;
      isListening = false;
      controls?.pause();
      say("Paused. Tap Resume when you want me to listen again.");
    },
    resume() {
      if (isListening) return;
      isListening = true;
      controls?.resume();
      say("Resumed. I'm listening.");
    },
    repeat: () => say(lastReply || "I haven't said anything yet."),
  };

  function start(): void {
    if (isActive) return;
    isActive = true;
    isListening = true;
    noteUtterance();
    say("Live is on. I'm listening.");
  }

  function end(): void {
    if (!isActive) return;
    isActive = false;
    isListening = false;
    timers.clearTimeout(silence);
    queued = [];
    approvals.denyAll();
    clear();
    say("Ending Live. Goodbye.");
    onEnd();
  }

  function noteUtterance(): void {
    isUnheardTold = false;
    lastUtteranceAt = now();
    timers.clearTimeout(silence);
    silence = timers.setTimeout(() => {
      say("Still there? I haven't heard anything for a while — I'll end Live in a minute.");
      silence = timers.setTimeout(end, idleGraceMs);
    }, idleTimeoutMs);
  }

  /** `spokenAt` is when it was begun, in milliseconds since the epoch. */
  function handleUtterance(text: string, spokenAt = now()): void {
    if (!isActive) return;
    const said = classifyUtterance(text, { pendingApproval: approvals.question() !== "" });
    if (!isListening && !(said.kind === "control" && said.action === "resume")) return;
    clear("announce");
    noteUtterance();
    if (said.kind === "control") actions[said.action]();
    else if (said.kind === "verdict") approvals.answer(said.verdict, spokenAt);
    else if (said.kind === "correction") correct(said.correction, said.prompt || text);
    else enqueue(text);
  }

  /** The end of "don't do it" isn't what the user said, but a "stop" among such words can only spare them something. */
  function handleRemnant(text: string): void {
    const said = classifyUtterance(text, { pendingApproval: approvals.question() !== "" });
    const isStop = said.kind === "control" && said.action === "stop";
    if (isStop || (said.kind === "verdict" && said.verdict === "deny")) handleUtterance(text);
  }

  function correct(correction: Correction, prompt: string): void {
    const isCalledOff = correction === "retraction" || correction === "cancellation";
    if (isCalledOff && !running) say("There is no active task to cancel.");
    else if (isCalledOff) stop();
    else {
      if (correction === "replacement" && running) stop();
      enqueue(prompt);
    }
  }

  function stop(): void {
    if (running) abandoned.add(running);
    clear();
    queued = [];
    approvals.denyAll();
    requestStop();
  }

  function enqueue(text: string): void {
    queued.push(text);
    startNext();
  }

  function startNext(): void {
    while (isActive && !running) {
      const text = queued.shift();
      if (text === undefined) return;
      try {
        running = startTask(text, { context: digest.render() });
        void follow(running, text);
      } catch {
        say("I couldn't start that task.");
      }
    }
  }

  async function follow(task: LiveTaskHandle, utterance: string): Promise<void> {
    const claim = await task.done.then(claimOf, () => failedClaim);
    // What is said doesn't depend on the note of it.
    void Promise.resolve(claim)
      .then((spoken) => task.recordClaim(spoken))
      .catch(() => {});
    if (!abandoned.has(task)) {
      lastReply = claim.spokenText;
      digest.addExchange(utterance, claim.spokenText);
      if (isActive) say(claim.spokenText);
    }
    running = null;
    startNext();
  }

  /** `source` is where the work came from, when this conversation didn't begin it. */
  function announceJob(job: SpokenJob, source: string | null = null): void {
    const key = isActive ? announcementKey(job) : null;
    if (!key || announced.has(key)) return;
    announced.add(key);
    const text = jobAnnouncement(job, source);
    if (!text) return;
    jobsAnnounced++;
    say(text, { priority: "announce" });
  }

  return {
    start,
    end,
    /** Ends the running task and what waits behind it, without a word. */
    stop,
    /** Listens again after a pause. */
    resume: () => isActive && actions.resume(),
    handleUtterance,
    /** Something said that may be cut off. */
    handleRemnant,
    /** Asks aloud whether a call may run. */
    async handleApprovalRequest(summary: string, signal?: AbortSignal): Promise<SpokenVerdict> {
      return isActive ? approvals.request(summary, signal) : "deny";
    },
    announceJob,
    /** Nothing of what the user says arrives. */
    tellUnheard(): void {
      if (!isActive || isUnheardTold) return;
      isUnheardTold = true;
      say("I can't hear you any more. End Live and start it again to reconnect.");
    },
    clearQueue: () => clear(),
    state: (): LiveState => ({
      active: isActive,
      listening: isListening,
      pendingApproval: approvals.question() !== "",
      approvalQuestion: approvals.question(),
      queuedUtterances: queued.length,
      jobsAnnounced,
      runningTaskId: running?.id ?? null,
      lastUtteranceAt,
    }),
  };
}

const failedText = "That task failed before it could report a result.";
const failedClaim: SpokenClaim = { basis: "turn_error", text: failedText, spokenText: failedText };

/** What the tools did is told from the session's rows; the model only answers. */
function claimOf({ text, events }: { text?: string; events?: unknown }): SpokenClaim {
  const outcome = toolOutcomeSentence(events);
  const answer = condenseForSpeech(text);
  return {
    basis: outcome ? "tool_ledger" : "model_response",
    text: outcome || answer,
    spokenText: [outcome, answer].filter(Boolean).join(" ") || "Done, with nothing to report.",
  };
}
