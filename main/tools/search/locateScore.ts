/** Reads a loose reference to a file, and tells how well a file fits it. */
import { basename, extname } from "node:path";
import { normalizeText } from "../../../common/text/text.ts";

/** What a reference asks for. */
export interface LocateQuery {
  /** Words that the path should hold. */
  tokens: string[];
  /** Endings of the kind of file that is named. */
  extensions: ReadonlySet<string>;
  /** The newest one is meant. */
  wantsRecent: boolean;
}

const stopWords = new Set(
  "the a an my our latest newest recent last current final version of for that this file open find to".split(
    " ",
  ),
);
const recencyWords = /\b(?:latest|newest|recent|last|current)\b/i;

const deck = [".pptx", ".key", ".pdf", ".ppt"];
const document = [".docx", ".doc", ".md", ".txt", ".pdf", ".rtf"];
const sheet = [".xlsx", ".csv", ".tsv", ".xls", ".numbers"];
const kinds = new Map(
  Object.entries({
    deck,
    slides: deck,
    presentation: deck,
    doc: document,
    document,
    report: [".pdf", ".docx", ".md", ".xlsx"],
    sheet,
    spreadsheet: sheet,
    csv: [".csv", ".tsv"],
    pdf: [".pdf"],
    image: [".png", ".jpg", ".jpeg", ".gif", ".svg", ".webp"],
    screenshot: [".png", ".jpg", ".jpeg"],
    note: [".md", ".txt"],
    config: [".json", ".yaml", ".yml", ".toml", ".ini", ".env"],
  }),
);

export function locateQuery(reference: string): LocateQuery {
  const words = wordsOf(reference).split(" ").filter(Boolean);
  return {
    tokens: words.filter((word) => !stopWords.has(word)),
    extensions: new Set(words.flatMap((word) => kinds.get(word) ?? [])),
    wantsRecent: recencyWords.test(reference),
  };
}

/** In one Unicode form, since file systems and keyboards write accents differently. */
function wordsOf(text: string): string {
  return normalizeText(text.normalize().replace(/[^\p{L}\p{M}\p{N}]+/gu, " "));
}

export interface LocateMatch {
  keywordHits: number;
  kindMatch: boolean;
}

export function matchLocateCandidate(rel: string, { tokens, extensions }: LocateQuery): LocateMatch {
  const words = wordsOf(rel);
  return {
    keywordHits: tokens.filter((token) => words.includes(token)).length,
    kindMatch: extensions.has(extname(rel).toLowerCase()),
  };
}

/** `newest` is the latest time among all candidates. */
export function scoreLocateCandidate(
  { rel, mtimeMs }: { rel: string; mtimeMs: number },
  query: LocateQuery,
  newest: number,
): LocateMatch & { score: number; reason: string } {
  const { tokens, wantsRecent } = query;
  const match = matchLocateCandidate(rel, query);
  const { keywordHits, kindMatch } = match;
  const recency = recencyShare(mtimeMs, newest);
  const score =
    (tokens.length > 0 ? (keywordHits / tokens.length) * 3 : 0) +
    (kindMatch ? 1.5 : 0) +
    recency * (wantsRecent ? 2 : 0.5);
  const reasons = [
    keywordHits > 0 && `matches ${keywordHits}/${tokens.length} keyword${tokens.length === 1 ? "" : "s"}`,
    kindMatch && `is a ${extname(rel).toLowerCase()} (the requested kind)`,
    wantsRecent && recency > 0.99 && "is the most recently modified",
    wantsRecent && recency > 0.8 && recency <= 0.99 && "is among the most recent",
  ].filter(Boolean);
  const reason = reasons.join(" and ") || `is the closest name match (${normalizeText(basename(rel))})`;
  return { ...match, score, reason };
}

const dayMs = 86_400_000;

/** 1 for the newest and half of that for one a day older; within minutes of each other they count as equally new. */
function recencyShare(mtimeMs: number, newest: number): number {
  return newest > 0 ? 1 / (1 + Math.max(0, newest - mtimeMs) / dayMs) : 0;
}
