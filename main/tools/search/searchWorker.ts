/** Matches patterns in a thread of its own, since one that backtracks without end would freeze the program. */
import { closeSync, fstatSync, openSync, readdirSync, readSync } from "node:fs";
import { Script } from "node:vm";
import { parentPort } from "node:worker_threads";
import { isSensitivePath } from "../../safety/paths/sensitivePaths.ts";
import { newWalkLimit, type ReadDirectory, type WalkLimit, walkFiles } from "../files/fileWalk.ts";
import { splitLines } from "../files/lineEndings.ts";
import { boundToLines, requiredTexts } from "./linePattern.ts";

export interface PatternSearch {
  /** Of the regular expression. */
  source: string;
  flags: string;
  skipCredentials?: boolean;
  /** Also files that are too long to be searched among others, a piece after the other. */
  anySize?: boolean;
  /** More lines than this aren't wanted. */
  maxLines: number;
  /** The search ends after this many files in which the pattern took too long. */
  maxSlowFiles: number;
}

/** Files are handed over in parts. Names are walked through here: to hand them over would take longer than all else. */
export interface SearchRequests {
  files: { search: PatternSearch; files: readonly string[] };
  names: { search: PatternSearch; root: string; cap: number };
}

export interface SearchAnswers {
  files: FileFinding[];
  names: { names: string[]; slowNames: number; walk: WalkLimit; ignored: string[] };
}

type SearchRequest = {
  [Kind in keyof SearchRequests]: SearchRequests[Kind] & { kind: Kind };
}[keyof SearchRequests];

export interface MatchingLine {
  /** From 1. */
  line: number;
  text: string;
}

/** A file with something to tell, by its place in the request; one that is searched in pieces may come several times. */
export interface FileFinding {
  at: number;
  lines?: MatchingLine[];
  skipped?: SkipReason;
}

export type SkipReason = "credential" | "large" | "binary" | "slow" | "unreadable";

const maxFileBytes = 1024 * 1024;
const maxLineBytes = 128 * maxFileBytes;
const maxLineLength = 500;
const maxFileMs = 1000;
const pieceBytes = 128 * 1024;
/** With room to notice that there is more. */
const buffer = Buffer.allocUnsafe(maxFileBytes + 1);

/** The request at work. It goes on where it was interrupted. */
let searchOn = () => {};
// Only what is started as a script can be given a time limit.
Object.assign(globalThis, { searchOn: () => searchOn() });
const limited = new Script("searchOn()");

parentPort?.on("message", async (request: SearchRequest) => {
  const { search } = request;
  parentPort?.postMessage(
    request.kind === "files" ? findIn(request.files, search, lineFinder(search)) : await findNames(request),
  );
});

async function findNames({ search, root, cap }: SearchRequests["names"]): Promise<SearchAnswers["names"]> {
  const walk = newWalkLimit(cap);
  const ignored: string[] = [];
  const files: string[] = [];
  const onIgnored = (folder: string) => ignored.push(folder);
  const readdir: ReadDirectory = async (folder, options) => readdirSync(folder, options);
  for await (const { rel } of walkFiles(root, { limit: walk, readdir, onIgnored })) files.push(rel);
  const findings = findIn(files, search, nameFinder(search));
  const found = findings.filter(({ skipped }) => !skipped);
  const names = found.map(({ at }) => files[at] ?? "");
  return { names, slowNames: findings.length - found.length, walk, ignored };
}

function findIn(files: readonly string[], search: PatternSearch, { open, find }: Finder): FileFinding[] {
  const findings: FileFinding[] = [];
  let next: Piece = { at: 0, byte: 0, linesBefore: 0 };
  let linesLeft = search.maxLines;
  /** The piece at work with its content, which isn't read again after an interruption. */
  let opened: { piece: Piece | null; content: Opened } = { piece: null, content: {} };
  const openNext = () => {
    if (opened.piece !== next) opened = { piece: next, content: open(files[next.at] ?? "", next) };
    return opened.content;
  };
  const following = (): Piece => {
    const { rest } = openNext();
    return rest ? { at: next.at, ...rest } : { at: next.at + 1, byte: 0, linesBefore: 0 };
  };
  searchOn = () => {
    while (next.at < files.length && linesLeft > 0) {
      const { text, skipped } = openNext();
      const found = skipped ? { skipped } : text === undefined ? null : find(text, next, linesLeft);
      // Known before the finding is noted, as an interruption between would note it twice.
      const then = following();
      if (found) {
        findings.push({ at: next.at, ...found });
        linesLeft -= ("lines" in found && found.lines?.length) || 0;
      }
      next = then;
    }
  };
  for (let slowFiles = 0; slowFiles < search.maxSlowFiles; ) {
    const first = next;
    const wasOpen = opened.piece === first;
    try {
      limited.runInThisContext({ timeout: maxFileMs });
      break;
    } catch (error) {
      const isSlow = (error as NodeJS.ErrnoException).code === "ERR_SCRIPT_EXECUTION_TIMEOUT";
      // A pattern with many groups may run out of memory for its way back before it runs out of time.
      if (!isSlow && !(error instanceof RangeError)) throw error;
      // Only a file that was open before had all of the time for the pattern. Others are tried again, so that a slow
      // disk isn't taken for a slow pattern.
      if (next !== first || !wasOpen) {
        openNext();
        continue;
      }
      findings.push({ at: next.at, skipped: "slow" });
      next = following();
      slowFiles++;
    }
  }
  return findings;
}

