import type { SpokenVerdict } from "./classifyUtterance.ts";
import type { SpeechQueue } from "./speechQueue.ts";

/** What the conversation measures its silences with. */
export type Timers = Pick<typeof globalThis, "setTimeout" | "clearTimeout">;

interface SpokenApproval {
  /** What is to be done, such as "delete 3 files". */
  summary: string;
  resolve(verdict: SpokenVerdict): void;
  /** Nobody approves what they can't have heard. */
  wasSent: boolean;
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

  function ask(approval: SpokenApproval): void {
    pending = approval;
    say(`Mivo wants to: ${approval.summary}. Approve, deny, or report?`, {
      onSent: () => {
        approval.wasSent = true;
      },
      after() {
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

  return {
    isPending: () => pending !== null,
    request(summary: string): Promise<SpokenVerdict> {
      return new Promise((resolve) => {
        const what = summary.trim() || "run that";
        const approval = { summary: what, resolve, wasSent: false, wasReprompted: false };
        if (pending) waiting.push(approval);
        else ask(approval);
      });
    },
    /** Null when the answer wasn't clear. */
    answer(verdict: SpokenVerdict | null): void {
      if (!pending) return;
      if (verdict === "run" && !pending.wasSent) return;
      if (verdict) settle(verdict);
      else if (pending.wasReprompted) giveUp(pending, "I didn't get a clear answer");
      else {
        pending.wasReprompted = true;
        say(`Sorry, I didn't catch that. Mivo wants to: ${pending.summary}. Approve, deny, or report?`);
      }
    },
    denyAll(): void {
      for (const { resolve } of waiting) resolve("deny");
      waiting = [];
      settle("deny");
    },
  };
}
