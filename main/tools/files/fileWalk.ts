/** Goes through the folders below one, within a limit, and says so when it stopped there. */
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { relative, sep } from "node:path";
import { textOf } from "../../../common/records.ts";

/** Version control, dependencies and what tools have built: never entered. */
export const ignoredDirectories: ReadonlySet<string> = new Set([
  ".git",
  ".hg",
  ".svn",
  "node_modules",
  "dist",
  "build",
  ".next",
  ".nuxt",
  ".cache",
  ".turbo",
  "coverage",
  ".venv",
  "venv",
  "__pycache__",
  "target",
  ".idea",
  ".gradle",
  ".terraform",
]);

/** How far one walk may go, and whether there was more. */
export interface WalkLimit {
  cap: number;
  capped: boolean;
}

export type DirectoryEntry = Pick<Dirent, "name" | "isFile" | "isDirectory">;
export type ReadDirectory = (path: string, options: { withFileTypes: true }) => Promise<DirectoryEntry[]>;

export interface WalkedFile {
  abs: string;
  /** From the root on, with "/" on every platform. */
  rel: string;
}

export interface WalkedDirectory {
  abs: string;
  /** 0 for the root. */
  depth: number;
  entries: DirectoryEntry[];
}

export interface FileWalkOptions {
  /** Counts what is yielded. */
  limit?: WalkLimit;
  readdir?: ReadDirectory;
  ignore?: ReadonlySet<string>;
  /** Hears of each folder that isn't entered for its name. */
  onIgnored?: (folder: string) => void;
  signal?: AbortSignal;
}

export interface DirectoryWalkOptions extends FileWalkOptions {
  maxDepth?: number;
  skipHidden?: boolean;
  /** Whether to enter the folders in this one. */
  descend?: (directory: WalkedDirectory) => boolean;
}

/** Folders whose entries are being read before their turn comes, so that the disk is never waited for alone. */
const readAhead = 16;

export function newWalkLimit(cap = 20_000): WalkLimit {
  return { cap, capped: false };
}

/** The regular files below a folder. Links are never followed. */
export async function* walkFiles(
  root: string,
  { limit = newWalkLimit(), ...options }: FileWalkOptions = {},
): AsyncGenerator<WalkedFile, void> {
  let count = 0;
  const directories = walkDirectories(root, { ...options, limit: newWalkLimit(Number.POSITIVE_INFINITY) });
  for await (const { abs, entries } of directories) {
    // Once for all files of a folder: there may be very many.
    const [folder, inside] = [pathIn(abs, ""), relative(root, abs).split(sep).join("/")];
    const start = inside && `${inside}/`;
    for (const entry of entries) {
      if (!entry.isFile()) continue;
      if (count++ === limit.cap) {
        limit.capped = true;
        return;
      }
      yield { abs: folder + entry.name, rel: start + entry.name };
    }
  }
}

/** A folder and those below it, depth first. What can't be read is left out, and links are never followed. */
export async function* walkDirectories(
  root: string,
  {
    limit = newWalkLimit(),
    readdir: read = readdir,
    ignore = ignoredDirectories,
    maxDepth = Number.POSITIVE_INFINITY,
    skipHidden = false,
    descend = () => true,
    onIgnored = () => {},
    signal,
  }: DirectoryWalkOptions = {},
): AsyncGenerator<WalkedDirectory, void> {
  const entriesOf = async (path: string) => {
    try {
      return await read(path, { withFileTypes: true });
    } catch {
      return null;
    }
  };
  const pending: { abs: string; depth: number; entries?: ReturnType<typeof entriesOf> }[] = [
    { abs: root, depth: 0 },
  ];
  for (let count = 0; !signal?.aborted; ) {
    for (const next of pending.slice(-readAhead)) next.entries ??= entriesOf(next.abs);
    const next = pending.pop();
    if (!next) return;
    if (count === limit.cap) {
      limit.capped = true;
      return;
    }
    const { abs, depth } = next;
    const entries = await next.entries;
    if (!entries) continue;
    count++;
    const directory = { abs, depth, entries };
    yield directory;
    if (depth >= maxDepth || !descend(directory)) continue;
    for (const entry of entries) {
      if (!entry.isDirectory() || (skipHidden && entry.name.startsWith("."))) continue;
      const folder = pathIn(abs, entry.name);
      if (ignore.has(entry.name)) onIgnored(folder);
      else pending.push({ abs: folder, depth: depth + 1 });
    }
  }
}

/** `join` would take the ".." of "link/.." for the folder that holds the link, not the one that holds its target. */
function pathIn(folder: string, name: string): string {
  return folder.endsWith(sep) ? folder + name : folder + sep + name;
}

/** What the model must know of a walk that ended too early; else empty. */
export function walkCapNotice({ cap, capped }: WalkLimit, verb = "searched"): string {
  if (!capped) return "";
  const what = verb === "searched" ? "search" : "walk";
  return `[INCOMPLETE] This ${what} stopped at its limit of ${cap} files before reaching the end of the tree, so files past that limit were never ${verb}. These results are PARTIAL: a match may exist that is not listed here. Tell the user the search was incomplete — do not report this as "no matches" or as a complete result — and narrow the path or pattern to cover the rest.`;
}

/** The same for the head of a result. */
export function walkCapLabel({ cap, capped }: WalkLimit): string {
  return capped
    ? `INCOMPLETE — stopped at the ${cap}-file walk cap; results are PARTIAL, do not report them as a complete answer`
    : "";
}

/** A file's path as the model would write it: what it gave as the path, then the way from there. */
export function displayPath(given: unknown, rel: string): string {
  const start = textOf(given).trim();
  if (start === "" || start === "." || start === "./") return rel || ".";
  const folder = start.replace(/[\\/]+$/, "");
  return rel ? `${folder}/${rel}` : folder;
}
