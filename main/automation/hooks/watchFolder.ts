/** Hears of what comes, goes and changes in a folder, and in those below it if that is wanted. */
import { type FSWatcher, lstatSync, readdirSync, watch } from "node:fs";
import { join, sep } from "node:path";

export interface FolderWatchOptions {
  directory: string;
  recursive: boolean;
  /** `name` is relative to the folder; null where the system lost count. */
  onNotice(notice: string, name: string | null): void;
  onError(error: unknown): void;
}

/** Answers how to stop. Throws when the folder can't be watched. */
export function watchFolder(options: FolderWatchOptions): () => void {
  const { directory, recursive, onNotice, onError } = options;
  const isWatchedWhole = process.platform === "darwin" || process.platform === "win32";
  if (recursive && !isWatchedWhole) return watchEachFolder(options);
  const watcher = watch(directory, { recursive, persistent: false }, onNotice);
  watcher.on("error", onError);
  return () => watcher.close();
}

/**
 * For systems that watch only single folders. There, Node watches each file in its place: it stays with one that was
 * replaced, and after a thing that can't be read it tells of all old files as if they were new.
 */
function watchEachFolder({ directory, onNotice, onError }: FolderWatchOptions): () => void {
  /** By the path within the folder. */
  const watchers = new Map<string, FSWatcher>();

  function add(path: string, { isNew }: { isNew: boolean }): void {
    const folder = join(directory, path);
    let entries: ReturnType<typeof entriesOf>;
    try {
      const watcher = watch(folder, { persistent: false }, (notice, name) => hear(path, notice, name));
      watchers.set(path, watcher.on("error", onError));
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
    onNotice(notice, inside);
    if (notice !== "rename" || inside === null) return;
    // A folder may have come, gone, or taken the place of another.
    drop(inside);
    try {
      const status = lstatSync(join(directory, inside), { throwIfNoEntry: false });
      if (status?.isDirectory()) add(inside, { isNew: true });
    } catch (error) {
      onError(error);
    }
  }

  function drop(gone: string): void {
    for (const [path, watcher] of watchers) {
      if (gone && path !== gone && !path.startsWith(gone + sep)) continue;
      watcher.close();
      watchers.delete(path);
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
