/** The branch and the worktrees of a folder, as the composer's pickers show them. */
import { execFile } from "node:child_process";
import { isAbsolute } from "node:path";
import { promisify } from "node:util";
import type { GitContext } from "../../../common/sessions/sessionRecords.ts";
import { pathInsideRoot, realPathOf } from "../../core/files/paths.ts";

const run = promisify(execFile);
const maxWorktrees = 64;
/**
 * Git running longer than five seconds, or printing more than 512 KiB, makes the call reject,
 * which readGitContext turns into null.
 */
const limits = { timeout: 5000, maxBuffer: 524_288 };

/** Null outside a repository. */
export async function readGitContext(folder: string): Promise<GitContext | null> {
  // Git would resolve a relative path against this process's own folder and might answer for the
  // wrong repository.
  if (!isAbsolute(folder)) return null;
  try {
    const { stdout: top } = await run("git", ["-C", folder, "rev-parse", "--show-toplevel"], limits);
    // The path comes back with a line break at its end, which cleaned removes before it serves as
    // an argument.
    const list = ["-C", cleaned(top), "worktree", "list", "--porcelain"];
    const worktrees = parseWorktrees((await run("git", list, limits)).stdout);
    if (worktrees.length === 0) return null;
    // Git lists real paths, so a folder reached through a symbolic link would seem to lie in no
    // worktree.
    const real = realPathOf(folder) ?? folder;
    // A worktree may lie in another one, so that several contain the folder: its own is the innermost.
    const [current] = worktrees
      .filter(({ path }) => pathInsideRoot(path, real))
      .sort((one, other) => other.path.length - one.path.length);
    return { currentWorktreePath: current?.path ?? null, currentBranch: current?.branch ?? "", worktrees };
  } catch {
    return null;
  }
}

export function parseWorktrees(text: string): GitContext["worktrees"] {
  const worktrees: GitContext["worktrees"] = [];
  for (const line of text.split(/\r?\n/).map(cleaned)) {
    // Attributes follow the "worktree" line they belong to, so a branch goes to the entry pushed
    // last. A detached worktree has no branch line and keeps "".
    const last = worktrees.at(-1);
    if (line.startsWith("worktree ")) worktrees.push({ path: line.slice("worktree ".length), branch: "" });
    else if (line.startsWith("branch ") && last) {
      last.branch = line.slice("branch ".length).replace(/^refs\/heads\//, "");
    }
  }
  // Filtering comes before the cut, so entries without an absolute path take up none of the 64
  // places.
  return worktrees.filter(({ path }) => isAbsolute(path)).slice(0, maxWorktrees);
}

function cleaned(text: string): string {
  return text.replace(/[\0-\x1f\x7f]/g, " ").trim();
}
