/** State files of one JSON document each, readable by the user alone. */
import { mkdirSync, readFileSync } from "node:fs";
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

export function writeJsonFile(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  atomicWriteFileSync(path, `${JSON.stringify(value, null, 2)}\n`);
}
