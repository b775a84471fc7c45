/** Searches past sessions by title, then by what was said and done in them, and tells what it finds at once. */
import { open } from "node:fs/promises";
import { setImmediate } from "node:timers/promises";
import { clamp, textOf } from "../../../common/records.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import type {
  SessionMatch,
  SessionSearchBatch,
  SessionSearchSummary,
} from "../../../common/sessions/sessionRecords.ts";
import { foldLower, foldText } from "../../../common/text/text.ts";
import { LineSplitter } from "../files/lineSplitter.ts";
import { parseRow } from "./sessionLog.ts";

export interface SearchOptions {
  /** In the order to search. */
  sessions(): readonly { id?: unknown; title?: unknown }[];
  /**
   * Null skips the session, and it doesn't count as scanned.
   */
  transcriptPath(id: string): string | null;
  /**
   * Read again between steps rather than listened to, so a change takes effect at the next check.
   */
  signal: { readonly aborted: boolean };
  onBatch(batch: SessionSearchBatch): void;
  yieldTo?: () => Promise<unknown>;
}

const maxMatches = 200;
const maxTranscripts = 500;
/**
 * Of one log; what lies beyond is not searched, and the summary then says truncated.
 */
const maxBytes = 4_194_304;
const blockBytes = 65_536;
const minTranscriptQueryLength = 3;
const snippetContext = 60;

/**
 * Titles go first because they need no file to be opened; logs are then read one after another
 * until the limit, the scan cap or an abort. The answer holds the matches of both stages, while
 * the batches tell them as they come.
 */
export async function searchSessions(
  input: { requestId?: unknown; query?: unknown; limit?: unknown },
  { sessions, transcriptPath, signal, onBatch, yieldTo = setImmediate }: SearchOptions,
): Promise<SessionSearchSummary> {
  const requestId = textOf(input.requestId);
  const query = textOf(input.query).trim();
  const folded = foldLower(query);
  // Text that is no number, and 0, become 200 through `||`; 2.9 becomes 2, and -5 becomes 1.
  const limit = clamp(Math.trunc(Number(input.limit)) || maxMatches, 1, maxMatches);
  const matches: SessionMatch[] = [];
  let scanned = 0;
  let truncated = false;

  // After an abort nothing more is sent, not even the closing batch; the caller learns of it from
  // the summary.
  const tell = (where: SessionMatch["where"], found: SessionMatch[], done: boolean) => {
    if (!signal.aborted) onBatch({ requestId, query, where, matches: found, done });
  };
  // A function, so that the counts and the signal are read at the moment of returning.
  const result = (): SessionSearchSummary => ({
    requestId,
    query,
    matches,
    scanned,
    truncated,
    aborted: signal.aborted,
    limited: matches.length >= limit || scanned >= maxTranscripts,
  });

  // Empty text is contained in any title, so without this a blank query would match them all.
  if (folded === "") {
    tell("title", [], true);
    return result();
  }
  const listed = sessions().filter(
    (session): session is { id: string; title?: unknown } =>
      Boolean(session.id) && typeof session.id === "string",
  );
  for (const { id, title } of listed) {
    if (matches.length >= limit) break;
    if (foldLower(title).includes(folded)) matches.push({ id, where: "title", snippet: "" });
  }
  const searchesTranscripts = query.length >= minTranscriptQueryLength && matches.length < limit;
  // A copy, because `matches` goes on growing with hits from the logs after this batch is handed
  // over.
  tell("title", [...matches], !searchesTranscripts);
  if (!searchesTranscripts) return result();

  const byTitle = new Set(matches.map(({ id }) => id));
  for (const { id } of listed) {
    if (signal.aborted || matches.length >= limit || scanned >= maxTranscripts) break;
    // A session found by its title is not opened again, so it appears once and uses up none of the
    // scan cap.
    const path = byTitle.has(id) ? null : transcriptPath(id);
    if (!path) continue;
    scanned++;
    const found = await searchTranscriptFile(path, folded, { aborted: () => signal.aborted, yieldTo });
    truncated ||= found.truncated;
    // The signal may have been raised while the file was read; what came of that read is dropped.
    if (signal.aborted) break;
    if (!found.snippet) continue;
    const match: SessionMatch = { id, where: "transcript", snippet: found.snippet };
    matches.push(match);
    tell("transcript", [match], false);
  }
  tell("transcript", [], true);
  return result();
}

