import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import type { WatchRequest } from "../../../common/tools/services.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { type ProgramAnswer, programStandIn, testRepository } from "../../../testing/programStandIn.ts";
import { createMergePrTool } from "./mergePr.ts";
import { mergeVerdict } from "./mergeVerdict.ts";
import { createReplyReviewTool } from "./replyReview.ts";
import { createRequestReviewTool, parseReviewerLogins } from "./requestReview.ts";
import { createReviewPrTool } from "./reviewPr.ts";
import { createWatchPrTool } from "./watchPr.ts";

const url = "https://github.com/o/r/pull/7";
/**
 * Counts only because MEMBER is among the trusted associations and its commit is the `headRefOid`
 * of `ready`; the two "abc" must change together.
 */
const approval = {
  author: { login: "ann" },
  authorAssociation: "MEMBER",
  state: "APPROVED",
  body: "",
  submittedAt: "2026-01-02",
  commit: { oid: "abc" },
};
/**
 * Nothing stands against merging this one, so a case needs to name only what it spoils. The empty
 * `reviewDecision` leaves the decision to the reviews.
 */
const ready = {
  number: 7,
  title: "Fix",
  url,
  state: "OPEN",
  isDraft: false,
  mergeable: "MERGEABLE",
  mergeStateStatus: "CLEAN",
  reviewDecision: "",
  headRefOid: "abc",
  reviews: [approval],
};
/**
 * The short key fits any `gh pr view`, whatever fields it asks for. Tests that need different
 * answers to two views use longer keys.
 */
const view = (more: object = {}): ProgramAnswer => ["pr view", JSON.stringify({ ...ready, ...more })];

function setUp() {
  const gh = programStandIn("gh");
  const { root } = testRepository();
  return {
    gh,
    root,
    // The sign-in is answered first because pullRepository asks for it before anything else. `pr`
    // is "7" unless `args` brings its own, and an empty one stands for the current branch.
    run: (tool: ToolDefinition, args: object, ...answers: ProgramAnswer[]) => {
      gh.answer(["auth status", ""], ...answers);
      return tool.run({ pr: "7", ...args }, { defaultCwd: root, exec: gh.exec });
    },
  };
}

// Each row holds a name, the changes to `ready`, the checks, and the blockers expected in their
// order.
test.each<[string, object, object[], string[]]>([
  ["ready", {}, [{ bucket: "skipping" }, { state: "SUCCESS" }], []],
  [
    "an approval of an older head",
    { reviewDecision: "APPROVED", headRefOid: "new" },
    [],
    ["no approving review"],
  ],
  [
    "a stranger's approval",
    { reviews: [{ ...approval, authorAssociation: "CONTRIBUTOR" }] },
    [],
    ["no approving review"],
  ],
  [
    "a stranger's change request",
    {
      reviews: [
        approval,
        { ...approval, author: { login: "x" }, authorAssociation: "NONE", state: "CHANGES_REQUESTED" },
      ],
    },
    [],
    ["a reviewer requested changes"],
  ],
  [
    "checks that aren't through",
    { mergeStateStatus: "BEHIND" },
    [{ name: "a", bucket: "fail" }, { name: "b", state: "EXPECTED" }, { state: "NEW" }],
    [
      "its branch is behind the base branch",
      "1 failing check(s): a",
      "1 check(s) still running: b",
      "1 check(s) in an unrecognised state: (unnamed)",
    ],
  ],
])("what stands against a merge: %s", (_, pull, checks, blockers) => {
  // An empty list of blockers in the row also means that `merge` must be true.
  expect(mergeVerdict({ ...ready, ...pull }, checks as never)).toEqual({ merge: !blockers.length, blockers });
});

