/*
 * Runs the sweep tool against one real repository in a temporary folder, from preview to deletion,
 * refusal and approval. The tests build on each other: the branch "c", which a stopped call leaves
 * over in the first, is what the second one locks in another worktree. They have to run in the
 * order written.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { surveyedPlace } from "../../turn/approval/toolCallAssessment.ts";
import { execCommand } from "../shell/shellRunner.ts";
import { createSweepTool } from "./sweep.ts";

const folder = realpathSync(mkdtempSync(join(tmpdir(), "sweep-")));
const git = (...args: string[]) =>
  execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b.c", ...args], { cwd: folder }).toString();
const tool = createSweepTool();
/**
 * The given arguments come last, so a test can replace the chore itself.
 */
const run = (args: object = {}, context = {}) =>
  tool.run({ chore_type: "merged_branches", ...args }, { defaultCwd: folder, ...context });
const branches = () => git("branch", "--format=%(refname:lstrip=2)").trim().split("\n");

// The quotes in the commit's subject are there to show how the preview escapes them.
beforeAll(() => {
  git("init", "-q", "-b", "main");
  git("commit", "-q", "--allow-empty", "-m", 'A "first" one');
  git("checkout", "-q", "-b", "work");
});
afterAll(() => rmSync(folder, { recursive: true }));

test("merged branches are shown first and deleted when asked to, in part or all", async () => {
  // "main" is the base and "work" is checked out, so both are held back and nothing remains.
  expect((await run()).output).toBe(
    "sweep merged_branches: nothing to clean — no local branches are merged into main.",
  );
  // The apostrophe puts the quoting of shell arguments to the test.
  for (const name of ["a", "b", "c", "it's"]) git("branch", name);
  // With a tag of the same name git would shorten the branch to "heads/b", and selecting "b" would
  // then miss it.
  git("tag", "b");
  // This branch has a commit that "main" lacks, so it must survive even when it is selected.
  git("checkout", "-q", "-b", "open");
  git("commit", "-q", "--allow-empty", "-m", "more");
  git("checkout", "-q", "work");
  const preview = await run();
  expect(preview.output).toMatch(
    /^sweep merged_branches: 4 branches merged into main, staged for review \(nothing deleted\):\n {2}☐ "a" — merged into main; tip [0-9a-f]{7,} "A \\"first\\" one" \(.* ago\)\n {2}☐ "b" — /,
  );
  const some = await run({ execute: true, selection: ["b", "open", "it's"] });
  expect(some).toMatchObject({ exitCode: 0, deleted: ["b", "it's"] });
  expect(branches()).toEqual(["a", "c", "main", "open", "work"]);

  // One name given as plain text is still a selection; were it ignored, every merged branch would
  // go.
  expect(await run({ execute: true, selection: "open" })).toMatchObject({ deleted: [] });
  const stop = new AbortController();
  // Stops the call once the first deletion is through, so "a" is gone and "c" must be told as not
  // reached.
  const exec: typeof execCommand = async (request, options) => {
    const result = await execCommand(request, options);
    if (request.command.includes("branch -d")) stop.abort();
    return result;
  };
  const stopped = await run({ execute: true }, { exec, signal: stop.signal });
  expect(stopped.output).toBe(
    'sweep merged_branches: 1 deleted, 1 left (stopped).\ndeleted: "a"\nnot reached: "c"',
  );
});

test("what git keeps is told with its reason", async () => {
  // Git refuses to delete a branch that is checked out in another worktree, and its message names
  // that folder.
  git("worktree", "add", "-q", join(folder, "other"), "c");
  const result = await run({ execute: true });
  expect(result.exitCode).toBe(1);
  expect(result.output).toMatch(/^sweep merged_branches: 0 deleted, 1 failed\.\n {2}✗ "c": ".*other/);
  // The new branch shares no history with "main". "done" is thus merged into the base but not into
  // what is checked out, which is what git compares with.
  git("checkout", "-q", "--orphan", "apart");
  git("commit", "-q", "--allow-empty", "-m", "apart");
  git("branch", "done", "main");
  const apart = await run({ execute: true, selection: ["done"] });
  expect(apart.output).toMatch(/✗ "done": "merged into main, but not into .* checked out"$/);
  // The base travels as the value of --merged, so git rejects it as a name instead of obeying it
  // as an option.
  expect((await run({ base: "--all" })).output).toMatch(/^error: could not list merged branches: .*--all/s);
  expect((await run({ chore_type: "dust" })).output).toBe(
    'error: unknown chore_type "dust". Known recipes: merged_branches',
  );
  expect((await run({ cwd: tmpdir() })).output).toBe(`error: not a git repository (${tmpdir()})`);
});

test("a preview runs unasked, but not where the repository names programs", async () => {
  const survey = () => surveyedPlace(tool, {}, { root: folder, cwd: folder });
  const place = await survey();
  expect(tool.classify?.({}, place)).toBe("safe");
  // Deleting is rated as danger even where the survey found nothing of concern.
  expect(tool.classify?.({ execute: true }, place)).toMatchObject({ tier: "danger" });
  git("config", "core.fsmonitor", "./run");
  expect(tool.classify?.({}, await survey())).toMatchObject({ tier: "prompt" });
});
