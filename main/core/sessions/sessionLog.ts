/** Reads and extends the log file of one session. */
import fs from "node:fs";
import { StringDecoder } from "node:string_decoder";
import { isRecord, parseJson } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { type ChainHead, readSeal } from "./trace/sealChain.ts";

const blockBytes = 65_536;
const tailBytes = 262_144;
const mostHeadLines = 8;

export interface LogHead {
  first: SessionEvent | null;
  /** The first prompt, when it stands near the beginning. */
  prompt: SessionEvent | null;
}

/** Only whole lines count: the last one may be in the middle of being written. */
export function readLogHead(path: string): LogHead {
  const file = fs.openSync(path, "r");
  try {
    const head: LogHead = { first: null, prompt: null };
    const decoder = new StringDecoder("utf8");
    const block = Buffer.allocUnsafe(blockBytes);
    let seen = 0;
    let rest = "";
    for (;;) {
      const size = fs.readSync(file, block, 0, blockBytes, null);
      if (size === 0) return head;
      const lines = (rest + decoder.write(block.subarray(0, size))).split("\n");
      rest = lines.pop() ?? "";
      for (const line of lines.filter(Boolean)) {
        const row = parseRow(line);
        head.first ??= row;
        if (row?.type === "user_prompt") head.prompt = row;
        if (head.prompt || ++seen >= mostHeadLines) return head;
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

/** Every row of a log, without the lines that don't parse. */
export function readLogRows(path: string): SessionEvent[] {
  return fs
    .readFileSync(path, "utf8")
    .split("\n")
    .flatMap((line) => parseRow(line) ?? []);
}

function lastSeal(lines: readonly string[]): ChainHead | null {
  for (let index = lines.length - 1; index >= 0; index--) {
    const row = parseRow(lines[index] ?? "");
    const seal = row && readSeal(row);
    if (seal) return seal;
  }
  return null;
}

function parseRow(line: string): SessionEvent | null {
  const row = line === "" ? null : parseJson(line);
  return isRecord(row) ? (row as SessionEvent) : null;
}
