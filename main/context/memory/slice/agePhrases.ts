/** How long ago something was, in words. */
import { countOf } from "../../../../common/text/text.ts";
import { dayMs } from "../asks/scores.ts";

const hourMs = 3_600_000;
const minuteMs = 60_000;

export type Stamp = number | null | undefined;

/**
 * Zero passes here, while NaN and the infinities count as unknown, so later arithmetic only meets
 * finite numbers.
 */
function isStamp(value: Stamp): value is number {
  return typeof value === "number" && Number.isFinite(value);
}

/** In the largest unit that says enough; empty when either time isn't known. */
export function agePhrase(stamp: Stamp, now: Stamp): string {
  if (!isStamp(stamp) || !isStamp(now)) return "";
  // Counts full spans of 24 hours, not calendar days: 30 hours ago gives 1, "yesterday". A stamp
  // ahead of now is clamped to 0 and reads as "today".
  const days = Math.floor(Math.max(0, now - stamp) / dayMs);
  if (days === 0) return "today";
  if (days === 1) return "yesterday";
  if (days < 14) return `${days} days ago`;
  // Rounded, not floored: 59 days is 8.4 weeks, so "8 weeks ago", and 60 days starts the months at
  // 2.
  return days < 60 ? `${Math.round(days / 7)} weeks ago` : `${Math.round(days / 30)} months ago`;
}

/** The same for several, told apart where they would read alike. */
export function agePhrases(stamps: readonly Stamp[], now: Stamp): string[] {
  const newest = new Map<string, number>();
  const phrases = stamps.map((stamp) => agePhrase(stamp, now));
  for (const [index, phrase] of phrases.entries()) {
    // Unknown stamps all share the empty phrase; their 0 never shows, because only a non-empty
    // phrase gets a suffix below.
    newest.set(phrase, Math.max(newest.get(phrase) ?? Number.NEGATIVE_INFINITY, stamps[index] ?? 0));
  }
  return phrases.map((phrase, index) => {
    const gap = (newest.get(phrase) ?? 0) - (stamps[index] ?? 0);
    return phrase && gap > 0 ? `${phrase}, ${earlierPhrase(gap)}` : phrase;
  });
}

export function earlierPhrase(gapMs: number): string {
  const units = [
    ["day", dayMs],
    ["hour", hourMs],
    ["minute", minuteMs],
  ] as const;
  const unit = units.find(([, length]) => gapMs >= length);
  // The gap is at least one unit long, so the rounded count is never 0: 90 minutes gives 2 hours.
  return unit ? `${countOf(Math.round(gapMs / unit[1]), unit[0])} earlier` : "moments earlier";
}

/** The short form beside places. */
export function dayAge(now: Stamp, stamp: Stamp): string {
  // A stamp of 0 stands for no known use here, unlike in agePhrase.
  if (!isStamp(now) || !isStamp(stamp) || stamp === 0) return "";
  const days = Math.floor(Math.max(0, now - stamp) / dayMs);
  return days === 0 ? "today" : `${days}d ago`;
}
