/** Pieces whose time is known; some minutes, as pages send them. */
const maxPieces = 4096;
/** By how many seconds a word may seem to begin too early; less than that of a word is never recognised. */
const inaccuracy = 0.1;

interface Piece {
  /** In seconds from the start of the stream. */
  start: number;
  end: number;
  at: number;
  unheardSince?: number;
}

/** Knows when each moment of a stream of sound came in: its words are recognised later, and pauses aren't sent. */
export function soundClock(bytesInSecond: number, now: () => number = Date.now) {
  let pieces: Piece[] = [];
  let seconds = 0;
  return {
    /** `unheardSince` tells from when on nothing was sent before this piece. */
    note({ length }: Uint8Array, unheardSince?: number): void {
      const start = seconds;
      seconds += length / bytesInSecond;
      pieces.push({ start, end: seconds, at: now(), unheardSince });
      if (pieces.length > maxPieces) pieces = pieces.slice(maxPieces / 2);
    },
    /** In milliseconds since the epoch, for a number of seconds from the start of the stream. */
    timeOf(second: number): number {
      // Whoever speaks in the moment in which they are heard again has begun before.
      const resumed = pieces.find(
        ({ start, unheardSince }) => unheardSince !== undefined && Math.abs(second - start) <= inaccuracy,
      );
      return resumed?.unheardSince ?? pieces.find(({ end }) => end > second + inaccuracy)?.at ?? now();
    },
  };
}
