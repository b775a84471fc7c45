/** What a file on the user's disk holds at a moment. */
import { createHash } from "node:crypto";
import type { Stats } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { realPathOfNearest } from "../../files/paths.ts";

export type FileState =
  | { kind: "present"; hash: string; bytes: number; mode: number; content: Buffer }
  | { kind: "missing" }
  | { kind: "unavailable"; reason: string; bytes?: number };

/** The same, where an unchanged file wasn't read again. */
export type KnownFileState =
  FileState | (Omit<Extract<FileState, { kind: "present" }>, "content"> & { content: null });

/** Larger files are neither read nor kept. */
const maxBytes = 16_777_216;
const maxKnownFiles = 4096;
/** Times of files are coarse: one that changed just now may change again without showing it. */
const settledMs = 3000;

/** Reads files, each only once as long as it looks the same on the disk. */
export class FileReader {
  readonly #known = new Map<string, { look: string; hash: string; bytes: number; mode: number }>();

  async read(path: string): Promise<KnownFileState> {
    const known = this.#known.get(path);
    const found = await stat(path).catch(() => null);
    if (found && known?.look === lookOf(found)) {
      const { hash, bytes, mode } = known;
      return { kind: "present", hash, bytes, mode, content: null };
    }
    this.#known.delete(path);
    const state = await readFileState(path);
    const isSettled = found && Date.now() - Math.max(found.mtimeMs, found.ctimeMs) > settledMs;
    if (state.kind === "present" && isSettled) {
      const { hash, bytes, mode } = state;
      this.#known.set(path, { look: lookOf(found), hash, bytes, mode });
      const [oldest] = this.#known.keys();
      if (this.#known.size > maxKnownFiles && oldest !== undefined) this.#known.delete(oldest);
    }
    return state;
  }
}

function lookOf({ dev, ino, size, mode, mtimeMs, ctimeMs }: Stats): string {
  return [dev, ino, size, mode, mtimeMs, ctimeMs].join(" ");
}

export async function readFileState(path: string): Promise<FileState> {
  try {
    const found = await stat(path);
    if (!found.isFile()) return { kind: "unavailable", reason: "not-a-file" };
    if (found.size > maxBytes) return { kind: "unavailable", reason: "too-large", bytes: found.size };
    const content = await readFile(path);
    // It may have grown since.
    if (content.length > maxBytes) return { kind: "unavailable", reason: "too-large", bytes: content.length };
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
