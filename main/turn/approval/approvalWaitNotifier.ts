/** Reminds the user of a waiting approval while they are elsewhere. */
import { countOf } from "../../../common/text/text.ts";

export interface WaitNotifierOptions {
  notify(notice: { title: string; body: string }): void;
  /** One of the program's windows has the focus. */
  focused(): boolean;
  now?: () => number;
  every?: number;
  repeat?: (action: () => void, ms: number) => () => void;
}

export interface BlockedApproval {
  id: string;
  /** The user is waiting for this very turn. There is no reminder of any other. */
  foreground: boolean;
  /** What is asked about. */
  what: string;
}

export interface ApprovalWaitNotifier {
  blocked(approval: BlockedApproval): void;
  resolved(id: string): void;
  stop(): void;
}

export function createApprovalWaitNotifier({
  notify,
  focused,
  now = Date.now,
  every = 300_000,
  repeat = (action, ms) => {
    const timer = setInterval(action, ms);
    timer.unref();
    return () => clearInterval(timer);
  },
}: WaitNotifierOptions): ApprovalWaitNotifier {
  const waiting = new Map<string, () => void>();

  return {
    blocked({ id, foreground, what }) {
      if (!foreground || waiting.has(id)) return;
      const since = now();
      const check = () => {
        if (focused()) return;
        const minutes = Math.floor((now() - since) / 60_000);
        const wait = minutes > 0 ? ` — waiting ${countOf(minutes, "minute")}` : "";
        try {
          notify({
            title: `Mivo is waiting for you${wait}`,
            body: `Nothing runs until you choose: ${what}`,
          });
        } catch {
          // The approval is on the screen in any case.
        }
      };
      waiting.set(id, repeat(check, every));
      check();
    },
    resolved(id) {
      waiting.get(id)?.();
      waiting.delete(id);
    },
    stop() {
      for (const end of waiting.values()) end();
      waiting.clear();
    },
  };
}
