/** Matches a pattern in a thread of its own, since one that backtracks without end would freeze the program. */
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { Script } from "node:vm";
import { parentPort, workerData } from "node:worker_threads";
import { splitLines } from "./lineEndings.ts";

/** What the thread is started with. */
export interface PatternSearch {
  /** Of the regular expression. */
  source: string;
  flags: string;
  /** Whether files are sent as paths to read, or as the texts to match. */
  within: "lines" | "names";
  /** More lines than this aren't wanted. */
  mostLines: number;
  /** What matching one file may take. */
  fileTimeMs: number;
}

export interface MatchingLine {
  /** From 1. */
  line: number;
  text: string;
}

export type SkipReason = "large" | "binary" | "slow" | "unreadable";

/** A file with something to tell, by its place in the list that was sent. */
export interface FileFinding {
  at: number;
  lines?: MatchingLine[];
  skipped?: SkipReason;
}

const mostFileBytes = 1024 * 1024;
const longestLine = 500;

const { source, flags, within, mostLines, fileTimeMs } = workerData as PatternSearch;
const pattern = new RegExp(source, flags);
const plainText = flags ? null : plainTextOf(source);
const buffer = Buffer.allocUnsafe(mostFileBytes);

let files: readonly string[] = [];
let next = 0;
let findings: FileFinding[] = [];
let linesLeft = mostLines;

/** Goes on where it was interrupted. */
function searchOn(): void {
  while (next < files.length && linesLeft > 0) {
    const file = files[next] ?? "";
    const found = within === "names" ? searchName(file) : searchFile(file);
    if (found) findings.push({ at: next, ...found });
    linesLeft -= found?.lines?.length ?? 0;
    next++;
  }
}

// Only code that is started as a script can be given a time limit.
Object.assign(globalThis, { searchOn });
const limited = new Script("searchOn()");

parentPort?.on("message", (sent: string[]) => {
  [files, next, findings, linesLeft] = [sent, 0, [], mostLines];
  for (let isDone = false; !isDone; ) {
    const first = next;
    try {
      limited.runInThisContext({ timeout: fileTimeMs });
      isDone = true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ERR_SCRIPT_EXECUTION_TIMEOUT") throw error;
      // A later file than the first hadn't all of the time, and is tried again.
      if (next === first) findings.push({ at: next++, skipped: "slow" });
    }
  }
  parentPort?.postMessage(findings);
});

function searchName(name: string): Partial<FileFinding> | null {
  return pattern.test(name) ? {} : null;
}

function searchFile(path: string): Partial<FileFinding> | null {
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
  const lines = matchingLines(bytes.toString());
  return lines.length > 0 ? { lines } : null;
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
      read = readSync(file, buffer, length, mostFileBytes - length, null);
      length += read;
      // Files that the system makes up say that they have no size.
    } while (read > 0 && length !== size);
    return buffer.subarray(0, length);
  } finally {
    closeSync(file);
  }
}

function matchingLines(text: string): MatchingLine[] {
  const found: MatchingLine[] = [];
  for (const [index, line] of splitLines(text).entries()) {
    if (!pattern.test(line)) continue;
    found.push({
      line: index + 1,
      text: line.length > longestLine ? `${line.slice(0, longestLine)}…` : line,
    });
    if (found.length === linesLeft) break;
  }
  return found;
}

/** The text that a pattern without any wildcard stands for, as it would be in a file. */
function plainTextOf(source: string): string | null {
  const isPlain = /^(?:\\[!-/:-@[-`{-~]|[^\\^$.*+?()[\]{}|\ud800-\udfff\ufffd])+$/.test(source);
  return isPlain ? source.replace(/\\(.)/g, "$1") : null;
}
