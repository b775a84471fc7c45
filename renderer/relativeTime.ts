/** How long ago something was, for people. */
const units: readonly [seconds: number, name: string][] = [
  [86_400, "d"],
  [3600, "h"],
  [60, "m"],
];

/**
 * The largest unit that fits is rounded down: 5400 seconds give "1h ago". A time in the future
 * counts as now, and one that can't be read gives an empty text.
 */
export function relativeTime(time: string | number, now: number): string {
  const seconds = Math.max(0, Math.floor((now - new Date(time).getTime()) / 1000));
  if (!Number.isFinite(seconds)) return "";
  const unit = units.find(([length]) => seconds >= length);
  return unit ? `${Math.floor(seconds / unit[0])}${unit[1]} ago` : "just now";
}

/** One timer for every relative time on the page. */
const everyMs = 30_000;
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;
let current = Date.now();

export const nowTicker = {
  now: () => current,
  subscribe(listener: () => void): () => void {
    // Nothing updates the time while nobody listens, so the first listener sets it anew.
    if (listeners.size === 0) {
      current = Date.now();
      timer = setInterval(() => {
        current = Date.now();
        // A copy, so that a listener added during the round waits for the next tick.
        for (const hear of [...listeners]) hear();
      }, everyMs);
    }
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0) clearInterval(timer);
    };
  },
};