/** The first place in a log that holds the folded query. */
export async function searchTranscriptFile(
  path: string,
  foldedQuery: string,
  { aborted, yieldTo = setImmediate }: { aborted: () => boolean; yieldTo?: () => Promise<unknown> },
): Promise<{ snippet: string; truncated: boolean }> {
  // A log that can't be opened counts as one without a hit, so that it doesn't end the whole
  // search.
  const file = await open(path).catch(() => null);
  if (!file) return { snippet: "", truncated: false };
  try {
    const splitter = new LineSplitter();
    const block = Buffer.allocUnsafe(blockBytes);
    for (let read = 0; ; ) {
      if (aborted()) return { snippet: "", truncated: false };
      if (read >= maxBytes) return { snippet: "", truncated: true };
      // The last read is shortened to what the limit leaves: after 4,194,000 bytes only 304 more
      // are asked for.
      const { bytesRead } = await file.read(block, 0, Math.min(blockBytes, maxBytes - read));
      // At the end of the file the splitter may still hold a last line without a line break, and
      // that is searched too.
      if (bytesRead === 0)
        return { snippet: matchTranscriptLine(splitter.rest(), foldedQuery), truncated: false };
      read += bytesRead;
      for (const line of splitter.push(block.subarray(0, bytesRead))) {
        const snippet = matchTranscriptLine(line, foldedQuery);
        if (snippet) return { snippet, truncated: false };
      }
      // Gives other work a turn after each block; this is also when an abort can arrive.
      await yieldTo();
    }
  } catch {
    return { snippet: "", truncated: false };
  } finally {
    await file.close().catch(() => {});
  }
}

/**
 * Fields are tried one by one, so a query can't match across two of them, and the first hit ends
 * the search of the row. The snippet is cut from the folded text, not from the text as stored.
 */
function matchTranscriptLine(line: string, foldedQuery: string): string {
  const row = parseRow(line);
  for (const text of row ? searchableTexts(row) : []) {
    const folded = foldText(text);
    const lower = folded.toLowerCase();
    const at = lower.indexOf(foldedQuery);
    if (at < 0) continue;
    // Some letters are longer in lower case, so that places differ behind them.
    const place = lower.length === folded.length ? at : lengthBefore(folded, at);
    // For "İİ dolmuş" the query "dolmuş" is at 5 in lower case, since each İ becomes two units,
    // but at 3 in the text.
    return searchSnippet(folded, place, foldedQuery.length);
  }
  return "";
}

/** How many characters of a text its first `lowerCharacters` in lower case come from. */
function lengthBefore(text: string, lowerCharacters: number): number {
  let length = 0;
  let lower = 0;
  // Goes by code points, so a surrogate pair is counted whole. A place inside a letter's longer
  // lower case ends up behind that letter.
  for (const character of text) {
    if (lower >= lowerCharacters) break;
    lower += character.toLowerCase().length;
    length += character.length;
  }
  return length;
}

/**
 * Row types that aren't named here are not searched. The order of the fields decides which one
 * gives the snippet.
 */
const searchedFields: Record<string, readonly string[]> = {
  user_prompt: ["text"],
  assistant_done: ["text"],
  hook_event: ["summary"],
  tool_call: ["command", "tool"],
  tool_result: ["command", "output"],
};

function searchableTexts(row: StoredEvent): string[] {
  // `hasOwn` keeps a row type such as "constructor" from finding something inherited by the
  // object.
  const fields = Object.hasOwn(searchedFields, row.type) ? searchedFields[row.type] : [];
  return (fields ?? [])
    .map((field) => row[field])
    .filter((text): text is string => typeof text === "string" && text !== "");
}

/**
 * With a hit at 11 of length 5 in a long text, the cut runs from 0 to 76, and only its end gets a
 * "…".
 */
function searchSnippet(text: string, at: number, length: number): string {
  const start = Math.max(0, at - snippetContext);
  const end = Math.min(text.length, at + length + snippetContext);
  return `${start > 0 ? "…" : ""}${text.slice(start, end)}${end < text.length ? "…" : ""}`;
}
