/** The measures by which memory compares words and weighs age. */

export const dayMs = 86_400_000;

export type WordWeight = (word: string) => number;

/**
 * How well a candidate's words cover those of a query, from 0 to 1. Covering the query counts more than having no other
 * words.
 */
export function keywordFScore(candidate: readonly string[], query: readonly string[]): number {
  return weightedKeywordFScore(candidate, query, () => 1);
}

export function weightedKeywordFScore(
  candidate: readonly string[],
  query: readonly string[],
  weight: WordWeight,
): number {
  const words = new Set(candidate);
  const asked = new Set(query);
  const total = (set: Iterable<string>) => [...set].reduce((sum, word) => sum + weight(word), 0);
  const matched = total([...asked].filter((word) => words.has(word)));
  if (matched === 0) return 0;
  const recall = matched / total(asked);
  const precision = matched / total(words);
  return (5 * precision * recall) / (4 * precision + recall);
}

/** Rare words weigh more than those that are in every list. */
export function keywordIdf(lists: readonly (readonly string[])[]): WordWeight {
  const frequency = new Map<string, number>();
  for (const word of lists.flatMap((list) => [...new Set(list)])) {
    frequency.set(word, (frequency.get(word) ?? 0) + 1);
  }
  const count = Math.max(1, lists.length);
  return (word) => Math.log(1 + count / (1 + (frequency.get(word) ?? 0)));
}

/** Halves with each half-life since `ts`; 1 when the present time isn't known. */
export function recency(ts: number, now: number | undefined, halfLifeMs: number): number {
  return now === undefined ? 1 : 0.5 ** (Math.max(0, now - ts) / halfLifeMs);
}