test("a merge takes the tested head, and counts only when GitHub says so", async () => {
  const { gh, run } = setUp();
  // `gh` fails here with exit code 1, yet the merge must go on: this message means an empty list
  // of checks, unlike the "HTTP 502" further down.
  const noChecks: ProgramAnswer = ["pr checks", "", 1, "no checks reported on the 'x' branch"];
  // Both views begin alike, so the keys run on to the first field asked for. This tells the read
  // after the merge from the one before it.
  const merged: ProgramAnswer = ["pr view 7 --json state", '{"state":"MERGED"}'];
  const full: ProgramAnswer = ["pr view 7 --json number", view()[1]];
  const tool = createMergePrTool();
  expect(await run(tool, {}, full, noChecks, ["pr merge", ""], merged)).toMatchObject({
    exitCode: 0,
    output: `Merged #7 Fix\n  ${url}\n\nMerged with --squash. The branch was left in place.`,
  });
  // "abc" is the head that the first view reported. Without that option, commits pushed in the
  // meantime would be merged unseen.
  expect(gh.calls().map(({ line }) => line)).toContain("pr merge 7 --squash --match-head-commit abc");
  // The merge command succeeds, but the view afterwards still says OPEN, as it would with a merge
  // queue.
  expect(await run(tool, {}, full, noChecks, ["pr merge", ""], view())).toMatchObject({
    exitCode: 1,
    merged: false,
  });
  const unread = await run(tool, {}, full, ["pr checks", "", 1, "HTTP 502"]);
  expect(unread.output).toContain("Blocked by:\n  • could not read this PR's checks: HTTP 502");
  // The runs before did send a merge, so this holds only because the calls are counted anew with
  // each set of answers.
  expect(gh.calls().some(({ line }) => line.startsWith("pr merge"))).toBe(false);
});

test("reviewers are asked, and a draft is only made ready when told to", async () => {
  // The "@" is taken off and the second alice dropped. "a b" has a space and "--x" would look like
  // an option, so neither is passed on, while a team with its slash is.
  expect(parseReviewerLogins("@alice, bob, alice, a b, --x, org/team")).toEqual(["alice", "bob", "org/team"]);
  const { gh, run } = setUp();
  const tool = createRequestReviewTool();
  const draft = view({ isDraft: true });
  expect((await run(tool, { reviewer: "ann" }, draft)).output).toMatch(
    /^error: the pull request is a draft;/,
  );
  // Just the sign-in and the view: the refusal comes before anything is changed on GitHub.
  expect(gh.calls()).toHaveLength(2);
  // The first change succeeds and the second fails. The message has to tell both, or the caller
  // wouldn't learn that the draft is now open for review.
  const failed = await run(
    tool,
    { reviewer: "ann", ready: true },
    draft,
    ["pr ready", ""],
    ["pr edit", "", 1, "No"],
  );
  expect(failed.output).toBe(
    "error: GitHub refused the review request for PR #7: PR #7 is now ready for review, but no reviewer was added. No",
  );
  expect(
    (await run(tool, { reviewer: "ann,bo" }, view(), ["pr edit 7 --add-reviewer ann,bo", ""])).output,
  ).toBe(`Requested review for PR #7 from @ann, @bo — ${url}.`);
});

test("a branch that is called like a number isn't taken for one", async () => {
  const { run, root } = setUp();
  // `gh pr view 12` would look for pull request 12. checkedOutSelector therefore leaves this name
  // out, `gh` is asked for the address of the branch's own pull request, and the later commands
  // use that address.
  execFileSync("git", ["checkout", "-q", "-b", "12"], { cwd: root });
  const own: ProgramAnswer[] = [
    ["pr view --json url --jq .url", `${url}\n`],
    [`pr view ${url}`, view()[1]],
    [`pr edit ${url}`, ""],
  ];
  const result = await run(createRequestReviewTool(), { pr: "", reviewer: "ann" }, ...own);
  expect(result.output).toContain("Requested review for PR #7");
});

