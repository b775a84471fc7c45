/** Hears of what comes, goes and changes in a folder, and in those below it if that is wanted. */
import { type FSWatcher, lstatSync, readdirSync, statSync, watch } from "node:fs";
import { join, sep } from "node:path";
import { identityOf } from "./folderIdentity.ts";

export interface FolderWatchOptions {
  directory: string;
  recursive: boolean;
  /** `name` is relative to the folder; null where the system lost count. */
  onNotice(notice: string, name: string | null): void;
  onError(error: unknown): void;
}

/** Returns the way to stop. Throws when the folder can't be watched. */
export function watchFolder(options: FolderWatchOptions): () => void {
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
function watchEachFolder({ directory, onNotice, onError }: FolderWatchOptions): () => void {
  /** By the path within the folder. */
  const watched = new Map<string, { identity: string; watcher: FSWatcher }>();

  function add(path: string, { isNew }: { isNew: boolean }): void {
    const folder = join(directory, path);
    let entries: ReturnType<typeof entriesOf>;
    try {
      const identity = identityOf(statSync(folder));
      const watcher = watch(folder, { persistent: false }, (notice, name) => hear(path, notice, name));
      watched.set(path, { identity, watcher: watcher.on("error", onError) });
      entries = entriesOf(folder);
    } catch (error) {
      // It is gone again, or the user may not look into it.
      if (path && passingCodes.includes(String((error as NodeJS.ErrnoException).code))) return;
      throw error;
    }
    for (const entry of entries) {
      const inside = join(path, entry.name);
      if (isNew) onNotice("rename", inside);
      if (entry.isDirectory()) add(inside, { isNew });
    }
  }

  function hear(path: string, notice: string, name: string | null): void {
    const inside = name === null ? null : join(path, name);
    // What happens to a folder is always told of as "rename".
    if (inside === null || notice !== "rename") {
      onNotice(notice, inside);
      return;
    }
    try {
      const status = lstatSync(join(directory, inside), { throwIfNoEntry: false });
      const known = watched.get(inside);
      // Only its times or rights have changed.
      if (known && status && identityOf(status) === known.identity) return;
      onNotice(notice, inside);
      if (known) drop(inside);
      if (status?.isDirectory()) add(inside, { isNew: true });
    } catch (error) {
      onError(error);
    }
  }

  function drop(gone: string): void {
    for (const [path, { watcher }] of watched) {
      if (gone && path !== gone && !path.startsWith(gone + sep)) continue;
      watcher.close();
      watched.delete(path);
    }
  }

  const close = () => drop("");
  try {
    add("", { isNew: false });
  } catch (error) {
    close();
    throw error;
  }
  return close;
}

const passingCodes = ["ENOENT", "ENOTDIR", "EACCES", "EPERM"];
const entriesOf = (folder: string) => readdirSync(folder, { withFileTypes: true });
