/** The tools for git and GitHub in a real turn, over the wire of the model service. */
import { expect, test } from "vitest";
import { devToolNames } from "../../../common/tools/toolNames.ts";
import { programStandIn, testRepository } from "../../../testing/programStandIn.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import { startTurnRuns } from "../../../testing/turnRuns.ts";
import { buildToolRegistry } from "./toolAssembly.ts";

test("a turn takes a branch to a merged pull request", async () => {
  const turns = await startTurnRuns();
  const gh = programStandIn("gh");
  const { root, git, write } = testRepository();
  git("checkout", "-q", "-b", "work");
  // Gives `fix_pr` something to commit: the format script writes a new file `a`. Code run with
  // `node -e` has `fs` as a global, so it needs no import.
  write("package.json", '{"scripts":{"format":"node -e \\"fs.writeFileSync(\'a\', \'1\')\\""}}');
  git("add", ".");
  git("commit", "-q", "-m", "Work");
  const url = "https://github.com/o/r/pull/7";
  const pull = {
    number: 7,
    title: "Work",
    url,
    state: "OPEN",
    mergeable: "MERGEABLE",
    mergeStateStatus: "CLEAN",
    reviewDecision: "APPROVED",
    baseRefName: "main",
    headRefName: "work",
  };
  // Read once, after the commit above and before `fix_pr` adds its own. The pull request and the
  // approval therefore keep naming the same commit through all the steps.
  const headRefOid = git("rev-parse", "HEAD");
  const approval = {
    author: { login: "ann" },
    authorAssociation: "OWNER",
    state: "APPROVED",
    commit: { oid: headRefOid },
  };
  // Some keys begin alike: the longer `pr checks work --json` stands before `pr checks`, and `pr
  // view --json state` before `pr view`. Keep the specific ones ahead when adding an answer.
  gh.answer(
    ["auth status", ""],
    ["pr view work --json url,state,title --jq", "", 1, "no pull requests found"],
    ["pr create", `${url}\n`],
    ["pr checks work --json name,state,bucket,link", '[{"name":"lint","bucket":"fail"}]', 1],
    ["pr checks", "", 1, "no checks reported on the 'work' branch"],
    ["pr view --json state", '{"state":"MERGED"}'],
    ["pr view", JSON.stringify({ ...pull, headRefOid, reviews: [approval] })],
    ["pr edit", ""],
    ["pr merge", ""],
    ["api --hostname github.com repos/o/r/pulls/7/comments", "[]"],
  );
  const registry = buildToolRegistry({
    watches: {
      // The folder becomes part of the job's id, so the answer of `watch_pr` shows that the tool
      // handed on the repository's folder.
      create: ({ label = "", cwd }) => ({ jobId: `in ${cwd}`, label, deadlineAt: Date.now() }),
      stop: (id) => id === "j1",
    },
  });
  // The filter keeps the registry's order, so this fails when a name is missing and also when two
  // have changed places. The cast merely satisfies the type of `includes`.
  expect([...registry.names()].filter((name) => devToolNames.includes(name as never))).toEqual(devToolNames);
  // Makes each call a turn of its own: the model asks for one tool, then says it is done, and the
  // newest tool result is returned. Await one before starting the next, as they share the service
  // and its results.
  const answered = async (name: string, args: object = {}) => {
    turns.service.answer(callsTools([name, args]), says("Done."));
    await turns.run({ registry, exec: gh.exec, cwdHint: root, hasBin: () => true });
    return String(turns.results().at(-1));
  };
  try {
    expect(await answered("git_describe", { interpret: false })).toContain("branch: work");
    expect(await answered("raise_pr", { title: "Work" })).toContain(`• opened PR: Work\n    ${url}`);
    expect(await answered("review_pr")).toContain("OPEN · APPROVED");
    expect(await answered("fix_pr")).toContain("• committed mechanical fixes\n• pushed");
    expect(await answered("request_review", { reviewer: "ann" })).toContain("Requested review for PR #7");
    expect(await answered("reply_review", { comment_id: "5", body: "Done." })).toContain("Replied to review");
    expect(await answered("watch_pr")).toContain(`merge-ready as job in ${root}`);
    expect(await answered("watch", { action: "stop", jobId: "j1" })).toContain("Stopped watching (job j1).");
    expect(await answered("merge_pr")).toContain("Merged with --squash. The branch was left in place.");
  } finally {
    await turns.service.close();
  }
});
