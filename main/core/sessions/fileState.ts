/** What a file on the user's disk holds at a moment. */
import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { realPathOfNearest } from "../files/paths.ts";

/**
 * "missing" is kept apart from "unavailable" so that a path with nothing there is not mistaken for
 * one that can't be read, such as a folder or a file over the limit. `bytes` accompanies
 * "unavailable" only when the size was the reason.
 */
export type FileState =
  | { kind: "present"; hash: string; bytes: number; content: Buffer; mode: number }
  | { kind: "missing" }
  | { kind: "unavailable"; reason: string; bytes?: number };

/** Larger files are neither read nor kept. */
const mostBytes = 16_777_216;

export async function readFileState(path: string): Promise<FileState> {
  try {
    const { size, mode } = await stat(path).then((found) => {
      if (!found.isFile()) throw Object.assign(new Error(), { reason: "not-a-file" });
      return found;
    });
    if (size > mostBytes) return { kind: "unavailable", reason: "too-large", bytes: size };
    const content = await readFile(path);
    // The file can grow between `stat` and `readFile`, so the limit is checked again on what was
    // really read.
    if (content.length > mostBytes)
      return { kind: "unavailable", reason: "too-large", bytes: content.length };
    return {
      kind: "present",
      hash: contentHash(content),
      bytes: content.length,
      content,
      mode: mode & 0o7777,
    };
  } catch (error) {
    const { reason, code, name } = error as NodeJS.ErrnoException & { reason?: string };
    // ENOTDIR means that a parent in the path is a plain file, so nothing can stand at the path
    // either.
    if (code === "ENOENT" || code === "ENOTDIR") return { kind: "missing" };
    return { kind: "unavailable", reason: reason ?? (name || "read-failed") };
  }
}

/** Where a file lies, or would lie, once every link is followed. */
export function placeOf(path: string): string {
  return realPathOfNearest(path) ?? path;
}

export function contentHash(content: Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}
