/** Reads the program's stores in a thread of its own, as long ones take seconds. */
import { closeSync, openSync, readdirSync, readSync, statSync } from "node:fs";
import { join } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import type { DevDataReport } from "../../../common/devData.ts";
import { parseJson } from "../../../common/records.ts";
import { buildDevData } from "./localData.ts";

export interface LocalDataQuestion {
  sessionsDir: string;
  memoryDir: string;
  activityHistoryDir: string;
  settings: DevDataReport["settings"];
  now: number;
}

const maxLines = 5000;
const maxSessions = 200;
const pieceBytes = 262_144;

const { sessionsDir, memoryDir, activityHistoryDir, settings, now } = workerData as LocalDataQuestion;
const records = {
  episodes: lastRows(join(memoryDir, "episodes.jsonl")),
  sessions: folders(sessionsDir).map((id) => ({
    id,
    events: lastRows(join(sessionsDir, id, "events.jsonl")),
  })),
  observations: lastRows(join(activityHistoryDir, "observations.jsonl")),
};
parentPort?.postMessage(buildDevData(records, settings, now));

/** Their names begin with a time, so that the newest come first. */
function folders(root: string): string[] {
  try {
    return readdirSync(root)
      .filter((name) => statSync(join(root, name), { throwIfNoEntry: false })?.isDirectory())
      .sort()
      .reverse()
      .slice(0, maxSessions);
  } catch {
    return [];
  }
}

/** The last lines of a log, read from its end. A line that isn't JSON is skipped, and a missing log has none. */
function lastRows(path: string): unknown[] {
  let file: number;
  try {
    file = openSync(path, "r");
  } catch {
    return [];
  }
  try {
    const pieces: Buffer[] = [];
    let lines = 0;
    let start = statSync(path).size;
    // One more line than wanted, as the first of them may be cut.
    while (start > 0 && lines <= maxLines) {
      const length = Math.min(pieceBytes, start);
      start -= length;
      const piece = Buffer.alloc(length);
      readSync(file, piece, 0, length, start);
      for (const byte of piece) if (byte === 10) lines++;
      pieces.unshift(piece);
    }
    const text = Buffer.concat(pieces).toString();
    const whole = start > 0 ? text.slice(text.indexOf("\n") + 1) : text;
    return whole
      .split("\n")
      .filter((line) => line.trim())
      .slice(-maxLines)
      .map(parseJson)
      .filter((row) => row !== undefined);
  } catch {
    return [];
  } finally {
    closeSync(file);
  }
}
