/** State files of one JSON document each, readable by the user alone. */
import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, renameSync } from "node:fs";
import { dirname } from "node:path";
import { parseJson } from "../../../common/records.ts";
import { atomicWriteFileSync } from "./atomicWrite.ts";

/** Undefined when the file is missing, can't be read or isn't JSON. */
export function readJsonFile(path: string): unknown {
  try {
    return parseJson(readFileSync(path, "utf8"));
  } catch {
    return undefined;
  }
}

/**
 * What a file holds that is about to be written anew, or undefined. When it can't be read, it is moved aside, so that
 * nothing in it is lost to the next write.
 */
export function takeJsonFile<Value>(path: string, read: (value: unknown) => Value | undefined) {
  const value = read(readJsonFile(path));
  if (value !== undefined) return value;
  try {
    renameSync(path, `${path}.corrupt.${randomUUID()}`);
  } catch {
    // Mostly there is none yet.
  }
  return undefined;
}

export function writeJsonFile(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  atomicWriteFileSync(path, `${JSON.stringify(value, null, 2)}\n`);
}
