/** What grep and glob tell the model besides what they found. */
import { basename, relative, sep } from "node:path";
import { textOf } from "../../../common/records.ts";
import { fenceToolOutput, searchedTreeAuthor } from "../../../common/text/fences.ts";
import { countOf, quoteText } from "../../../common/text/text.ts";
import type { ResultWith } from "../../../common/tools/toolDefinition.ts";
import { displayPath, type WalkLimit, walkCapLabel, walkCapNotice } from "../files/fileWalk.ts";
import { renderUnfinished } from "../files/toolResults.ts";
import { type FoundFile, maxSlowFiles } from "./fileSearch.ts";
import type { SkipReason } from "./searchWorker.ts";

/** Null for anything but text: it would be searched for as something that nobody meant. */
export function patternText(pattern: unknown): string | null {
  return pattern === undefined || typeof pattern === "object" ? null : textOf(pattern);
}

const maxNamedPaths = 3;
export const noMatchesText = "(no matches)";

export function countSkipped(found: readonly FoundFile[], reason: SkipReason): number {
  return found.filter(({ skipped }) => skipped === reason).length;
}

/** Paths in a notice. They are named by others, so each is quoted. */
export function firstFew(paths: readonly string[]): string {
  const more = paths.length - maxNamedPaths;
  const named = paths.slice(0, maxNamedPaths).map((path) => quoteText(path));
  return [...named, ...(more > 0 ? [`${more} more`] : [])].join(", ");
}

/** Ignored folders in which people also keep what they write themselves. The others would only be noise. */
const builtFolders = new Set(["dist", "build", "target", "coverage"]);

/** Of the folders that a walk from `root` left out, those worth telling, by the path that the model would write. */
export function ignoredNotices(ignored: readonly string[], root: string, given: unknown): string[] {
  const paths = ignored
    .filter((folder) => builtFolders.has(basename(folder)))
    .map((folder) => displayPath(given, relative(root, folder).split(sep).join("/")));
  return paths.length > 0
    ? [`(did not look into ${firstFew(paths)}; pass one as \`path\` to search it)`]
    : [];
}

/** Why there may be more than was found. */
export function incompleteNotices(
  slow: number,
  walk: WalkLimit,
  signal: AbortSignal | undefined,
  unit = "file",
): string[] {
  const end = slow >= maxSlowFiles ? ", and the search ended there" : "";
  return [
    slow > 0 &&
      `[INCOMPLETE] This search took too long in ${countOf(slow, unit)}, which had to be given up${end}. A match may exist that is not listed here. If the pattern repeats something that repeats, search again with a simpler one.`,
    signal?.aborted &&
      "[INCOMPLETE] The user stopped this search before its end. A match may exist that is not listed here.",
    walkCapNotice(walk),
  ].flatMap((notice) => notice || []);
}

/** What the results of both say of themselves. */
export interface SearchFields {
  pattern: unknown;
  count: number;
  truncated: boolean;
  walk: WalkLimit;
  notices: string;
}

/** `head` names the search, `amount` says how much it found. */
export function renderSearchResult(result: ResultWith<SearchFields>, head: string, amount: string): string {
  const unfinished = renderUnfinished(result, head, searchedTreeAuthor);
  if (unfinished) return unfinished;
  const label = result.walk && walkCapLabel(result.walk);
  const header = `[${head} (${label ? `${amount}, ${label}` : amount})]`;
  return fenceToolOutput(result.notices ? `${header}\n${result.notices}` : header, {
    fallbackAuthor: searchedTreeAuthor,
    text: result.output,
    empty: noMatchesText,
  });
}
