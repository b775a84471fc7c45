/** Counts the lines that were added and taken out between two contents of a file. */

export interface LineChanges {
  insertions: number;
  deletions: number;
  /** Set when the files were too long to compare exactly. */
  approximate?: true;
}

const maxExactLines = 2000;

export function countLineChanges(before: Uint8Array, after: Uint8Array): LineChanges {
  const [old, now] = numberedLines(before, after);
  const start = sharedStart(old, now);
  const end = sharedEnd(old, now, start);
  const [oldLeft, nowLeft] = [old.length - start - end, now.length - start - end];
  if (old.length > maxExactLines || now.length > maxExactLines) {
    return { insertions: nowLeft, deletions: oldLeft, approximate: true };
  }
  // Lines that both begin or end with are part of what they share.
  const shared = longestCommon(old.slice(start, old.length - end), now.slice(start, now.length - end));
  return { insertions: nowLeft - shared, deletions: oldLeft - shared };
}

/** Equal lines get the same number, as numbers are compared at once. */
function numberedLines(...contents: [Uint8Array, Uint8Array]): [Uint32Array, Uint32Array] {
  const numbers = new Map<string, number>();
  const [old, now] = contents.map((bytes) =>
    Uint32Array.from(linesOf(bytes), (line) => {
      const number = numbers.get(line) ?? numbers.size;
      if (number === numbers.size) numbers.set(line, number);
      return number;
    }),
  );
  return [old as Uint32Array, now as Uint32Array];
}

function linesOf(bytes: Uint8Array): string[] {
  const lines = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("utf8").split(/\r?\n/);
  return lines.at(-1) === "" ? lines.slice(0, -1) : lines;
}

function sharedStart(a: Uint32Array, b: Uint32Array): number {
  let count = 0;
  while (count < a.length && count < b.length && a[count] === b[count]) count++;
  return count;
}

function sharedEnd(a: Uint32Array, b: Uint32Array, start: number): number {
  const most = Math.min(a.length, b.length) - start;
  let count = 0;
  while (count < most && a[a.length - 1 - count] === b[b.length - 1 - count]) count++;
  return count;
}

/** The length of the longest common subsequence, with one row of counters. */
function longestCommon(a: Uint32Array, b: Uint32Array): number {
  const row = new Uint16Array(b.length + 1);
  for (const line of a) {
    let diagonal = 0;
    for (let at = 1; at <= b.length; at++) {
      const above = row[at] as number;
      row[at] = line === b[at - 1] ? diagonal + 1 : Math.max(above, row[at - 1] as number);
      diagonal = above;
    }
  }
  return row[b.length] as number;
}
