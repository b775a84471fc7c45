/*
 * Runs the pull request tool against a temporary repository in which git and a small formatter do
 * real work, while `gh` gives prepared answers. Each test sets up its own repository, puts it into
 * a certain state and calls `run` with the checks and pull request that `gh` should report. The
 * tests then compare the reported steps with what git says about commits, the working tree and the
 * remote branch. Between them they cover mechanical fixes, delegation, a branch that isn't checked
 * out, unreadable checks and commands that time out.
 */
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { FrontierConfig } from "../../../common/tools/services.ts";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import { type ProgramAnswer, programStandIn, testRepository } from "../../../testing/programStandIn.ts";
import { createFixPrTool } from "./fixPr.ts";

const url = "https://github.com/o/r/pull/7";
/**
 * Having no checks also makes the command exit with 1, so only the message tells this from a real
 * failure.
 */
const noChecks: ProgramAnswer = ["pr checks", "", 1, "no checks reported on the 'work' branch"];

/** A repository with an open pull request for its branch `work`, whose formatter ends each file with a mark. */
function setUp(frontier?: FrontierConfig) {
  const gh = programStandIn("gh");
  const { root, git, write } = testRepository();
  // Appending means that each run changes `a` and `b` again, even right after another run. `c` is
  // never touched, so a change in it can only come from the test.
  const format = `for (const f of ["a", "b"]) fs.appendFileSync(f, "formatted\\n")`;
  git("checkout", "-q", "-b", "work");
  write("package.json", JSON.stringify({ scripts: { format: "node format.cjs" } }));
  write("format.cjs", `const fs = require("fs"); ${format};`);
  write("a", "a\n");
  write("b", "b\n");
  write("c", "c\n");
  git("add", ".");
  git("commit", "-qm", "Work");
  // Gives `origin/work` the same commit that `headRefOid` reports, so the checked out branch
  // counts as the pull request's own.
  git("push", "-q", "-u", "origin", "work");
  const headRefOid = git("rev-parse", "HEAD");
  const tool = createFixPrTool({ frontier });
  // `pull` overrides single fields of the reported pull request, and `context` is spread last, so
  // a test can even replace `exec`.
  const run = (args: object, { pull = {}, answers = [noChecks] as ProgramAnswer[], context = {} } = {}) => {
    const view = {
      number: 7,
      url,
      state: "OPEN",
      mergeable: "MERGEABLE",
      reviewDecision: "",
      baseRefName: "main",
      headRefName: "work",
      headRefOid,
      ...pull,
    };
    // A test's own answers stand before the general `pr view`, which leaves room for a narrower
    // one such as `pr view work --json reviews`.
    gh.answer(["auth status", ""], ...answers, ["pr view", JSON.stringify(view)], ["pr edit", ""]);
    return tool.run({ ...args }, { defaultCwd: root, exec: gh.exec, ...context });
  };
  return { root, git, write, run, tool, exec: gh.exec };
}

/**
 * Adds a passing `build` to the named failures, so `failing("lint")` reports two checks of which
 * one fails. The exit code is 1 although the output is complete.
 */
const failing = (...names: string[]): ProgramAnswer => [
  "pr checks",
  JSON.stringify([
    { name: "build", bucket: "pass" },
    ...names.map((name) => ({ name, bucket: "fail", link: `https://ci/${name}` })),
  ]),
  1,
];

test("the project's formatter mends what it can, and only its own changes are committed and pushed", async () => {
  const { root, git, write, run } = setUp();
  // A link to itself can't be followed, so the tool must get by without opening every untracked
  // entry.
  symlinkSync("loop", join(root, "loop"));
  // Sets up three cases: `a` is changed by both the user and the formatter, `b` by the formatter
  // alone, and `c` by the user alone, already staged.
  write("a", "mine\n");
  write("c", "mine, too\n");
  git("add", "c");
  // The first two names both count as formatting, which is why the formatter's step appears twice
  // below. `unit` needs judgement and is left over.
  const answers = [failing("lint", "prettier-check", "unit")];
  const result = await run({ reviewer: "@ann" }, { answers });
  expect(result).toMatchObject({ exitCode: 0, capabilityContracts: [] });
  expect(result.output).toBe(
    [
      "• diagnosed PR #7: 3 failing check(s)",
      "• ran formatter (`npm run format`) — changes applied",
      "• ran formatter (`npm run format`) — changes applied",
      "• not committed, since they held changes before: a",
      "• committed mechanical fixes",
      "• needs a frontier agent (delegation is off): 1 item(s) require code judgement",
      '  ↳ CI check "unit" is failing (https://ci/unit) — investigate and fix it.',
      "• pushed",
      "• re-requested review from @ann",
    ].join("\n"),
  );
  // The pushed commit holds `b` alone, though `c` was staged when it was made.
  expect(git("diff", "--name-only", "HEAD~", "origin/work")).toBe("b");
  // The user's work is as it was: `a` changed but unstaged, `c` still staged. The first line lacks
  // its leading space because the helper trims the output.
  expect(git("status", "--porcelain")).toBe("M a\nM  c\n?? loop");
});

