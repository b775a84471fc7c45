/** Reads lines from anywhere in a file of any size. No more of it is held than they need. */
import type { FileHandle } from "node:fs/promises";
import { decodeFileText } from "./fileText.ts";

export interface WantedLines {
  /** From 1. */
  first: number;
  /** Default: as many as fit. */
  count?: number;
}

export interface LineRange {
  first: number;
  last: number;
  /** More lines follow. */
  more: boolean;
  /** The only line is longer than what is read at once. */
  isCut: boolean;
  /** Bytes of the file before the end of the text. */
  endByte: number;
}

export type ReadableFile = Pick<FileHandle, "read">;

const chunkBytes = 256 * 1024;
const [lineFeed, carriageReturn] = [10, 13];

/** Where the file ends before the first line that is wanted, it tells how many lines there are. */
export async function readLineRange(
  file: ReadableFile,
  { first, count = Number.POSITIVE_INFINITY }: WantedLines,
  maxBytes: number,
): Promise<{ text: string; range: LineRange } | { fileLines: number }> {
  const place = await startOfLine(file, first);
  if ("fileLines" in place) return place;
  // One more tells whether anything follows, and whether a line ends with two characters.
  const bytes = await readFully(file, maxBytes + 1, place.start);
  const most = Math.min(bytes.length, maxBytes);
  let lines = 0;
  let end = 0;
  for (let at = 0; at < most && lines < count; at++) {
    if (!endsLine(bytes, at)) continue;
    lines++;
    end = at + 1;
  }
  const reachesEnd = bytes.length <= maxBytes;
  const isCut = lines === 0 && !reachesEnd;
  // The last line of a file may have no ending.
  const takesRest = lines < count && reachesEnd && end < bytes.length;
  if (isCut || takesRest) {
    lines++;
    end = most;
  }
  return {
    text: decodeFileText(bytes.subarray(0, end)),
    range: {
      first,
      last: first + lines - 1,
      more: end < bytes.length,
      isCut,
      endByte: place.start + end,
    },
  };
}

function endsLine(bytes: Buffer, at: number): boolean {
  return bytes[at] === lineFeed || (bytes[at] === carriageReturn && bytes[at + 1] !== lineFeed);
}

async function startOfLine(
  file: ReadableFile,
  wanted: number,
): Promise<{ start: number } | { fileLines: number }> {
  const chunk = Buffer.allocUnsafe(chunkBytes);
  let line = 1;
  let start = 0;
  let previous = 0;
  for (let position = 0; ; ) {
    const { bytesRead } = await file.read(chunk, 0, chunk.length, position);
    if (bytesRead === 0) return { fileLines: start === position ? line - 1 : line };
    for (let at = 0; at < bytesRead; at++) {
      const code = chunk[at] ?? 0;
      const isSecondHalf = code === lineFeed && previous === carriageReturn;
      if (isSecondHalf) start = position + at + 1;
      else if (line === wanted) return { start };
      else if (code === lineFeed || code === carriageReturn) {
        line++;
        start = position + at + 1;
      }
      previous = code;
    }
    position += bytesRead;
  }
}

/** Files that the system makes up come in pieces. */
export async function readFully(file: ReadableFile, length: number, position: number): Promise<Buffer> {
  const buffer = Buffer.allocUnsafe(length);
  let filled = 0;
  for (let read = 1; read > 0 && filled < length; filled += read) {
    ({ bytesRead: read } = await file.read(buffer, filled, length - filled, position + filled));
  }
  return buffer.subarray(0, filled);
}