test("a reply reaches the pull request's own repository unchanged", async () => {
  const { gh, run } = setUp();
  const tool = createReplyReviewTool();
  // Quotes, a command substitution, a line break and backticks are what a shell would change if
  // the text went through a command line. The test compares the JSON that `gh` was sent instead.
  const body = 'Done: "$(x)"\n`y`';
  const reply: ProgramAnswer = [
    "api --hostname github.com repos/o/r/pulls/7/comments/5/replies --method POST",
    "{}",
  ];
  const args = { comment_id: "5", body, resolve: true, thread_id: "T" };
  const partly = await run(tool, args, view(), reply, ["api --hostname github.com graphql", "", 1, "No"]);
  // The reply can't be taken back once posted, so the result says that it went out, even though
  // resolving the thread failed and the exit code is 1.
  expect(partly).toMatchObject({ exitCode: 1, replied: true, resolved: false });
  // The first two calls are the sign-in and the view, which are of no interest here.
  const [, , posted, graph] = gh.calls().map(({ sent }) => sent);
  expect(JSON.parse(posted ?? "")).toEqual({ body });
  expect(JSON.parse(graph ?? "")).toMatchObject({ variables: { threadId: "T" } });
  expect((await run(tool, { comment_id: "#5", body })).output).toMatch(/^error: comment_id must be/);
  expect((await run(tool, args, view({ state: "MERGED" }))).output).toBe(
    "error: cannot reply to a review on a PR that is not open",
  );
});

// In the fourth row "github.com" is only the user name before the "@", and the host is
// example.org. A check of how the address begins would miss this. Without "://" no host is named,
// so a number needs no question.
test.each([
  [undefined, "safe"],
  ["7", "safe"],
  [url, "safe"],
  ["https://github.com@example.org/o/r/pull/7", "prompt"],
  ["https://example.org/o/r/pull/7", "prompt"],
])("only at GitHub itself is %s looked at unasked", (pr, tier) => {
  for (const tool of [createReviewPrTool(), createWatchPrTool()]) {
    // A tool may answer with the bare tier or with an object that also holds a reason.
    const verdict = tool.classify?.({ pr }, {});
    expect(typeof verdict === "object" ? verdict?.tier : verdict).toBe(tier);
  }
});

test("the review history is told, also without a model", async () => {
  const { run } = setUp();
  const inline = [
    { path: "a.js", line: 3, user: "bo", body: "Why?", id: 5 },
    { user: "ann", body: "So.", in_reply_to: 5, id: 6 },
  ];
  // No model is given in the context, so the output has to carry the conversation itself. The
  // review that only COMMENTED without text must be missing from it, and the comment without an
  // author appears as "@?".
  const result = await run(
    createReviewPrTool(),
    {},
    view({
      author: { login: "me" },
      comments: [{ author: null, body: "Hi" }],
      reviews: [approval, { state: "COMMENTED", body: "" }],
    }),
    [
      "api --hostname github.com repos/o/r/pulls/7/comments --paginate",
      inline.map((line) => JSON.stringify(line)).join("\n"),
    ],
  );
  expect(result.output).toContain(
    "Titled: Fix\n\nReviews:\n  @ann — APPROVED:\n\nConversation:\n  @?:\n      Hi\n\nInline threads:\n  [a.js:3] @bo (comment #5):\n      Why?\n    ↳ @ann (comment #6):\n",
  );
});

test("a watch is left for an open pull request where there are watches", async () => {
  const { run, root } = setUp();
  // Without a watch service the tool must say that nothing is watched, rather than seem to have
  // begun.
  expect((await run(createWatchPrTool(), {})).output).toBe(
    "error: the watch runner is not wired on this machine; nothing is being watched",
  );
  const asked: WatchRequest[] = [];
  const create = (request: WatchRequest) => {
    asked.push(request);
    return { jobId: "j1", label: request.label ?? "", deadlineAt: 1 };
  };
  const tool = createWatchPrTool({ watches: { create, stop: () => true } });
  expect((await run(tool, {}, view({ state: "MERGED" }))).output).toBe(
    "error: cannot watch a PR that is merged",
  );
  expect(await run(tool, {}, view())).toMatchObject({ watched: true, pr: 7, jobId: "j1" });
  // The command in the condition names the pull request by its full address, so it doesn't depend
  // on which branch is checked out when the watch runs. The merged pull request above must not
  // have left a request here.
  expect(asked).toEqual([
    {
      condition: expect.stringContaining(`gh pr checks ${url} --json`),
      label: "PR #7 ready to merge",
      cwd: root,
    },
  ]);
});
