/** Finds what is usually meant, or which place is usually used, among several that were. */
import { dayMs, recency } from "./scores.ts";

export interface ReadingUse {
  reading: string;
  /** Missing: now. */
  ts?: number;
}

export interface WeighedReading {
  reading: string;
  weight: number;
  /** Of the weight of all. */
  share: number;
}

/** Heaviest first; recent uses weigh more. */
export function weighReadings(
  uses: readonly ReadingUse[],
  { now, halfLifeMs = 30 * dayMs }: { now?: number; halfLifeMs?: number } = {},
): WeighedReading[] {
  const weights = new Map<string, number>();
  for (const use of uses) {
    const reading = use.reading.trim();
    if (!reading) continue;
    const weight = recency(use.ts ?? now ?? 0, now, halfLifeMs);
    weights.set(reading, (weights.get(reading) ?? 0) + weight);
  }
  const total = [...weights.values()].reduce((sum, weight) => sum + weight, 0);
  if (total === 0) return [];
  return [...weights]
    .map(([reading, weight]) => ({ reading, weight, share: weight / total }))
    .sort((one, other) => other.weight - one.weight || (one.reading < other.reading ? -1 : 1));
}

/** The reading that nearly always was the right one; null when that isn't clear yet. */
export function dominantReading(
  weighed: readonly WeighedReading[],
  { minShare = 0.7, minCount = 3, totalCount = 0 } = {},
): string | null {
  const [first] = weighed;
  // Written so that NaN counts as too low.
  return first && totalCount >= minCount && first.share >= minShare ? first.reading : null;
}

export function isSplitReading(weighed: readonly WeighedReading[], maxTopShare = 0.7): boolean {
  const [first, second] = weighed;
  return first !== undefined && second !== undefined && first.share < maxTopShare;
}
