/** How long ago something was, for people; after a week its date, and nothing for an unreadable time. */
export function relativeTime(time: string | number | Date, now: number): string {
  const date = new Date(time);
  const seconds = (now - date.getTime()) / 1000;
  if (Number.isNaN(seconds)) return "";
  const [minutes, hours, days] = [seconds / 60, seconds / 3600, seconds / 86_400];
  if (seconds < 45) return "just now";
  if (seconds < 90) return "1m ago";
  if (minutes < 45) return `${Math.round(minutes)}m ago`;
  if (minutes < 90) return "1h ago";
  if (hours < 22) return `${Math.round(hours)}h ago`;
  if (hours < 36) return "1d ago";
  return days < 7 ? `${Math.round(days)}d ago` : date.toLocaleDateString();
}

/** One timer for every relative time on the page. */
const everyMs = 30_000;
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;
let current = Date.now();

export const nowTicker = {
  now: () => current,
  subscribe(listener: () => void): () => void {
    if (listeners.size === 0) {
      current = Date.now();
      timer = setInterval(() => {
        current = Date.now();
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
