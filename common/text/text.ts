/** Makes outside text safe to put on one line, into a log, a prompt or a lookup key. Nothing here throws. */
import { textOf } from "../records.ts";

/** Stands at the end of what was cut to fit into a request of the model service. */
export const clippingMarker = "\n…[clipped to model input budget]";

/** One line break of any kind, for splitting outside text into lines. */
export const lineBreakPattern = /\r\n|[\n\r\v\f\u0085\u2028\u2029]/;

const whitespaceLike = "\\t-\\r\\u00a0\\u1680\\u2000-\\u200a\\u2028\\u2029\\u202f\\u205f\\u3000";
/** Without the controls that are whitespace-like. */
const invisible =
  "\\0-\\x08\\x0e-\\x1f\\x7f-\\x9f\\u200b-\\u200f\\u202a-\\u202e\\u2060-\\u2064\\u2066-\\u206f\\ufeff";

const whitespaceLikeAll = new RegExp(`[${whitespaceLike}]`, "g");
const spaceRuns = new RegExp(`[ ${whitespaceLike}]+`, "g");
const invisibleAll = new RegExp(`[${invisible}]`, "g");
const unprintableButTab = new RegExp(`(?!\\t)[${whitespaceLike}${invisible}]`, "g");

/** Whether a code point stands for a space without being U+0020. */
export function isWhitespaceLike(codePoint: number): boolean {
  return hasCodePoint(whitespaceLikeAll, codePoint);
}

export function isInvisibleControl(codePoint: number): boolean {
  return codePoint <= 0x1f || hasCodePoint(invisibleAll, codePoint);
}

/** One line of text in which nothing hides; the fallback when nothing is left. */
export function cleanText(value: unknown, fallback = ""): string {
  return neutralise(textOf(value)).replace(/ {2,}/g, " ").trim() || fallback;
}

/** The beginning of a text field, on one line; empty for whatever isn't a text. */
export function shortField(value: unknown, limit: number): string {
  if (typeof value !== "string") return "";
  return value
    .replace(/[\0-\x1f\x7f]+/g, " ")
    .trim()
    .slice(0, limit);
}

/** The beginning of any value's text, without the blanks around it. */
export function textUpTo(value: unknown, limit: number): string {
  return textOf(value).trim().slice(0, limit);
}

/** At most `limit` code points, then "…"; neutralised, but neither collapsed nor trimmed. */
export function clipText(value: unknown, limit = 200): string {
  const text = textOf(value);
  const end = offsetOfCodePoint(text, limit);
  return neutralise(text.slice(0, end)) + (end < text.length ? "…" : "");
}

/** At most `limit` units as they are, the last of them "…" when there was more. */
export function clipLine(text: string, limit = 160): string {
  return text.length <= limit ? text : `${text.slice(0, limit - 1)}…`;
}

/** Cleaned text of at most `limit` units, with a note of how many more there were. */
export function elideText(value: unknown, limit = 240, fallback = ""): string {
  const text = cleanText(value, fallback);
  if (text.length <= limit) return text;
  return `${text.slice(0, limit)} … [${text.length - limit} chars elided]`;
}

export function elideShort(value: unknown, fallback = ""): string {
  return elideText(value, 200, fallback);
}

/** Indents every line and writes out invisible characters, except for TAB. */
export function indentText(value: unknown, indent = "    "): string {
  return textOf(value)
    .split(lineBreakPattern)
    .map((line) => indent + line.replace(unprintableButTab, escapeForm))
    .join("\n");
}

/** Paragraphs of one text; those that say nothing are left out. */
export function joinPromptParts(...parts: readonly (string | false | null | undefined)[]): string {
  return parts.filter((part) => part && part.trim() !== "").join("\n\n");
}

/** Cleaned text as a JSON string literal. */
export function quoteText(value: unknown, fallback = ""): string {
  return JSON.stringify(cleanText(value, fallback));
}

/** A key for a map. No two lists of values have the same one. */
export function compositeKey(...values: unknown[]): string {
  return values.map((value) => JSON.stringify(textOf(value))).join(":");
}

/** Text for comparing: one Unicode form, single spaces, nothing invisible. */
export function foldText(value: unknown, form: "NFC" | "NFD" | "NFKC" | "NFKD" = "NFC"): string {
  let text = textOf(value);
  try {
    text = text.normalize(form);
  } catch {
    // An unknown form leaves the text as it is.
  }
  return text.replace(invisibleAll, "").replace(spaceRuns, " ").trim();
}

export function foldLower(value: unknown): string {
  return foldText(value).toLowerCase();
}

/** A label or a name as people compare them: in lower case, with single spaces. */
export function normalizeText(value: unknown): string {
  return textOf(value).trim().toLowerCase().replace(/\s+/g, " ");
}

/** Folded text in which typographic quotes and dashes equal their plain forms. */
export function foldForMatch(value: unknown): string {
  return foldText(value)
    .replace(/[\u2018-\u201b\u2032\u02bc]/g, "'")
    .replace(/[\u201c-\u201f\u2033\u00ab\u00bb]/g, '"')
    .replace(/[\u2010-\u2015\u2212]/g, "-")
    .toLowerCase();
}

/** A number of things, in the plural when it isn't one. */
export function countOf(count: number, thing: string): string {
  return `${count} ${thing}${count === 1 ? "" : "s"}`;
}

/** Whether a class matches a code point; neither of them has any above U+FFFF. */
function hasCodePoint(characters: RegExp, codePoint: number): boolean {
  return codePoint <= 0xffff && String.fromCharCode(codePoint).search(characters) === 0;
}

function neutralise(text: string): string {
  return text.replace(whitespaceLikeAll, " ").replace(invisibleAll, escapeForm);
}

function escapeForm(character: string): string {
  return `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`;
}

/** Where the code point with this number begins, without walking further than needed. */
function offsetOfCodePoint(text: string, count: number): number {
  let offset = 0;
  for (let seen = 0; seen < count && offset < text.length; seen++) {
    offset += (text.codePointAt(offset) ?? 0) > 0xffff ? 2 : 1;
  }
  return offset;
}
