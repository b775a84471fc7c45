/** Hears of what comes, goes and changes in a folder, and in those below it if that is wanted. */
import { type Dirent, type FSWatcher, watch } from "node:fs";
import { lstat, readdir, stat } from "node:fs/promises";
import { join, sep } from "node:path";
import { identityOf } from "./folderIdentity.ts";

export interface FolderWatchOptions {
  directory: string;
  recursive: boolean;
  /** Has the folder's disk answer one question after another. */
  ask<Answer>(question: () => Promise<Answer>): Promise<Answer>;
  /** `name` is relative to the folder; null where the system lost count. */
  onNotice(notice: string, name: string | null): void;
  onError(error: unknown): void;
}

/** Answers the way to stop, once all folders are watched. Rejects when they can't be. */
export async function watchFolder(options: FolderWatchOptions): Promise<() => void> {
  const { directory, recursive, onNotice, onError } = options;
  const isWatchedWhole = process.platform === "darwin" || process.platform === "win32";
  if (recursive && !isWatchedWhole) return watchEachFolder(options);
  const watcher = watch(directory, { recursive, persistent: false }, onNotice);
  watcher.on("error", onError);
  return () => watcher.close();
}

/**
 * For systems that can only watch single folders. Node's own recursive watch won't do there: it watches each file, so
 * that it misses changes once a file has been replaced, and after something unreadable it reports all old files as new.
 */
async function watchEachFolder({
  directory,
  ask,
  onNotice,
  onError,
}: FolderWatchOptions): Promise<() => void> {
  /** By the path within the folder. */
  const watched = new Map<string, { identity: string; watcher: FSWatcher }>();
  let isClosed = false;

  async function add(path: string, { isNew }: { isNew: boolean }): Promise<void> {
    const folder = join(directory, path);
    let entries: Dirent[];
    try {
      const identity = identityOf(await ask(() => stat(folder)));
      // A new folder may be told of by itself and found in the one above it.
      if (isClosed || watched.get(path)?.identity === identity) return;
      const watcher = watch(folder, { persistent: false }, (notice, name) => hear(path, notice, name));
      watched.get(path)?.watcher.close();
      watched.set(path, { identity, watcher: watcher.on("error", onError) });
      entries = await ask(() => readdir(folder, { withFileTypes: true }));
    } catch (error) {
      // It is gone again, or the user may not look into it.
      if (path && passingCodes.includes(codeOf(error))) return;
      throw error;
    }
    for (const entry of entries) {
      if (isClosed) return;
      const inside = join(path, entry.name);
      if (isNew) onNotice("rename", inside);
      if (entry.isDirectory()) await add(inside, { isNew });
    }
  }

  function hear(path: string, notice: string, name: string | null): void {
    const inside = name === null ? null : join(path, name);
    // What happens to a folder is always told of as "rename".
    const mayBeFolder = inside !== null && notice === "rename";
    if (!mayBeFolder || !watched.has(inside)) onNotice(notice, inside);
    if (mayBeFolder) follow(inside).catch((error) => isClosed || onError(error));
  }

  async function follow(inside: string): Promise<void> {
    const known = watched.get(inside);
    const status = await ask(() => lstat(join(directory, inside))).catch((error) => {
      if (goneCodes.includes(codeOf(error))) return null;
      throw error;
    });
    if (isClosed) return;
    if (known) {
      // Only its times or rights have changed.
      if (status && identityOf(status) === known.identity) return;
      onNotice("rename", inside);
      if (watched.get(inside) === known) drop(inside);
    }
    if (status?.isDirectory()) await add(inside, { isNew: true });
  }

  function drop(gone: string): void {
    for (const [path, { watcher }] of watched) {
      if (gone && path !== gone && !path.startsWith(gone + sep)) continue;
      watcher.close();
      watched.delete(path);
    }
  }

  const close = () => {
    isClosed = true;
    drop("");
  };
  try {
    await add("", { isNew: false });
  } catch (error) {
    close();
    throw error;
  }
  return close;
}

const goneCodes = ["ENOENT", "ENOTDIR"];
const passingCodes = [...goneCodes, "EACCES", "EPERM"];
const codeOf = (error: unknown) => String((error as NodeJS.ErrnoException).code);
