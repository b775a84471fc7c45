/** How a text file ends its lines. */

const lineEndings = { CRLF: "\r\n", LF: "\n", CR: "\r" } as const;
export type LineEnding = keyof typeof lineEndings;

export function splitLines(text: string): string[] {
  return text.split(/\r\n|\n|\r/);
}

/** What ends the last line begins no other. */
export function countLines(text: string): number {
  const lines = splitLines(text);
  return lines.at(-1) === "" ? lines.length - 1 : lines.length;
}

export function withLineEnding(text: string, ending: LineEnding): string {
  return text.replace(/\r\n|\n|\r/g, lineEndings[ending]);
}

/** The ending that most lines have; LF for a text of one line. */
export function dominantLineEnding(text: string): LineEnding {
  const counts = { "\r\n": 0, "\n": 0, "\r": 0 };
  for (const [ending] of text.matchAll(/\r\n|\n|\r/g)) counts[ending as keyof typeof counts]++;
  const { "\r\n": crlf, "\n": lf, "\r": cr } = counts;
  if (crlf > 0 && crlf >= lf && crlf >= cr) return "CRLF";
  return lf >= cr ? "LF" : "CR";
}
