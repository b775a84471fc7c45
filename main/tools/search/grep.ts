/*
 * Builds the tool that searches the contents of files. A run checks the pattern, then takes either
 * the one file that was named or a walk through a folder, from which hidden entries of the home
 * folder are left out. `searchFiles` does the matching, and its findings are flattened into one
 * list that is cut twice: to what is collected, then to what is shown. If more was collected than
 * is shown, the whole collection goes to a spill file. Notices tell what wasn't searched, so that
 * an empty answer isn't taken for proof.
 */
import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, relative, resolve } from "node:path";
import { textOf } from "../../../common/records.ts";
import { cleanText, countOf } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { isHiddenInHome, pathInsideRoot, realPathOf } from "../../core/files/paths.ts";
import { callPath } from "../files/callFolder.ts";
import { displayPath, newWalkLimit, type ReadDirectory, walkFiles } from "../files/fileWalk.ts";
import { readingVerdict } from "../files/placeVerdicts.ts";
import { cancelledResult, failedResult, succeededResult } from "../files/toolResults.ts";
import { writeSpillFile } from "../shell/outputBounds.ts";
import { type FoundFile, searchFiles } from "./fileSearch.ts";
import {
  countSkipped,
  firstFew,
  ignoredNotices,
  incompleteNotices,
  noMatchesText,
  patternText,
  renderSearchResult,
  type SearchFields,
} from "./searchReport.ts";

const name = "grep";
const maxShown = 200;
/**
 * That is 5000 matches: enough to be worth saving, while a pattern that matches nearly every line
 * still ends the search early.
 */
const maxCollected = 25 * maxShown;

/** The files themselves are read where they are matched. */
export interface SearchOperations {
  /**
   * Grep also walks with this one, so a replacement decides which files are found. Glob only
   * checks the folder with it.
   */
  readdir?: ReadDirectory;
  stat?: (path: string) => Promise<{ isFile(): boolean; isDirectory(): boolean }>;
}

export interface GrepMatch {
  file: string;
  /** From 1. */
  line: number;
  text: string;
}

