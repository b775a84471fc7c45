/** Replaces the content of a user's file without replacing the file, so that its links, owner and rights survive. */
import fs from "node:fs/promises";
import { errorText } from "../../../common/records.ts";
import { realPathOf } from "./paths.ts";
import { WorkQueues } from "./workQueues.ts";

/**
 * A shorter text cuts off the end of a file. At most this much of it is kept in memory, to put it back after a failure.
 */
const maxOldBytes = 16 * 1024 * 1024;

export const changedMeanwhileText =
  "somebody else changed the file meanwhile. Nothing was written: read it again.";

export interface WriteInPlaceOptions {
  /** Permission bits; left out, an old file keeps its own. */
  mode?: number;
  /** What the file must still hold; otherwise nothing is written. */
  expected?: Uint8Array;
}

/** Two chats may change one file at the same time. */
const queues = new WorkQueues();

/** On a failure, as on a full disk, the file holds what it held before, and a new one is gone. */
export function writeInPlace(
  path: string,
  content: string | Uint8Array,
  options: WriteInPlaceOptions = {},
): Promise<void> {
  return queues.run(realPathOf(path) ?? path, () => write(path, content, options));
}

async function write(
  path: string,
  content: string | Uint8Array,
  { mode, expected }: WriteInPlaceOptions,
): Promise<void> {
  const bytes = typeof content === "string" ? Buffer.from(content) : content;
  let file: fs.FileHandle;
  try {
    file = await fs.open(path, "r+");
  } catch (error) {
    if (expected || (error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    return createWhole(path, bytes, mode);
  }
  try {
    const { size } = await file.stat();
    const oldBytes = expected ? size : Math.min(size, Math.max(bytes.length, maxOldBytes));
    const old = await readStart(file, oldBytes);
    if (expected && !old.equals(expected)) {
      throw new Error(changedMeanwhileText);
    }
    try {
      await writeAt(file, bytes);
      await file.truncate(bytes.length);
      // Some disks only now say that they are full.
      await file.sync();
    } catch (error) {
      await putBack(file, old, size, error);
      throw error;
    }
    // Somebody else's file keeps the rights that it has.
    if (mode !== undefined) await file.chmod(mode).catch(() => {});
  } finally {
    await file.close();
  }
}

async function createWhole(path: string, bytes: Uint8Array, mode?: number): Promise<void> {
  // Also through a link that leads to nothing yet, which "wx" would refuse.
  const file = await fs.open(path, "w", mode);
  try {
    await writeAt(file, bytes);
    // The mask for new files must not decide.
    if (mode !== undefined) await file.chmod(mode).catch(() => {});
    await file.sync();
  } catch (error) {
    await fs.rm(await fs.realpath(path).catch(() => path), { force: true }).catch(() => {});
    throw error;
  } finally {
    await file.close();
  }
}

/** The old bytes still have their room on the disk, so that this works where writing more didn't. */
async function putBack(file: fs.FileHandle, old: Uint8Array, size: number, cause: unknown): Promise<void> {
  try {
    await writeAt(file, old);
    if ((await file.stat()).size < size) throw new Error("its end is gone");
    await file.truncate(size);
    await file.sync();
  } catch (error) {
    throw new Error(
      `${errorText(cause)}; the file's old content could not be put back, so that it is damaged: ${errorText(error)}`,
      { cause },
    );
  }
}

async function readStart(file: fs.FileHandle, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length);
  let at = 0;
  while (at < length) {
    const { bytesRead } = await file.read(bytes, at, length - at, at);
    if (bytesRead === 0) break;
    at += bytesRead;
  }
  return bytes.subarray(0, at);
}

async function writeAt(file: fs.FileHandle, bytes: Uint8Array): Promise<void> {
  let at = 0;
  while (at < bytes.length) at += (await file.write(bytes, at, bytes.length - at, at)).bytesWritten;
}
