const pieceLength = 2000;
/** The first piece is drawn in the same frame as all else that an answer changes. */
const firstLength = 500;
const definitionPattern = /^ {0,3}\[[^\]]+\]:/m;
const fencePattern = /^ {0,3}(`{3,}|~{3,}|\${2,}(?=\s*$))/;
/** What goes on with a list or an indented block from above a blank line. */
const continuesPattern = /^(?:\s|[-*+]\s|\d+[.)]\s)/;

/** A long text in parts that look the same drawn one by one: cut only between blocks that stand by themselves. */
export function markdownPieces(text: string): string[] {
  // Definitions of links and notes hold for the whole text.
  if (text.length <= pieceLength || definitionPattern.test(text)) return [text];
  const pieces: string[] = [];
  let start = 0;
  let at = 0;
  let fence = "";
  let afterBlank = false;
  for (const line of text.split("\n")) {
    const isLong = at - start >= (start === 0 ? firstLength : pieceLength);
    const isCut = isLong && afterBlank && !fence && line && !continuesPattern.test(line);
    if (isCut) {
      pieces.push(text.slice(start, at));
      start = at;
    }
    const mark = fencePattern.exec(line)?.[1] ?? "";
    if (!fence) fence = mark;
    else if (mark.startsWith(fence) && line.trim() === mark) fence = "";
    afterBlank = line.trim() === "";
    at += line.length + 1;
  }
  pieces.push(text.slice(start));
  return pieces;
}