export function createGrepTool({
  readdir: read = readdir,
  stat: look = stat,
}: SearchOperations = {}): ToolDefinition<SearchFields> {
  return {
    name,
    effect: "read",
    description:
      "Search file contents for a regular expression in the ECMAScript dialect and return the matching lines as `path:line: text`. Read-only, so it runs without asking. Matches within a single line, with the line ending stripped, so `$` works the same on CRLF and LF files and a pattern that needs a line ending is refused rather than reported as no matches. Skips VCS/build directories, binary files, and files over 1 MiB unless one is named as `path`; results are capped.",
    parameters: {
      type: "object",
      properties: {
        pattern: {
          type: "string",
          description:
            "The source of the regular expression to search for, in the ECMAScript dialect (ECMA-262).",
        },
        path: {
          type: "string",
          description:
            "File or directory to search. Absolute, or relative to the working directory. Defaults to the working directory.",
        },
        ignore_case: { type: "boolean", description: "Case-insensitive match (default false)." },
      },
      required: ["pattern"],
    },
    tier: "safe",
    stop: "cancel",
    effects: [],
    cost: "cheap",
    classify: (args, context) => readingVerdict(args, context, "Searching it"),
    summarize: ({ pattern, path }) => `grep /${textOf(pattern)}/${path ? ` in ${textOf(path)}` : ""}`,
    async run(args, context) {
      const { signal, workspaceDir } = context;
      const path = callPath(args, context);
      const pattern = patternText(args.pattern);
      const about = { pattern: args.pattern, path };
      const fail = (message: string) => failedResult(name, message, about);
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, ...about };
      if (pattern === null) return fail("invalid regular expression: the pattern must be a text");
      const flags = args.ignore_case === true ? "i" : "";
      try {
        // Compiled only to find syntax errors early. The search itself is given the source and the
        // flags.
        new RegExp(pattern, flags);
      } catch (error) {
        return fail(`invalid regular expression: ${(error as Error).message}`);
      }
      // Has to come after the compilation, since `needsLineEnding` takes it for granted that
      // brackets and backslashes are well formed.
      if (needsLineEnding(pattern)) {
        return fail(
          "the pattern needs a line ending to match, and grep matches within single lines (line endings are stripped, so CRLF and LF files search the same). Search for text from one line, or read the file to see across lines.",
        );
      }
      context.onToolStatus?.({ text: `Searching ${textOf(args.path) || "."}…` });

      const walk = newWalkLimit();
      // Filled while the walk goes on, so the notices about it can only be made after the search.
      const ignored: string[] = [];
      const home = homeSeenFrom(path);
      let found: FoundFile[];
      try {
        const root = await look(path);
        const isOneFile = root.isFile();
        if (!isOneFile && !root.isDirectory()) return fail(`not a file or directory: ${path}`);
        // A folder that can't be read would pass for an empty one.
        if (!isOneFile) await read(path, { withFileTypes: true });
        // The empty `rel` marks a file that was named itself. The choice of `unit` below depends
        // on it.
        const files = isOneFile
          ? [{ abs: path, rel: "" }]
          : walkFiles(path, {
              limit: walk,
              readdir: withoutHidden(read, home),
              signal,
              onIgnored: (folder) => ignored.push(folder),
            });
        // Whoever names a single file means that file, so credential files are skipped only in a
        // folder, and the size limit is lifted only for a named file.
        found = await searchFiles(files, {
          source: pattern,
          flags,
          skipCredentials: !isOneFile,
          anySize: isOneFile,
          maxLines: maxCollected,
          signal,
        });
        // Among many files an unreadable one doesn't fail the search. When it is the only one, "no
        // matches" would be a false answer.
        if (isOneFile && countSkipped(found, "unreadable")) return fail(`the file cannot be read: ${path}`);
      } catch (error) {
        return fail((error as Error).message);
      }

      // `searchFiles` checks its line limit only between batches, and several batches run at once,
      // so it can return more than `maxCollected`. The cut brings the list back to 5000.
      const collected = found
        .flatMap(({ file, lines = [] }) => {
          const shown = displayPath(args.path, file.rel);
          return lines.map((line): GrepMatch => ({ file: shown, ...line }));
        })
        .slice(0, maxCollected);
      const matches = collected.slice(0, maxShown);
      // Exactly 200 matches count as complete; the 201st makes the result truncated.
      const truncated = collected.length > maxShown;
      // Saves the shown matches too, first and in the same order. `shownLines` relies on that when
      // it gives 1 to 200 as the lines already seen.
      const spillPath = truncated ? writeSpillFile(workspaceDir, name, textFor(collected)) : "";
      // A single file is searched in pieces.
      const unit = found.some(({ file }) => file.rel === "") ? "part" : "file";
      const notices = [
        ...(pathInsideRoot(path, home) ? [hiddenNotice] : []),
        ...skipNotices(found, args.path),
        ...ignoredNotices(ignored, path, args.path),
        ...(truncated ? [moreNotice(collected.length, spillPath)] : []),
        ...incompleteNotices(countSkipped(found, "slow"), walk, signal, unit),
      ];
      return succeededResult(name, textFor(matches) || noMatchesText, {
        ...about,
        aborted: false,
        count: matches.length,
        skipped: countSkipped(found, "credential"),
        truncated,
        incomplete: walk.capped,
        walk,
        matches,
        ...(spillPath && { shownLines: { path: spillPath, first: 1, last: matches.length } }),
        notices: notices.join("\n"),
      });
    },
    render(result) {
      // Unlike in glob, `count` is the number shown, so a truncated result reads "first 200
      // matches" and gives no total.
      const amount = `${result.truncated ? "first " : ""}${result.count} matches`;
      return renderSearchResult(result, `grep /${cleanText(result.pattern)}/`, amount);
    },
  };
}

