/*
 * Runs real git in a temporary folder to check which worktree a folder is assigned to, and feeds
 * the parser a listing by hand for the detached case. The first test builds on its own steps: the
 * folder is asked about before it is a repository, then after a second worktree is nested inside
 * it.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { parseWorktrees, readGitContext } from "./gitContext.ts";

test("a folder belongs to the innermost worktree around it", async () => {
  // Git reports real paths, and the system's temporary folder may be a symbolic link; without this
  // the paths would differ.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "mivo-git-")));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  expect(await readGitContext(root)).toBeNull();
  const git = (...args: string[]) => execFileSync("git", ["-C", root, ...args], { stdio: "ignore" });
  git("init", "-b", "main");
  // Gives the new worktree's branch a commit to start from. The identity is passed along so that
  // the test doesn't depend on the machine's git settings.
  git("-c", "user.name=A", "-c", "user.email=a@b.c", "commit", "--allow-empty", "-m", "first");
  const inner = join(root, "trees/fix");
  git("worktree", "add", "-b", "feature/fix", inner);
  mkdirSync(join(inner, "src"));
  const worktrees = [
    { path: root, branch: "main" },
    { path: inner, branch: "feature/fix" },
  ];
  expect(await readGitContext(join(inner, "src"))).toEqual({
    currentWorktreePath: inner,
    currentBranch: "feature/fix",
    worktrees,
  });
  expect(await readGitContext(root)).toMatchObject({ currentWorktreePath: root, currentBranch: "main" });
  expect(await readGitContext("relative")).toBeNull();
});

test("a detached worktree has no branch", () => {
  const text = "worktree /a\r\nHEAD 1\r\ndetached\r\n\r\nworktree /b\r\nbranch refs/heads/x\r\n";
  expect(parseWorktrees(text)).toEqual([
    { path: "/a", branch: "" },
    { path: "/b", branch: "x" },
  ]);
});
