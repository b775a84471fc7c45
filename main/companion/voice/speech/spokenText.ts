/** Turns written answers into text that can be read aloud. */
import { textOf } from "../../../../common/records.ts";
import { lineBreakPattern } from "../../../../common/text/text.ts";

const maxSpokenCharacters = 450;
const chunkLength = 500;
const maxChunkedCharacters = 2000;

/** Plain prose of a Markdown answer, cut after a sentence where it is too long. */
export function condenseForSpeech(text: unknown, { maxChars = maxSpokenCharacters } = {}): string {
  const prose = shortenPaths(
    textOf(text)
      .replace(/```.*?(?:```|$)/gs, " (code omitted) ")
      // Neither part may hold another "[": the search would begin anew at each.
      .replace(/!\[([^[\]]*)\]\([^)[]*\)/g, "$1")
      .replace(/\[([^[\]]+)\]\([^)[]*\)/g, "$1")
      .replace(/`([^`]+)`/g, "$1")
      .split(lineBreakPattern)
      .map(withoutMarker)
      .join(" ")
      .replace(/\*\*([^*]+)\*\*/g, "$1")
      .replace(/__([^_]+)__/g, "$1")
      .replace(/\*([^*]+)\*/g, "$1")
      .replace(/(?<!\S)_([^_]+)_(?=[\s.,!?;:]|$)/g, "$1"),
  )
    .replace(/\s+/g, " ")
    .trim();
  return prose.length <= maxChars ? prose : cutAfterSentence(prose.slice(0, maxChars));
}

/** An answer in pieces to be spoken one after the other; the first is short, so that speech starts early. */
export function speechChunks(
  text: unknown,
  { maxChars = chunkLength, totalMaxChars = maxChunkedCharacters } = {},
): string[] {
  const [first, ...pieces] = splitSentences(condenseForSpeech(text, { maxChars: totalMaxChars })).flatMap(
    (sentence) => splitAtSpaces(sentence, maxChars),
  );
  if (first === undefined) return [];
  const chunks: string[] = [];
  for (const piece of pieces) {
    const joined = `${chunks.at(-1)} ${piece}`;
    if (chunks.length > 0 && joined.length <= maxChars) chunks[chunks.length - 1] = joined;
    else chunks.push(piece);
  }
  return [first, ...chunks];
}

/** A heading or an item of a list is a sentence of its own. */
function withoutMarker(line: string): string {
  const given = line.trim();
  const text = [/^#{1,6}\s+/, /^[-*+]\s+/, /^\d+[.)]\s+/, /^>\s*/].reduce(
    (rest, marker) => rest.replace(marker, ""),
    given,
  );
  return text === given || text === "" || /[.!?:;,]$/.test(text) ? text : `${text}.`;
}

/** Nobody wants to hear the folders; dates look alike and stay. */
function shortenPaths(text: string): string {
  return text
    .replace(/(?<![\w@.+~/-])(?:~|\.{1,2})?\/[\w@.+~-]+(?:\/[\w@.+~-]+)*/g, lastSegment)
    .replace(/(?<![\w@.+/-])[\w@.+-]+(?:\/[\w@.+-]+){2,}/g, (path) =>
      /^[\d/]+$/.test(path) ? path : lastSegment(path),
    );
}

function lastSegment(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

function cutAfterSentence(text: string): string {
  const end = Math.max(...[...text.matchAll(/[.!?](?= |$)/g)].map(({ index }) => index + 1), 0);
  return text.slice(0, end || Math.max(text.lastIndexOf(" "), 0) || undefined).trim();
}

function splitSentences(text: string): string[] {
  return text
    .split(/(?<=[.!?…])(?: |$)/)
    .map((sentence) => sentence.trim())
    .filter(Boolean);
}

function splitAtSpaces(text: string, limit: number): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > limit) {
    const space = rest.lastIndexOf(" ", limit - 1);
    const end = space > 0 ? space : limit;
    pieces.push(rest.slice(0, end).trim());
    rest = rest.slice(end).trim();
  }
  return rest ? [...pieces, rest] : pieces;
}
