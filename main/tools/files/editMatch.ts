/** Finds the text that an edit replaces, and says where the file stops agreeing with it when it isn't there. */
import { cleanText, countOf } from "../../../common/text/text.ts";
import { type LineEnding, splitLines, withLineEnding } from "./lineEndings.ts";

export interface TextEdit {
  oldText: string;
  newText: string;
  /** Null where the tool has no such choice. */
  replaceAll: boolean | null;
}

export interface EditMatch {
  /** The whole text after the edit. */
  text: string;
  needle: string;
  inserted: string;
  replacements: number;
  /** The old text was found only with the file's own line endings. */
  retargeted: boolean;
}

const contextCharacters = 48;
const maxNamedLines = 8;

export function findEditMatch(
  text: string,
  { oldText, newText, replaceAll }: TextEdit,
  ending: LineEnding,
): EditMatch | { problem: string } {
  const translated = withLineEnding(oldText, ending);
  let needle = oldText;
  let found = occurrences(text, needle);
  if (found.length === 0 && translated !== oldText) {
    needle = translated;
    found = occurrences(text, needle);
  }
  if (found.length === 0) {
    const searched =
      translated === oldText
        ? ""
        : ` (searched for it both as given and with ${ending} line endings, which is what this file uses)`;
    return { problem: `old_string not found in file${searched}${nearMissHint(text, oldText)}` };
  }
  if (found.length > 1 && !replaceAll) {
    const advice =
      replaceAll === null
        ? `, at lines ${linesAt(text, found)}); add more context, or replace them all with edit_file`
        : "); pass replace_all or add more context";
    return { problem: `old_string is not unique (${found.length} occurrences${advice}` };
  }
  const inserted = withLineEnding(newText, ending);
  if (inserted === needle) {
    return {
      problem: `old_string and new_string differ only in line endings, and this file uses ${ending} — nothing to change`,
    };
  }
  return {
    text: replaceAt(text, found, needle, inserted),
    needle,
    inserted,
    replacements: found.length,
    retargeted: needle !== oldText,
  };
}

function linesAt(text: string, found: readonly number[]): string {
  const lines = found.slice(0, maxNamedLines).map((at) => splitLines(text.slice(0, at)).length);
  return lines.join(", ") + (found.length > maxNamedLines ? ", …" : "");
}

function occurrences(text: string, needle: string): number[] {
  const found: number[] = [];
  for (let at = text.indexOf(needle); at >= 0; at = text.indexOf(needle, at + needle.length)) found.push(at);
  return found;
}

function replaceAt(text: string, found: readonly number[], needle: string, inserted: string): string {
  // A needle may begin with the second half of a CRLF. Its first half then goes as well, or it would be left alone.
  const mayCutStart = needle.startsWith("\n") && !inserted.startsWith("\n");
  // One that ends with the first half, and is replaced by a whole CRLF, would leave the second as one more line.
  const mayCutEnd = needle.endsWith("\r") && inserted.endsWith("\r\n");
  let rest = 0;
  const pieces = found.map((at) => {
    const piece = text.slice(rest, mayCutStart && text[at - 1] === "\r" ? at - 1 : at);
    const end = at + needle.length;
    rest = mayCutEnd && text[end] === "\n" ? end + 1 : end;
    return piece;
  });
  return [...pieces, text.slice(rest)].join(inserted);
}

/** Goes on the sentence that the needle isn't there; empty when there is nothing to show. */
export function nearMissHint(text: string, needle: string): string {
  const length = longestPrefix(text, needle);
  if (length === 0) {
    const opening = excerpt(needle, 0);
    const fileOpening = excerpt(text, 0);
    if (!opening) return "";
    const instead = fileOpening && `, where the file opens \`${fileOpening}\``;
    return ` — not even its opening \`${opening}\` appears anywhere in the file${instead}`;
  }
  const at = text.indexOf(needle.slice(0, length));
  const line = splitLines(text.slice(0, at)).length;
  const wanted = excerpt(needle, length);
  const present = excerpt(text, at + length);
  const matched = `; the file matches its first ${countOf(length, "character")} at line ${line}`;
  if (!wanted && !present) return matched;
  // The next characters differ, so what looks the same here differs in what cleaning took away.
  const unseen = wanted === present ? " (they differ in white space)" : "";
  return `${matched}, and then old_string has \`${wanted}\` where the file has \`${present}\`${unseen}`;
}

/** If a prefix occurs, all shorter ones do. */
function longestPrefix(text: string, needle: string): number {
  let length = 0;
  for (let tooLong = needle.length + 1; length + 1 < tooLong; ) {
    const middle = Math.floor((length + tooLong) / 2);
    if (text.includes(needle.slice(0, middle))) length = middle;
    else tooLong = middle;
  }
  return length;
}

function excerpt(text: string, start: number): string {
  return cleanText(text.slice(start, start + contextCharacters));
}