test("what needs judgement goes to the agent under the approved contract", async () => {
  const asked: Parameters<NonNullable<FrontierConfig["runner"]>>[] = [];
  const { run, git, tool } = setUp({
    target: "claude",
    // Plays the agent's part: it notes what it was asked and leaves a commit that can be
    // recognised on the remote later.
    async runner(...request) {
      asked.push(request);
      git("commit", "-q", "--allow-empty", "-m", "Resolve");
      return { exitCode: 0, aborted: false, output: "" };
    },
  });
  expect(tool.requires?.credentials).toEqual(["frontier:claude", "github"]);
  const pull = { mergeable: "CONFLICTING", reviewDecision: "CHANGES_REQUESTED" };
  const answers: ProgramAnswer[] = [noChecks, ["pr view work --json reviews", "@bo: Rename it."]];
  // Without a contract the call ends with an error, though conflicts and requested changes are
  // waiting.
  expect(await run({}, { pull, answers })).toMatchObject({
    exitCode: 1,
    output: expect.stringMatching(/\n\n {4}frontier delegation needs an explicit capability contract/),
  });
  const contract = {
    version: 1,
    operations: ["process.execute"],
    destinations: ["."],
    credentials: ["frontier:claude"],
    network: true,
    delegationDepth: 0,
  };
  // `complete` stands in for the model that writes the closing summary, so the last paragraph of
  // the output is known.
  const context = { authorization: { id: "a", source: "user" }, complete: async () => "All is well." };
  const result = await run({ contract }, { pull, answers, context });
  expect(result.output).toBe(
    [
      "• diagnosed PR #7: conflicts, changes requested",
      "• delegating 2 item(s) to Claude Code…",
      "• Claude Code finished (exit 0)",
      "• pushed",
      "",
      "    All is well.",
    ].join("\n"),
  );
  // The contract in the result must be the one the runner was really given.
  expect(result).toMatchObject({
    capabilityContracts: [{ mode: "inline", effective: asked[0]?.[2].capabilityContract }],
    capabilityExercises: [{ use: { operation: "process.execute" } }],
  });
  // One entry after two calls proves that the refused call never reached the runner.
  expect(asked).toHaveLength(1);
  expect(asked[0]?.[1]).toMatch(
    /^You are fixing pull request #7 [\s\S]*\n1\. Resolve the merge conflicts [\s\S]*\n2\. Reviewers requested changes\. .*\n.*the PR reviewers's own text.*\n {3}@bo: Rename it\.\n/,
  );
  expect(git("log", "-1", "--format=%s", "origin/work")).toBe("Resolve");
});

test("nothing is changed while something else is checked out", async () => {
  const { git, run } = setUp();
  git("checkout", "-q", "main");
  // The number has to be given, since the branch now checked out isn't the pull request's.
  const { output } = await run({ pr: "7", reviewer: "ann" }, { answers: [failing("lint")] });
  expect(output).toContain("nothing was changed, since the branch `work` is not checked out here");
  expect(output).toContain('  ↳ CI check "lint" is failing');
  expect(output).toContain("review was not re-requested because no pushed response was produced");
  // No commit was added to the local branch, even though a `lint` failure would otherwise start
  // the formatter.
  expect(git("rev-parse", "work")).toBe(git("rev-parse", "origin/work"));
});

test("only a pull request whose checks are known is healthy", async () => {
  const { run } = setUp();
  const healthy = "nothing to fix — CI is green";
  expect((await run({})).output).toContain(`• diagnosed PR #7: healthy\n\n    ${healthy}`);
  // The same exit code as for no checks, but another message: here the state is unknown and must
  // not be called green.
  const { output } = await run({}, { answers: [["pr checks", "", 1, "unknown flag: --json"]] });
  expect(output).toContain("• the checks could not be read: unknown flag: --json");
  expect(output).not.toContain(healthy);
  // A check may have any name.
  const named = await run({}, { answers: [failing("no checks reported")] });
  expect(named.output).toContain("diagnosed PR #7: 1 failing check(s)");
});

test.each([
  ["git status", "error: git could not tell what is changed here: (timed out)"],
  ["npm run format", "• committed nothing, since what was ended may have left files half done"],
])("nothing is committed when %s takes too long", async (slow, told) => {
  // `a` holds a user's change in both cases, and the unmoved HEAD below shows that it wasn't
  // committed either.
  const { git, write, run, exec } = setUp();
  write("a", "mine\n");
  const head = git("rev-parse", "HEAD");
  let isSlow = true;
  // Lets the command really run and then reports the first match as timed out. In the formatter's
  // case its edits are therefore on disk, and the tool has to leave them uncommitted.
  const slowOnce: ShellRunner = async (request, options) => {
    const result = await exec(request, options);
    if (!isSlow || !request.command?.startsWith(slow)) return result;
    isSlow = false;
    return { ...result, exitCode: null, timedOut: true, output: "", stdout: "" };
  };
  const result = await run({}, { answers: [failing("lint")], context: { exec: slowOnce } });
  expect(result.output).toContain(told);
  expect(git("rev-parse", "HEAD")).toBe(head);
});
