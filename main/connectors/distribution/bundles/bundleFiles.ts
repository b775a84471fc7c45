/** The files of an unpacked bundle: which names are safe, and what they all hold together. */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { isAbsolute, join, posix, relative, resolve, sep } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";

/** The downloaded archive, kept beside what it held. */
export const archiveName = ".bundle.mcpb";
/** The folder for temporary files of the server. */
export const runtimeName = ".runtime";

/** A path that stays in the bundle on every system, or null. */
export function safeBundlePath(path: unknown): string | null {
  if (typeof path !== "string" || path === "" || /[\\\0]|^\/|^[A-Za-z]:/.test(path)) return null;
  const normal = posix.normalize(path);
  return normal === ".." || normal.startsWith("../") ? null : normal;
}

/** Whether a path lies in a folder and isn't the folder itself. */
export function isStrictlyInside(folder: string, path: string): boolean {
  const way = relative(resolve(folder), resolve(path));
  return way !== "" && way.split(sep)[0] !== ".." && !isAbsolute(way);
}

/** Hashes in pieces, so that nothing else waits for a large archive. */
export async function digestOf(bytes: Uint8Array): Promise<string> {
  const hash = createHash("sha256");
  const pieceSize = 4 * 1024 ** 2;
  for (let at = 0; at < bytes.length; at += pieceSize) {
    hash.update(bytes.subarray(at, at + pieceSize));
    await nextTurn();
  }
  return hash.digest("hex");
}

export async function fileDigest(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  return hash.digest("hex");
}

/** One digest for all files with their names; fails when one can't be read. */
export async function bundleContentDigest(folder: string, files: readonly string[]): Promise<string> {
  const hash = createHash("sha256");
  for (const file of files.toSorted((one, other) => (one < other ? -1 : Number(one > other)))) {
    hash.update(`${file}\0`);
    for await (const chunk of createReadStream(join(folder, file))) hash.update(chunk);
    hash.update("\0");
  }
  return hash.digest("hex");
}
