/** Tells on how many occasions something was done, which is what makes it usual. */
import type { MemoryEpisode } from "./memoryEpisode.ts";
import type { ReadingUse } from "./readings.ts";

const hourMs = 3_600_000;

/**
 * What was done on each occasion, oldest first. A chat is one occasion, and what counts is how it ended: it may have
 * begun in the wrong place. Who does the same again within an hour only tries again.
 */
export function occasionsOf(
  episodes: readonly MemoryEpisode[],
  whatWasDone: (episode: MemoryEpisode) => string,
): Required<ReadingUse>[] {
  const ends = new Map<unknown, Required<ReadingUse>>();
  for (const episode of episodes) {
    const reading = whatWasDone(episode).trim();
    if (reading) ends.set(episode.sessionId ?? episode, { reading, ts: episode.ts });
  }
  const last = new Map<string, number>();
  return [...ends.values()]
    .sort((one, other) => one.ts - other.ts)
    .filter(({ reading, ts }) => {
      const before = last.get(reading) ?? Number.NEGATIVE_INFINITY;
      last.set(reading, ts);
      return ts - before >= hourMs;
    });
}
