/*
 * Runs the describing tool and the git helpers against real repositories in a temporary folder.
 * One repository is built before all tests and changed as they go: the first test stashes its
 * edits and detaches HEAD, and a later one points HEAD at an oddly named branch. The order of the
 * tests therefore matters, and those that need a clean history make a repository of their own
 * inside the folder.
 */
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { surveyedPlace } from "../../turn/approval/toolCallAssessment.ts";
import { execCommand } from "../shell/shellRunner.ts";
import { shellQuoteLine, withTempTextFile } from "../shell/toolCommand.ts";
import { createGitDescribeTool } from "./gitDescribe.ts";
import { defaultBranch, gitBranch } from "./gitHelpers.ts";

/**
 * Git prints paths with links resolved, and the temporary folder is a link on some systems.
 * Without this the comparisons with the reported root would fail there.
 */
const folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), "git-")));
afterAll(() => fs.rmSync(folder, { recursive: true }));
/**
 * The identity is given with each command, so commits work on a machine where git has none
 * configured.
 */
const git = (...args: string[]) =>
  execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b.c", ...args], { cwd: folder });
// File "a" is staged as 2 and then edited to 3, so it counts as both staged and modified. "new" is
// the one untracked file, since git doesn't list the empty folder "sub".
beforeAll(() => {
  git("init", "-q", "-b", "master");
  for (const name of ["a", "b"]) fs.writeFileSync(join(folder, name), "1\n");
  git("add", ".");
  git("commit", "-qm", "first");
  fs.writeFileSync(join(folder, "a"), "2\n");
  git("add", "a");
  fs.writeFileSync(join(folder, "a"), "3\n");
  fs.writeFileSync(join(folder, "new"), "");
  fs.mkdirSync(join(folder, "sub"));
});

test("a repository is told from any folder inside it", async () => {
  const tool = createGitDescribeTool();
  // The canned answer stands in for the model, and its outer spaces show that the interpretation
  // comes back trimmed.
  const context = { defaultCwd: join(folder, "sub"), complete: async () => " Halfway. " };
  const result = await tool.run({}, context);
  expect(result).toMatchObject({ exitCode: 0, repo: folder, interpretation: "Halfway." });
  expect(result.output).toMatch(
    /^Halfway\.\n\nbranch: master\ntracking: no upstream\nstaged: 1, modified: 1, untracked: 1, stashes: 0\nunstaged diff: 1 file changed/,
  );
  // There is no origin and no branch "main" here, so the search ends at "master".
  expect(await defaultBranch(context, folder)).toBe("master");
  // The stash takes the edits to "a", and it is what the later "stashes: 1" counts.
  git("stash", "-q");
  git("checkout", "-q", "--detach");
  expect(await gitBranch(context, folder)).toBe("");
  const plain = await tool.run({ interpret: false }, context);
  expect(plain.output).toMatch(/^branch: \(detached HEAD\)[\s\S]*stashes: 1/);
  const stop = new AbortController();
  // Stops the call as git log is about to start, in the midst of gathering the status. The result
  // must then be the cancelled one, not a summary made of partial answers.
  const exec: typeof execCommand = (request, options) => {
    if (request.command.includes("log")) stop.abort();
    return execCommand(request, options);
  };
  expect(await tool.run({}, { ...context, exec, signal: stop.signal })).toMatchObject({ aborted: true });
  const outside = await tool.run({ cwd: tmpdir() }, context);
  expect(outside).toMatchObject({ exitCode: 1, output: `error: not a git repository (${tmpdir()})` });
  // A relative folder stands in the turn's folder, not in the one that this program was started from.
  expect(await tool.run({ cwd: ".." }, context)).toMatchObject({ repo: folder });
  // Without a default folder there is nothing for "." to be resolved against, so the call fails.
  expect(await tool.run({ cwd: "." }, {})).toMatchObject({ exitCode: 1, error: true });
});

test("why git doesn't open a repository is told", async () => {
  // This variable makes git act as if somebody else owned the repository. The refusal must reach
  // the user in git's own words, not as a missing repository.
  vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  const { output } = await createGitDescribeTool().run({}, { defaultCwd: folder });
  vi.unstubAllEnvs();
  expect(output).toContain(`error: detected dubious ownership in repository at '${folder}'`);
});

