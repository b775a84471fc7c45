/** Reads and extends the log file of one session. */
import fs from "node:fs";
import { parseJson } from "../../../common/records.ts";
import { readStoredEvent, type StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { LineSplitter } from "../files/lineSplitter.ts";
import { type ChainHead, readSeal } from "./trace/sealChain.ts";

const blockBytes = 65_536;
const tailBytes = 262_144;
const maxHeadLines = 8;
/** One for all: thousands of heads are read in a row. */
const block = Buffer.allocUnsafe(blockBytes);

export interface LogHead {
  first: StoredEvent | null;
  /** The first prompt, when it stands near the beginning. */
  prompt: StoredEvent | null;
}

/** Only whole lines count: the last one may be in the middle of being written. */
export function readLogHead(path: string): LogHead {
  const file = fs.openSync(path, "r");
  try {
    const head: LogHead = { first: null, prompt: null };
    let seen = 0;
    const splitter = new LineSplitter();
    for (;;) {
      const size = fs.readSync(file, block, 0, blockBytes, null);
      if (size === 0) return head;
      for (const line of splitter.push(block.subarray(0, size)).filter(Boolean)) {
        const row = parseRow(line);
        head.first ??= row;
        if (row?.type === "user_prompt") head.prompt = row;
        if (head.prompt || ++seen >= maxHeadLines) return head;
      }
    }
  } finally {
    fs.closeSync(file);
  }
}

export interface LogTail {
  /** The last sealed row, or null. */
  head: ChainHead | null;
  /** A line was torn by a crash. */
  unterminated: boolean;
}

export function readLogTail(path: string): LogTail {
  let file: number;
  try {
    file = fs.openSync(path, "r");
  } catch {
    return { head: null, unterminated: false };
  }
  try {
    const { size } = fs.fstatSync(file);
    let unterminated = false;
    for (let length = Math.min(size, tailBytes); ; length = Math.min(size, length * 2)) {
      const bytes = Buffer.allocUnsafe(length);
      fs.readSync(file, bytes, 0, length, size - length);
      unterminated = length > 0 && bytes[length - 1] !== 0x0a;
      const lines = bytes.toString("utf8").split("\n");
      // The first line of a window inside the file may be cut.
      const whole = length < size ? lines.slice(1) : lines;
      const head = lastSeal(whole);
      if (head || length === size) return { head, unterminated };
    }
  } finally {
    fs.closeSync(file);
  }
}

/** As much of a log as is parsed at once. */
const partBytes = 1_000_000;

export interface LogPart {
  rows: StoredEvent[];
  /** Where they begin in the file. */
  start: number;
}

/** The last whole turns before a place in a log, so that a long one can be shown before all of it is read. */
export async function readLogPart(path: string, before = Number.POSITIVE_INFINITY): Promise<LogPart> {
  const file = await fs.promises.open(path);
  try {
    const end = Math.min(before, (await file.stat()).size);
    for (let length = partBytes; ; length *= 2) {
      const from = Math.max(0, end - length);
      const bytes = Buffer.allocUnsafe(end - from);
      await file.read(bytes, 0, bytes.length, from);
      const part = turnsIn(bytes, from);
      if (part) return part;
    }
  } finally {
    await file.close();
  }
}

/** Null when no turn begins in these bytes. */
function turnsIn(bytes: Buffer, from: number): LogPart | null {
  const rows: StoredEvent[] = [];
  let start = from === 0 ? 0 : null;
  // The first line may be cut.
  for (let at = from === 0 ? 0 : endOfLine(bytes, 0) + 1; at < bytes.length; ) {
    const end = endOfLine(bytes, at);
    const row = parseRow(bytes.toString("utf8", at, end));
    if (row?.type === "user_prompt") start ??= from + at;
    if (row && start !== null) rows.push(row);
    at = end + 1;
  }
  return start === null ? null : { rows, start };
}

function endOfLine(bytes: Buffer, at: number): number {
  const end = bytes.indexOf(0x0a, at);
  return end < 0 ? bytes.length : end;
}

/** Every row of a log, without the lines that don't parse. A piece at a time, so that nothing is held up. */
export async function readLogRows(path: string): Promise<StoredEvent[]> {
  const rows: StoredEvent[] = [];
  const take = (line: string) => {
    const row = parseRow(line);
    if (row) rows.push(row);
  };
  const splitter = new LineSplitter();
  const bytes = Buffer.allocUnsafe(partBytes);
  const file = await fs.promises.open(path);
  try {
    for (;;) {
      const { bytesRead } = await file.read(bytes, 0, bytes.length);
      if (bytesRead === 0) break;
      splitter.push(bytes.subarray(0, bytesRead)).forEach(take);
    }
  } finally {
    await file.close();
  }
  take(splitter.rest());
  return rows;
}

function lastSeal(lines: readonly string[]): ChainHead | null {
  for (let index = lines.length - 1; index >= 0; index--) {
    const row = parseRow(lines[index] ?? "");
    const seal = row && readSeal(row);
    if (seal) return seal;
  }
  return null;
}

/** A line of a log as a row; null when it holds none. */
export function parseRow(line: string): StoredEvent | null {
  return line === "" ? null : readStoredEvent(parseJson(line));
}