interface PieceStart {
  byte: number;
  linesBefore: number;
}

/** What is searched at once: a file by its place in the request, or a part of a long one. */
interface Piece extends PieceStart {
  at: number;
}

/** What there is to match, or why there is nothing; neither where no match can be. */
interface Opened {
  text?: string | Buffer;
  skipped?: SkipReason;
  /** More of the same file. */
  rest?: PieceStart;
}

interface Finder {
  open(file: string, piece: PieceStart): Opened;
  find(text: string | Buffer, piece: PieceStart, maxLines: number): Omit<FileFinding, "at"> | null;
}

function nameFinder({ source, flags }: PatternSearch): Finder {
  const pattern = new RegExp(source, flags);
  return {
    open: (name) => ({ text: name }),
    find: (text) => (pattern.test(String(text)) ? {} : null),
  };
}

function lineFinder({ source, flags, skipCredentials, anySize }: PatternSearch): Finder {
  const pattern = new RegExp(source, flags);
  const bound = boundToLines(source);
  const overLines = bound === null ? null : new RegExp(bound, `${flags}gm`);
  const branches = flags ? [[]] : requiredTexts(source);
  const mayMatch = (bytes: Buffer) => branches.some((texts) => texts.every((text) => bytes.includes(text)));

  return {
    open(path, { byte, linesBefore }) {
      if (skipCredentials && isSensitivePath(path)) return { skipped: "credential" };
      let bytes: Buffer | null;
      let rest: PieceStart | undefined;
      try {
        bytes = byte === 0 ? readWhole(path) : null;
        if (!bytes && anySize) {
          bytes = readPiece(path, byte);
          if (bytes.length > 0) {
            rest = { byte: byte + bytes.length, linesBefore: linesBefore + countLines(bytes) };
          }
        }
      } catch {
        return { skipped: "unreadable" };
      }
      if (!bytes) return { skipped: "large" };
      // Further on, it is no more than a stray character in a long log.
      if (byte === 0 && bytes.includes(0)) return { skipped: "binary" };
      // Most files don't hold the text at all, and needn't be taken apart.
      return { rest, ...(mayMatch(bytes) && { text: bytes }) };
    },
    find(bytes, { linesBefore }, maxLines) {
      const lines = matchingLines(bytes as Buffer, { pattern, overLines, mayMatch }, maxLines);
      if (lines.length === 0) return null;
      return { lines: lines.map(({ line, text }) => ({ line: linesBefore + line, text })) };
    },
  };
}

/** Null for a file that is too large. The bytes last until the next call. */
function readWhole(path: string): Buffer | null {
  const file = openSync(path, "r");
  try {
    const { size } = fstatSync(file);
    if (size > maxFileBytes) return null;
    let length = 0;
    let read: number;
    do {
      read = readSync(file, buffer, length, buffer.length - length, null);
      length += read;
      // Files that the system makes up say that they have no size.
    } while (read > 0 && length !== size);
    return length > maxFileBytes ? null : buffer.subarray(0, length);
  } finally {
    closeSync(file);
  }
}

/** Whole lines from there on, as many as are searched at once; empty at the end of the file. */
function readPiece(path: string, start: number): Buffer {
  const file = openSync(path, "r");
  try {
    for (let piece = buffer; ; piece = Buffer.allocUnsafe(piece.length * 2)) {
      const length = readSync(file, piece, 0, piece.length, start);
      const end = piece.lastIndexOf(10, length - 1) + 1;
      if (length < piece.length) return piece.subarray(0, length);
      if (end > 0) return piece.subarray(0, end);
      // Longer lines than this can't be matched at all.
      if (length >= maxLineBytes) return piece;
    }
  } finally {
    closeSync(file);
  }
}

