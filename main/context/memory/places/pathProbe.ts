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
}

export type PathProbe = (path: string) => ProbedPath;

type ReadStatus = (path: string) => { isDirectory(): boolean };

/** Tells what stands at a path. */
export function makePathProbe(status: ReadStatus = statSync, exists = existsSync): PathProbe {
  const nothing: ProbedPath = { exists: false, dir: false, repo: false, worktree: false };
  return (path) => {
    // A look there would sign the user in on another machine.
    if (isNetworkPath(path)) return nothing;
    const isFolder = attemptQuietly(() => status(path).isDirectory(), null);
    if (isFolder === null) return nothing;
    if (!isFolder) return { ...nothing, exists: true };
    const repository = join(path, ".git");
    const isMain = attemptQuietly(() => status(repository).isDirectory(), null);
    return {
      exists: true,
      dir: true,
      repo: isMain !== null || exists(repository),
      worktree: isMain === false,
    };
  };
}
