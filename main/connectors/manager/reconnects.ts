/** When lost connections are tried again, and how often. */
import type { ConnectorRecovery } from "../../../common/connectors/connectorState.ts";

export interface ReconnectOptions {
  /** Waits before the first, second … try. */
  delays: readonly number[];
  timers: Pick<typeof globalThis, "setTimeout" | "clearTimeout">;
  now: () => number;
  onWait(id: string, text: string): void;
  retry(id: string): void;
}

interface Attempt {
  /**
   * Tries scheduled so far, the waiting one included; it is also the index of the next delay.
   */
  count: number;
  /**
   * Set only while a try is waiting.
   */
  timer: ReturnType<typeof setTimeout> | null;
}

export function createReconnects({ delays, timers, now, onWait, retry }: ReconnectOptions) {
  const attempts = new Map<string, Attempt>();
  const connectedSince = new Map<string, number>();
  // A connection must outlast all waits together to count as sound: with 1000, 2000 and 4000 that
  // is more than 7000 ms.
  const longEnoughMs = delays.reduce((sum, delay) => sum + delay, 0);

  // Cancels a waiting try and drops the count, so that the next loss begins with the first delay
  // again.
  function reset(id: string): void {
    const timer = attempts.get(id)?.timer;
    if (timer) timers.clearTimeout(timer);
    attempts.delete(id);
  }

  return {
    reset,
    noteConnected: (id: string) => void connectedSince.set(id, now()),
    schedule(id: string): void {
      const since = connectedSince.get(id);
      // Taken out at once, so that one connection can clear the count only once; a try that fails
      // without connecting finds no time here and keeps counting.
      connectedSince.delete(id);
      // One that holds for a while is sound; one that breaks again and again must not be tried for ever.
      if (since !== undefined && now() - since > longEnoughMs) reset(id);
      const attempt = attempts.get(id) ?? { count: 0, timer: null };
      const delayMs = delays[attempt.count];
      // Nothing happens when a try is already waiting or the delays are used up. With three
      // delays, a count of 3 finds no fourth one, and no notice is given.
      if (attempt.timer || delayMs === undefined) return;
      attempt.count++;
      attempt.timer = timers.setTimeout(() => {
        // Cleared before the retry, or a loss reported from within it would look like one that is
        // still waiting and be ignored.
        attempt.timer = null;
        retry(id);
      }, delayMs);
      attempts.set(id, attempt);
      onWait(id, `retry ${attempt.count}/${delays.length} in ${delayMs}ms`);
    },
    /** What the user is told while a try is waiting. */
    recovery(id: string): ConnectorRecovery | null {
      const { count, timer } = attempts.get(id) ?? { count: 0, timer: null };
      // The count was raised when the timer was set, so the present wait lies one place before it.
      const delayMs = delays[count - 1];
      if (!timer || delayMs === undefined) return null;
      const recovery = { attempt: count, attempts: delays.length, delayMs };
      return { ...recovery, text: reconnectText(recovery) };
    },
    forget(id: string): void {
      reset(id);
      connectedSince.delete(id);
    },
    dispose(): void {
      for (const id of [...attempts.keys()]) reset(id);
      connectedSince.clear();
    },
  };
}

export function reconnectText({ attempt, attempts, delayMs }: Omit<ConnectorRecovery, "text">): string {
  // Waits under a second keep one decimal, longer ones are rounded: 500 ms gives 0.5s, 1500 ms
  // gives 2s.
  const seconds = delayMs < 1000 ? (delayMs / 1000).toFixed(1) : Math.round(delayMs / 1000);
  return `Connection lost — reconnecting in ${seconds}s (attempt ${attempt} of ${attempts}).`;
}