interface LinePattern {
  pattern: RegExp;
  /** Finds the same lines in a text of many; null where the pattern can't. */
  overLines: RegExp | null;
  /** False where no line can match. */
  mayMatch(bytes: Buffer): boolean;
}

function matchingLines(
  bytes: Buffer,
  { pattern, overLines, mayMatch }: LinePattern,
  most: number,
): MatchingLine[] {
  const found: MatchingLine[] = [];
  let counted = { to: 0, lines: 0 };
  for (const { start, end } of pieces(bytes)) {
    if (found.length >= most) break;
    const piece = bytes.subarray(start, end);
    if (!mayMatch(piece)) continue;
    const text = piece.toString();
    // `^` and `$` take U+2028 and U+2029 for ends of lines, which files don't, and a byte-order mark for text.
    const inPiece =
      overLines && !(/[$^]/.test(pattern.source) && /[\u2028\u2029\ufeff]/.test(text))
        ? findOverLines(text, { pattern, overLines }, most - found.length)
        : findLineByLine(text, pattern, most - found.length);
    // Most pieces hold nothing, so that their lines needn't be counted before another one does.
    if (inPiece.length === 0) continue;
    counted = { to: start, lines: counted.lines + countLines(bytes.subarray(counted.to, start)) };
    found.push(...inPiece.map(({ line, text }) => ({ line: counted.lines + line, text })));
  }
  return found;
}

function findLineByLine(text: string, pattern: RegExp, most: number): MatchingLine[] {
  const found: MatchingLine[] = [];
  const lines = splitLines(text);
  // After the end of the last line there is no other.
  if (lines.at(-1) === "") lines.pop();
  for (const [index, line] of lines.entries()) {
    if (matches(pattern, line)) found.push(shownLine(index + 1, line));
    if (found.length === most) break;
  }
  return found;
}

function findOverLines(
  text: string,
  { pattern, overLines }: { pattern: RegExp; overLines: RegExp },
  most: number,
): MatchingLine[] {
  const found: MatchingLine[] = [];
  let lineStart = 0;
  let line = 1;
  overLines.lastIndex = 0;
  for (let match = overLines.exec(text); match && found.length < most; match = overLines.exec(text)) {
    for (let at = lineEnd(text, lineStart); at < match.index; at = lineEnd(text, lineStart)) {
      lineStart = afterEnding(text, at);
      line++;
    }
    // After the end of the last line there is no other.
    if (lineStart === text.length) break;
    // Between the two characters of a line ending, `^` and `$` match as well.
    if (match.index < lineStart) {
      overLines.lastIndex = lineStart;
      continue;
    }
    const end = lineEnd(text, match.index);
    const content = text.slice(lineStart, end);
    if (matches(pattern, content)) found.push(shownLine(line, content));
    if (end === text.length) break;
    overLines.lastIndex = afterEnding(text, end);
  }
  return found;
}

function matches(pattern: RegExp, line: string): boolean {
  // A byte-order mark stands before the first line, but may be looked for.
  return pattern.test(line) || (line.startsWith("\ufeff") && pattern.test(line.slice(1)));
}

function shownLine(line: number, text: string): MatchingLine {
  return { line, text: text.length > maxLineLength ? `${text.slice(0, maxLineLength)}…` : text };
}

/** Where the line ends that a position lies in. */
function lineEnd(text: string, from: number): number {
  for (let at = from; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code === 10 || code === 13) return at;
  }
  return text.length;
}

function afterEnding(text: string, at: number): number {
  return at + (text[at] === "\r" && text[at + 1] === "\n" ? 2 : 1);
}

function countLines(bytes: Buffer): number {
  if (bytes.includes(13)) return splitLines(bytes.toString("latin1")).length - 1;
  let lines = 0;
  for (let at = bytes.indexOf(10); at >= 0; at = bytes.indexOf(10, at + 1)) lines++;
  return lines;
}

/** Whole lines together, as patterns are fastest in texts of this size. */
function* pieces(bytes: Buffer): Generator<{ start: number; end: number }> {
  for (let start = 0; start < bytes.length; ) {
    const feed = bytes.length - start > pieceBytes ? bytes.indexOf(10, start + pieceBytes) : -1;
    const end = feed < 0 ? bytes.length : feed + 1;
    yield { start, end };
    start = end;
  }
}