// Both branches rewrite the same file, whose name has a space to show that the whole path is read
// from git's status line.
test("conflicts are told", async () => {
  const files = join(folder, "merging");
  const inside = (...args: string[]) => git("-C", files, ...args);
  const commit = (text: string) => {
    fs.writeFileSync(join(files, "a b"), text);
    inside("add", ".");
    inside("commit", "-qm", text);
  };
  git("init", "-q", "-b", "main", files);
  commit("1");
  inside("branch", "other");
  commit("2");
  inside("checkout", "-q", "other");
  commit("3");
  // Git exits with an error on a conflict, which execFileSync throws, and leaves the file unmerged
  // for the tool to find.
  expect(() => inside("merge", "main")).toThrow();
  const { output } = await createGitDescribeTool().run({ interpret: false }, { defaultCwd: files });
  fs.rmSync(files, { recursive: true });
  expect(output).toContain("unresolved conflicts: 1 (a b)");
});

// Git can't resolve HEAD before the first commit, but the status header still names the branch,
// and that is where the summary takes it from.
test("a repository without a commit has a branch, too", async () => {
  const empty = join(folder, "empty");
  execFileSync("git", ["init", "-q", "-b", "trunk", empty]);
  const { output } = await createGitDescribeTool().run({ interpret: false }, { defaultCwd: empty });
  expect(output).toMatch(/^branch: trunk\ntracking: no upstream\n/);
  fs.rmSync(empty, { recursive: true });
});

test("a repository that names programs isn't looked at unasked", async () => {
  const tool = createGitDescribeTool();
  const place = { root: folder, cwd: join(folder, "sub") };
  // Judges the call as it would be after a fresh survey, so each change to the settings is seen.
  const judge = async () => tool.classify?.({}, await surveyedPlace(tool, {}, place));
  expect(await judge()).toBe("safe");
  git("config", "core.fsmonitor", "./run");
  expect(await judge()).toMatchObject({ tier: "prompt", reason: expect.stringContaining("core.fsmonitor") });
  git("config", "--unset", "core.fsmonitor");
  // This place was never surveyed, so the call needs a question although the setting is gone
  // again.
  expect(tool.classify?.({}, place)).toMatchObject({ tier: "prompt" });
});

// The low-level commands accept branch names that git branch would refuse. Both helpers must pass
// over such a name: one falls back to "master", the other gives an empty text.
test("a repository can't pass an option off as a branch", async () => {
  git("update-ref", "refs/remotes/origin/--output=x", "master");
  git("symbolic-ref", "refs/remotes/origin/HEAD", "refs/remotes/origin/--output=x");
  git("update-ref", "refs/heads/--output=x", "master");
  git("symbolic-ref", "HEAD", "refs/heads/--output=x");
  expect(await defaultBranch({}, folder)).toBe("master");
  expect(await gitBranch({}, folder)).toBe("");
});

test("long texts travel in a file that doesn't stay", async () => {
  // Kept outside the callback so that the file can be looked for after the failure.
  let path = "";
  const failing = withTempTextFile("text", async (file) => {
    path = file;
    expect(fs.readFileSync(file, "utf8")).toBe("text");
    throw new Error("stop");
  });
  await expect(failing).rejects.toThrow("stop");
  expect(fs.existsSync(path)).toBe(false);
  // A line break with the spaces around it becomes a single space, so the quoted text stays on one
  // line.
  expect(shellQuoteLine("two \r\n lines")).toBe("'two lines'");
});

// The branch's only commit is removed from a partial clone whose remote address would run a
// command. Were git to fetch the missing commit, the file "started" would appear.
test("whether a branch is there is found out without starting what the repository names", async () => {
  const place = join(folder, "partial");
  const inside = (...args: string[]) => git("-C", place, ...args);
  git("init", "-q", "-b", "main", place);
  inside("commit", "-qm", "first", "--allow-empty");
  const commit = inside("rev-parse", "HEAD").toString().trim();
  for (const [key, value] of [
    ["core.repositoryFormatVersion", "1"],
    ["extensions.partialClone", "origin"],
    ["protocol.ext.allow", "always"],
    ["remote.origin.url", `ext::touch ${folder}/started`],
  ] as const) {
    inside("config", key, value);
  }
  // Git asks the remote for what a partial clone lacks.
  fs.rmSync(join(place, ".git/objects", commit.slice(0, 2), commit.slice(2)));
  // With no origin/HEAD the search comes to the local "main", the very branch whose commit is
  // gone.
  await defaultBranch({}, place);
  expect(fs.existsSync(join(folder, "started"))).toBe(false);
});
