/** Pieces whose time is known; some minutes, as pages send them. */
const maxPieces = 4096;
/** By how much a word may seem to begin too early; less than that of a word is never recognised. */
const inaccuracy = 0.1;

/** Knows when each moment of a stream of sound came in: its words are recognised later, and pauses aren't sent. */
export function soundClock(bytesInSecond: number, now: () => number = Date.now) {
  let pieces: { end: number; at: number }[] = [];
  let seconds = 0;
  return {
    note({ length }: Uint8Array): void {
      seconds += length / bytesInSecond;
      pieces.push({ end: seconds, at: now() });
      if (pieces.length > maxPieces) pieces = pieces.slice(maxPieces / 2);
    },
    /** In milliseconds since the epoch, for a number of seconds from the start of the stream. */
    timeOf: (second: number): number => pieces.find(({ end }) => end > second + inaccuracy)?.at ?? now(),
  };
}
