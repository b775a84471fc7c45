/** What a file on the user's disk holds at a moment. */
import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { realPathOfNearest } from "../../files/paths.ts";

export type FileState =
  | { kind: "present"; hash: string; bytes: number; content: Buffer; mode: number }
  | { kind: "missing" }
  | { kind: "unavailable"; reason: string; bytes?: number };

/** Larger files are neither read nor kept. */
const mostBytes = 16_777_216;

export async function readFileState(path: string): Promise<FileState> {
  try {
    const found = await stat(path);
    if (!found.isFile()) return { kind: "unavailable", reason: "not-a-file" };
    if (found.size > mostBytes) return { kind: "unavailable", reason: "too-large", bytes: found.size };
    const content = await readFile(path);
    // It may have grown since.
    if (content.length > mostBytes)
      return { kind: "unavailable", reason: "too-large", bytes: content.length };
    return {
      kind: "present",
      hash: contentHash(content),
      bytes: content.length,
      content,
      mode: found.mode & 0o7777,
    };
  } catch (error) {
    const { code, name } = error as NodeJS.ErrnoException;
    if (code === "ENOENT" || code === "ENOTDIR") return { kind: "missing" };
    return { kind: "unavailable", reason: name || "read-failed" };
  }
}

/** Where a file lies, or would lie, once every link is followed. */
export function placeOf(path: string): string {
  return realPathOfNearest(path) ?? path;
}

export function contentHash(content: Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}
