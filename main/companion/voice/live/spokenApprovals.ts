import type { SpokenVerdict } from "./classifyUtterance.ts";
import type { SpeechQueue } from "./speechQueue.ts";

/** What the conversation measures its silences with. */
export type Timers = Pick<typeof globalThis, "setTimeout" | "clearTimeout">;

interface SpokenApproval {
  /** What is to be done, such as "delete 3 files". */
  summary: string;
  resolve(verdict: SpokenVerdict): void;
  /** When the user had heard or read the question; null before. */
  knownAt: number | null;
  wasReprompted: boolean;
  timer?: ReturnType<typeof setTimeout>;
}

export interface SpokenApprovalsOptions {
  say: SpeechQueue["say"];
  timeoutMs: number;
  timers: Timers;
}

/** Asks aloud whether calls may run, one after the other. */
export function createSpokenApprovals({ say, timeoutMs, timers }: SpokenApprovalsOptions) {
  let pending: SpokenApproval | null = null;
  let waiting: SpokenApproval[] = [];

  const questionOf = ({ summary }: SpokenApproval) => `Mivo wants to: ${summary}. Approve, deny, or report?`;

  const noteKnown = (approval: SpokenApproval, at: number | null) => {
    approval.knownAt ??= at;
  };

  function ask(approval: SpokenApproval): void {
    pending = approval;
    say(questionOf(approval), {
      after(knownAt) {
        noteKnown(approval, knownAt);
        if (pending !== approval) return;
        approval.timer = timers.setTimeout(() => giveUp(approval, "I didn't hear back"), timeoutMs);
      },
    });
  }

  function giveUp(approval: SpokenApproval, why: string): void {
    const [first = "", ...rest] = approval.summary;
    say(`${why}, so I didn't ${first.toLowerCase()}${rest.join("")}.`);
    settle("deny");
  }

  function settle(verdict: SpokenVerdict): void {
    if (!pending) return;
    timers.clearTimeout(pending.timer);
    pending.resolve(verdict);
    pending = null;
    const next = waiting.shift();
    if (next) ask(next);
  }

  /** Nobody needs the answer any more. */
  function withdraw(approval: SpokenApproval): void {
    waiting = waiting.filter((other) => other !== approval);
    if (pending === approval) settle("deny");
    else approval.resolve("deny");
  }

  return {
    /** The one that waits for its answer; empty without one. */
    question: () => (pending ? questionOf(pending) : ""),
    /** The signal is that of the task that asks. */
    request(summary: string, signal?: AbortSignal): Promise<SpokenVerdict> {
      return new Promise((resolve) => {
        // A task that was stopped may still come to its next call.
        if (signal?.aborted) return resolve("deny");
        const what = summary.trim() || "run that";
        const approval = { summary: what, resolve, knownAt: null, wasReprompted: false };
        signal?.addEventListener("abort", () => withdraw(approval), { once: true });
        if (pending) waiting.push(approval);
        else ask(approval);
      });
    },
    /** The verdict is null when the answer wasn't clear. */
    answer(verdict: SpokenVerdict | null, spokenAt: number): void {
      if (!pending) return;
      // Nobody approves what they didn't know yet: such a word was meant for something else.
      if (verdict === "run" && (pending.knownAt === null || spokenAt < pending.knownAt)) return;
      if (verdict) settle(verdict);
      else if (pending.wasReprompted) giveUp(pending, "I didn't get a clear answer");
      else {
        const unclear = pending;
        unclear.wasReprompted = true;
        say(`Sorry, I didn't catch that. ${questionOf(unclear)}`, { after: (at) => noteKnown(unclear, at) });
      }
    },
    denyAll(): void {
      for (const { resolve } of waiting) resolve("deny");
      waiting = [];
      settle("deny");
    },
  };
}
