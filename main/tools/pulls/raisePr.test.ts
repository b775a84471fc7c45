import { expect, test } from "vitest";
import { programStandIn, testRepository } from "../../../testing/programStandIn.ts";
import { createRaisePrTool } from "./raisePr.ts";

const tool = createRaisePrTool();
/**
 * The first item need only begin the command line: "pr create" also answers the long call with its
 * options. As `setUp` scripts nothing for "pr view", the lookup finds no pull request and the run
 * goes on.
 */
const created = ["pr create", "https://github.com/o/r/pull/7\n", 0, "Creating pull request\n"] as const;
const signedIn = ["auth status", ""] as const;

function setUp() {
  const gh = programStandIn("gh");
  const repository = testRepository();
  gh.answer(signedIn, created);
  // A context given by a test is spread last, so it can add `complete` or replace the folder and
  // `exec`.
  const run = (args: object = {}, context: object = {}) =>
    tool.run({ ...args }, { defaultCwd: repository.root, exec: gh.exec, ...context });
  return { ...repository, gh, run };
}

test("pending changes become a commit, a pushed branch and a pull request, but for new secrets", async () => {
  const { git, write, gh, run } = setUp();
  git("checkout", "-q", "-b", "feature/login-fix");
  // As after a clone of this branch alone.
  git("branch", "-q", "-D", "main");
  write("login.js", "1\n");
  write(".env", "KEY=1\n");
  const result = await run({ base: "main", draft: true });
  expect(result.output).toBe(
    [
      '• not committed, since they may hold secrets: ".env"',
      "• committed: Update feature/login-fix",
      "• pushed feature/login-fix",
      "• opened PR: feature login fix",
      "    https://github.com/o/r/pull/7",
    ].join("\n"),
  );
  expect(result).toMatchObject({ exitCode: 0, url: "https://github.com/o/r/pull/7", base: "main" });
  // Read from the remote's branch, so this shows that .env was kept out of the pushed commit and
  // not merely reported.
  expect(git("ls-tree", "--name-only", "origin/feature/login-fix")).toBe("login.js");
  expect(gh.calls().at(-1)).toEqual({
    line: expect.stringMatching(
      /^pr create --base main --head feature\/login-fix --title feature login fix --draft --body-file /,
    ),
    sent: expect.stringMatching(/^Changes on `feature\/login-fix`:\n\nlogin\.js \| 1 \+\n/),
  });
});

test("only what is staged is committed, and the model's words are used", async () => {
  const { git, write, gh, run } = setUp();
  git("checkout", "-q", "-b", "work");
  write("a", "a\n");
  write("b", "b\n");
  git("add", "a");
  // The first answer serves the commit subject, the second the draft. The title parses to two
  // lines, of which only "Add the letter" may reach `gh`; the prose before the JSON is ignored.
  const answers = ["Add a", 'Here: {"title": "Add the letter\\nand more", "body": "It\'s `here`."}'];
  const complete = async () => answers.shift() ?? "";
  expect(await run({}, { complete })).toMatchObject({ title: "Add the letter" });
  expect(git("log", "-1", "--format=%s")).toBe("Add a");
  expect(git("status", "--porcelain")).toBe("?? b");
  expect(gh.calls().at(-1)?.sent).toBe("It's `here`.");

  // Without JSON in the answer the whole text becomes the body, and the title falls back to the
  // branch name.
  expect(await run({ commit: false }, { complete: async () => "Only prose." })).toMatchObject({
    title: "work",
  });
  expect(git("status", "--porcelain")).toBe("?? b");
  expect(gh.calls().at(-1)?.sent).toBe("Only prose.");
});

test("nothing is changed for a branch with a pull request, on the base, or without a sign-in", async () => {
  const { git, write, gh, run } = setUp();
  write("a", "a\n");
  expect((await run()).output).toBe(
    "    error: already on the base branch (main); create a feature branch first",
  );
  git("checkout", "-q", "-b", "work");
  expect((await run({ base: "--jq=env" })).output).toBe('    error: base may not begin with "-"');
  gh.answer(signedIn, [
    "pr view work --json url,state,title --jq .state",
    "MERGED\thttps://github.com/o/r/pull/3\n",
  ]);
  expect(await run()).toMatchObject({
    existed: true,
    url: "https://github.com/o/r/pull/3",
    output: "• PR already exists (merged)\n    https://github.com/o/r/pull/3",
  });
  // `gh pr view 12` would ask for pull request number 12, so the expected call names no branch.
  git("checkout", "-q", "-b", "12");
  // Not the pull request with this number.
  gh.answer(signedIn, ["pr view --json url,state,title", "OPEN\thttps://github.com/o/r/pull/4\n"]);
  expect(await run()).toMatchObject({ existed: true, url: "https://github.com/o/r/pull/4" });
  // With no answers at all the sign-in check fails, before any step is recorded.
  gh.answer();
  expect(await run()).toMatchObject({ exitCode: 1, error: true, steps: [] });
  expect(git("status", "--porcelain")).toBe("?? a");
  expect(git("branch", "-r")).toBe("origin/main");
});

test("a refused push keeps the commit and tells of it", async () => {
  const { git, write, run } = setUp();
  git("checkout", "-q", "-b", "work");
  // The commit needs no remote, so the run breaks only at the push.
  git("remote", "set-url", "origin", "/nowhere");
  write("a", "a\n");
  const result = await run();
  expect(result).toMatchObject({ exitCode: 1, error: true, steps: ["committed: Update work"] });
  expect(result.output).toMatch(/^• committed: Update work\n {4}error: git push failed: .*nowhere/);
});