const hiddenNotice =
  "(did not search what is hidden in the home folder; name a folder there to be asked for approval)";

/** Where a walk from this folder comes upon the home folder, whatever links lead to the one or the other. */
function homeSeenFrom(folder: string): string {
  // Both sides are brought to their real paths, or left as they are where there is none. Comparing
  // a linked path with a real one would give a wrong way from one to the other.
  const [from, home] = [folder, homedir()].map((path) => realPathOf(path) ?? path) as [string, string];
  // The way is then applied to the folder as it was given, since the walk names its paths like
  // that. If `/link` leads to `/home` and the home folder is `/home/me`, the way is `me` and the
  // result `/link/me`.
  return resolve(folder, relative(from, home));
}

/** From the home folder on, or from one around it, the user means what they see there. */
function withoutHidden(read: ReadDirectory, home: string): ReadDirectory {
  return async (folder, options) => {
    const entries = await read(folder, options);
    // Only the listing of the home folder itself is filtered. What is dropped there the walk
    // doesn't enter, while a search that starts inside a hidden folder isn't affected.
    if (resolve(folder) !== home) return entries;
    return entries.filter(({ name }) => !isHiddenInHome(join(folder, name), home));
  };
}

/** Whether a pattern asks for a line ending, which no single line has. One in a class may be one of several choices. */
export function needsLineEnding(source: string): boolean {
  let isInClass = false;
  for (let at = 0; at < source.length; at++) {
    const isEscaped = source[at] === "\\";
    // Moves on to the escaped character, so that an escaped backslash followed by the letter n
    // isn't taken for a line ending.
    const character = source[isEscaped ? ++at : at] ?? "";
    // Finds real line breaks as well as the escapes `\n` and `\r`. `a\nb` is refused, but
    // `a[\n,]b` passes, as a comma would satisfy it.
    if (!isInClass && (/[\n\r]/.test(character) || (isEscaped && /[nr]/.test(character)))) return true;
    // An escaped bracket neither opens nor closes a class.
    if (isEscaped) continue;
    if (character === "[") isInClass = true;
    if (character === "]") isInClass = false;
  }
  return false;
}

/**
 * Writes both the answer and the spill file, so that a line number in one holds for the other.
 */
function textFor(matches: readonly GrepMatch[]): string {
  return matches.map(({ file, line, text }) => `${file}:${line}: ${text}`).join("\n");
}

function skipNotices(found: readonly FoundFile[], path: unknown): string[] {
  const credentials = countSkipped(found, "credential");
  // Large files are kept by name and not just counted, because the last notice says which ones
  // could be named as `path`.
  const large = found.flatMap(({ file, skipped }) =>
    skipped === "large" ? [displayPath(path, file.rel)] : [],
  );
  const binary = countSkipped(found, "binary");
  const unsearched = [
    ...(large.length > 0 ? [`${countOf(large.length, "file")} over 1 MiB`] : []),
    ...(binary ? [countOf(binary, "binary file")] : []),
  ].join(" and ");
  return [
    ...(credentials
      ? [`(skipped ${countOf(credentials, "credential file")}; read one by name to be asked for approval)`]
      : []),
    ...(unsearched ? [`(did not search ${unsearched}; a match inside them would not appear below)`] : []),
    ...(large.length > 0
      ? [`(one over 1 MiB is searched when it is named as \`path\`: ${firstFew(large)})`]
      : []),
  ];
}

function moreNotice(collected: number, spillPath: string): string {
  // An empty path means there is no saved file to point to, so the notice can only say that more
  // exists.
  if (!spillPath) return `(stopped at the first ${maxShown} matches; more matches exist)`;
  // Collecting ends at 5000, so that very number may stand for more and is written as "5000+".
  const all = collected === maxCollected ? `${collected}+` : collected;
  return `(stopped showing at the first ${maxShown} matches; all ${all} are saved at ${spillPath} — read that file instead of re-running this search)`;
}
