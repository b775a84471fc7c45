/** The branch and the worktrees of a folder, as the composer's pickers show them. */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { GitContext } from "../../common/sessionRecords.ts";
import { pathInsideRoot, realPathOf } from "../safety/paths.ts";

const run = promisify(execFile);
const mostWorktrees = 64;
/**
 * Five seconds and 1 MiB of output. Going over either makes the call fail, and readGitContext then
 * returns null.
 */
const limits = { timeout: 5000, maxBuffer: 1_048_576 };

/** Null outside a repository. */
export async function readGitContext(folder: string): Promise<GitContext | null> {
  try {
    const { stdout } = await run("git", ["-C", folder, "worktree", "list", "--porcelain"], limits);
    const worktrees = parseWorktrees(stdout).slice(0, mostWorktrees);
    // Links are resolved before comparing, and the folder is taken as given if that yields
    // nothing.
    const real = realPathOf(folder) ?? folder;
    // A worktree can lie inside another. For /repo/wt/src both /repo and /repo/wt match, and the
    // longest path, /repo/wt, is the right one.
    const around = worktrees
      .filter(({ path }) => pathInsideRoot(path, real))
      .sort((one, other) => other.path.length - one.path.length);
    const [current] = around;
    return current ? { currentWorktreePath: current.path, currentBranch: current.branch, worktrees } : null;
  } catch {
    return null;
  }
}

export function parseWorktrees(text: string): GitContext["worktrees"] {
  return text.split(/\n\n+/).flatMap((block) => {
    const path = /^worktree (.+)$/m.exec(block)?.[1];
    // A worktree with a detached head has no branch line and gets an empty branch.
    const branch = /^branch refs\/heads\/(.+)$/m.exec(block)?.[1] ?? "";
    return path ? [{ path, branch }] : [];
  });
}
