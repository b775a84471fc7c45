/** Matches patterns in a thread of its own, since one that backtracks without end would freeze the program. */
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { Script } from "node:vm";
import { parentPort } from "node:worker_threads";
import { isSensitivePath } from "../../safety/paths/sensitivePaths.ts";
import { splitLines } from "../files/lineEndings.ts";

export interface PatternSearch {
  /** Of the regular expression. */
  source: string;
  flags: string;
  /** Whether to read the files, or to match their names only. */
  within: "lines" | "names";
  skipCredentials?: boolean;
  /** More lines than this aren't wanted. */
  mostLines: number;
  /** The search ends with so many files in which the pattern took too long. */
  mostSlowFiles: number;
}

export interface SearchRequest {
  search: PatternSearch;
  /** Paths to read, or names. */
  files: readonly string[];
}

export interface MatchingLine {
  /** From 1. */
  line: number;
  text: string;
}

/** A file with something to tell, by its place in the request. */
export interface FileFinding {
  at: number;
  lines?: MatchingLine[];
  skipped?: SkipReason;
}

export type SkipReason = "credential" | "large" | "binary" | "slow" | "unreadable";

const mostFileBytes = 1024 * 1024;
const longestLine = 500;
const longestFileMs = 1000;
/** With room to notice that there is more. */
const buffer = Buffer.allocUnsafe(mostFileBytes + 1);

/** The request at work. It goes on where it was interrupted. */
let searchOn = () => {};
// Only what is started as a script can be given a time limit.
Object.assign(globalThis, { searchOn: () => searchOn() });
const limited = new Script("searchOn()");

parentPort?.on("message", (request: SearchRequest) => parentPort?.postMessage(answer(request)));

function answer({ search, files }: SearchRequest): FileFinding[] {
  const findings: FileFinding[] = [];
  const findIn = search.within === "names" ? nameFinder(search) : lineFinder(search);
  let next = 0;
  let linesLeft = search.mostLines;
  searchOn = () => {
    for (; next < files.length && linesLeft > 0; next++) {
      const found = findIn(files[next] ?? "", linesLeft);
      if (!found) continue;
      findings.push({ at: next, ...found });
      linesLeft -= found.lines?.length ?? 0;
    }
  };
  for (let slowFiles = 0; slowFiles < search.mostSlowFiles; ) {
    const first = next;
    try {
      limited.runInThisContext({ timeout: longestFileMs });
      break;
    } catch (error) {
      const isSlow = (error as NodeJS.ErrnoException).code === "ERR_SCRIPT_EXECUTION_TIMEOUT";
      // A pattern with many groups may run out of memory for its way back before it runs out of time.
      if (!isSlow && !(error instanceof RangeError)) throw error;
      // A later file than the first hadn't all of the time, and is tried again.
      if (next > first) continue;
      findings.push({ at: next++, skipped: "slow" });
      slowFiles++;
    }
  }
  return findings;
}

type Finder = (file: string, mostLines: number) => Omit<FileFinding, "at"> | null;

function nameFinder({ source, flags }: PatternSearch): Finder {
  const pattern = new RegExp(source, flags);
  return (name) => (pattern.test(name) ? {} : null);
}

function lineFinder({ source, flags, skipCredentials }: PatternSearch): Finder {
  const pattern = new RegExp(source, flags);
  const plainText = flags ? null : plainTextOf(source);
  return (path, mostLines) => {
    if (skipCredentials && isSensitivePath(path)) return { skipped: "credential" };
    let bytes: Buffer | null;
    try {
      bytes = readWhole(path);
    } catch {
      return { skipped: "unreadable" };
    }
    if (!bytes) return { skipped: "large" };
    if (bytes.includes(0)) return { skipped: "binary" };
    // Most files don't hold the text at all, and needn't be taken apart.
    if (plainText && !bytes.includes(plainText)) return null;
    const lines = matchingLines(bytes.toString(), pattern, mostLines);
    return lines.length > 0 ? { lines } : null;
  };
}

/** Null for a file that is too large. The bytes last until the next call. */
function readWhole(path: string): Buffer | null {
  const file = openSync(path, "r");
  try {
    const { size } = fstatSync(file);
    if (size > mostFileBytes) return null;
    let length = 0;
    let read: number;
    do {
      read = readSync(file, buffer, length, buffer.length - length, null);
      length += read;
      // Files that the system makes up say that they have no size.
    } while (read > 0 && length !== size);
    return length > mostFileBytes ? null : buffer.subarray(0, length);
  } finally {
    closeSync(file);
  }
}

function matchingLines(text: string, pattern: RegExp, most: number): MatchingLine[] {
  const found: MatchingLine[] = [];
  const lines = splitLines(text);
  // After the end of the last line there is no other.
  if (lines.at(-1) === "") lines.pop();
  for (const [index, line] of lines.entries()) {
    // A byte-order mark stands before the first line, but may be looked for.
    if (!pattern.test(line) && !(line.startsWith("\ufeff") && pattern.test(line.slice(1)))) continue;
    const shown = line.length > longestLine ? `${line.slice(0, longestLine)}…` : line;
    found.push({ line: index + 1, text: shown });
    if (found.length === most) break;
  }
  return found;
}

/** The text that a pattern without any wildcard stands for, as it would be in a file. */
function plainTextOf(source: string): string | null {
  const isPlain = /^(?:\\[!-/:-@[-`{-~]|[^\\^$.*+?()[\]{}|\ud800-\udfff\ufffd])+$/.test(source);
  return isPlain ? source.replace(/\\(.)/g, "$1") : null;
}
