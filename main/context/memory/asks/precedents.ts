/** Ranks earlier work by how much it has to do with a new ask. */

import type { MemorySignature } from "../../../turn/runners/turnMemory.ts";
import type { MemoryEpisode } from "./memoryEpisode.ts";
import { dayMs, keywordIdf, recency, weightedKeywordFScore } from "./scores.ts";

export interface ScoredPrecedent {
  episode: MemoryEpisode;
  score: number;
}

export interface PrecedentOptions {
  now?: number;
  /** The most that are returned. */
  k?: number;
  halfLifeMs?: number;
}

/**
 * Added to the score as it is; an outcome not listed here counts as 0, like "stopped".
 */
const outcomeWeights = new Map([
  ["accepted", 1],
  ["completed", 0.5],
  ["stopped", 0],
  ["rejected", -1],
  ["error", -0.5],
]);

/** Best first; what speaks against itself is left out. */
export function scorePrecedents(
  episodes: readonly MemoryEpisode[],
  signature: MemorySignature,
  { now, k = 3, halfLifeMs = 14 * dayMs }: PrecedentOptions = {},
): ScoredPrecedent[] {
  // Worked out from the very episodes being ranked, so a word's weight depends on which are passed
  // in.
  const weight = keywordIdf(episodes.map(({ keywords }) => keywords));
  return episodes
    .map((episode) => {
      const overlap = weightedKeywordFScore(episode.keywords, signature.questionKeywords, weight);
      // A rejected episode needs more than its age to survive: recency gives at most about 1,
      // which the −1 cancels. In the same window it has 1.8 more and can still appear.
      const score =
        3 * contextKeyMatch(episode, signature) +
        2 * overlap +
        recency(episode.ts, now, halfLifeMs) +
        (outcomeWeights.get(episode.outcome) ?? 0);
      return { episode, score };
    })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || other.episode.ts - one.episode.ts)
    .slice(0, k);
}

function contextKeyMatch(episode: MemoryEpisode, { fullKey, coarseKey }: MemorySignature): number {
  // The full key contains the coarse one, so it has to be compared first; otherwise the same ask
  // would get only 0.6.
  if (episode.fullKey === fullKey) return 1;
  return episode.coarseKey === coarseKey ? 0.6 : 0;
}
