import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { attemptQuietly } from "../../../../common/records.ts";
import { isNetworkPath } from "../../../core/files/paths.ts";

export interface ProbedPath {
  exists: boolean;
  dir: boolean;
  /** The folder is the top of a repository or of a worktree. */
  repo: boolean;
  worktree: boolean;
  /** When the content of a file changed last, in whole milliseconds; 0 for anything else. */
  changed: number;
}

export type PathProbe = (path: string) => ProbedPath;

type ReadStatus = (path: string) => { isDirectory(): boolean; mtimeMs: number };

/** Tells what stands at a path. */
export function makePathProbe(status: ReadStatus = statSync, exists = existsSync): PathProbe {
  const nothing: ProbedPath = { exists: false, dir: false, repo: false, worktree: false, changed: 0 };
  return (path) => {
    // A look there would sign the user in on another machine.
    if (isNetworkPath(path)) return nothing;
    const found = attemptQuietly(() => status(path), null);
    if (!found) return nothing;
    if (!found.isDirectory()) return { ...nothing, exists: true, changed: Math.floor(found.mtimeMs) };
    const repository = join(path, ".git");
    const isMain = attemptQuietly(() => status(repository).isDirectory(), null);
    return {
      ...nothing,
      exists: true,
      dir: true,
      repo: isMain !== null || exists(repository),
      worktree: isMain === false,
    };
  };
}
