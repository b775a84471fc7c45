import { afterEach, beforeEach, expect, test } from "vitest";
import { type ProgramAnswer, programStandIn } from "../../../testing/programStandIn.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import { startTurnRuns, type TurnRuns, testTool } from "../../../testing/turnRuns.ts";
import { createStandupBriefTool } from "./standupBrief.ts";
import { standupWindow } from "./standupWindow.ts";

let turns: TurnRuns;
beforeEach(async () => {
  turns = await startTurnRuns();
});
afterEach(() => turns.service.close());

// The second value is the day in January 2026. From Monday the 5th the workday before is Friday
// the 2nd, and Friday to Monday makes 4 days. From Sunday the 4th the window steps back over
// Saturday to the same Friday, which makes 3.
test.each([
  ["Monday", 5, "since Friday 2026-01-02 through today", 4],
  ["Tuesday", 6, "since Monday 2026-01-05 through today", 2],
  ["Sunday", 4, "since Friday 2026-01-02 through today", 3],
])("on a %s the window begins on the workday before", (_, day, label, days) => {
  const window = standupWindow(new Date(2026, 0, day, 9));
  expect(window.label).toBe(label);
  expect(window.days).toHaveLength(days);
  // A date with a time but no zone is read as local, so this is local midnight; the date alone
  // would be read as UTC.
  expect(window.since).toBe(new Date(`${window.sinceDate}T00:00`).toISOString());
});

const now = new Date(2026, 0, 5, 9);
/**
 * Noon keeps a stamp well inside its local day, away from the window's edge at midnight.
 */
const at = (day: number) => new Date(2026, 0, day, 12).toISOString();
const pull = (number: number, author: string, stamps: object) => ({
  number,
  title: `Change ${number}`,
  url: `https://github.com/o/r/pull/${number}`,
  repository: { name: "r", nameWithOwner: "o/r" },
  author: { login: author },
  ...stamps,
});
/**
 * The login comes with a line end, as the command prints it, and change 4 by "Me" still has to
 * count as the user's own.
 */
const signedIn: ProgramAnswer[] = [
  ["auth status", ""],
  ["api user", "me\n"],
];

test("a turn's brief tells what GitHub and the other tools know, and what could not be read", async () => {
  const gh = programStandIn("gh");
  // The query starts on 1 January, a day before the window, so change 2 of that day is answered
  // but must not reach the brief. The search for opened ones fails with exit code 1. The reviews
  // come newest first and have to be told oldest first.
  gh.answer(
    ...signedIn,
    [
      "search prs --author=@me --merged --merged-at=>=2026-01-01 --limit 60 --json number,title,url,repository,author,closedAt",
      JSON.stringify([pull(1, "me", { closedAt: at(3) }), pull(2, "me", { closedAt: at(1) })]),
    ],
    ["search prs --author=@me --created=", "", 1, "HTTP 502"],
    [
      "search prs --reviewed-by=@me",
      JSON.stringify([pull(3, "bo", { updatedAt: at(4) }), pull(4, "Me", { updatedAt: at(2) })]),
    ],
    ["search issues --author=@me --closed=", "[]"],
  );
  // Both tools offer the same kind of activity and differ only in how they phrase the window: one
  // hands it on, the other throws.
  const provides = (argsFor: (window: object) => object) => ({
    "chat.activity": { describes: "what you wrote", argsFor: (window: object) => ({ ...argsFor(window) }) },
  });
  const tools = [
    createStandupBriefTool({ now: () => now }),
    testTool("chat_search", { provides: provides((window) => window) }),
    testTool("odd_search", {
      provides: provides(() => {
        throw new Error("no dates");
      }),
    }),
  ];
  // The model answers three times, in this order: it calls the tool, writes the bullets while the
  // tool runs, and ends the turn.
  turns.service.answer(callsTools(["standup_brief", {}]), says("- Merged change 1."), says("Done."));
  await turns.run({ tools, exec: gh.exec, cwdHint: "/", hasBin: () => true });
  expect(turns.results().join()).toContain(
    [
      "- Merged change 1.",
      "",
      "Window: since Friday 2026-01-02 through today (2026-01-02 → now)",
      "",
      "Merged by you:",
      "- o/r#1 Change 1 — by @me (https://github.com/o/r/pull/1)",
      "",
      "Reviewed by you, and active in this window — SOMEBODY ELSE'S WORK unless the author below is you:",
      "- o/r#4 Change 4 — by @Me (https://github.com/o/r/pull/4)",
      "- o/r#3 Change 3 — by @bo (NOT you) (https://github.com/o/r/pull/3)",
      "",
      "From chat_search — what you wrote:",
    ].join("\n"),
  );
  // GitHub stays among the covered sources though one of its four searches failed, and the failed
  // one is named on its own.
  expect(turns.results().join()).toContain(
    [
      "chat_search ran",
      "",
      "Not reached (reported as missing, not as empty): gh opened",
      "",
      "Not reached (reported as missing, not as empty): odd_search (failed)",
      "",
      "Sources covered: GitHub, chat_search. Report only these; do not claim a source that is not listed.",
    ].join("\n"),
  );
  // There is just one such event: odd_search failed while phrasing the window, before any call was
  // made.
  expect(turns.events("peer_call")).toMatchObject([{ tool: "chat_search", via: "standup_brief" }]);
  // Index 1 is the second request, the one for the bullets, which has to carry the note on what is
  // missing.
  expect(JSON.stringify(turns.service.chats()[1]?.messages)).toContain(
    "Could not read: opened, odd_search — do not present this as your complete activity.",
  );
});

test("a time of which nothing could be read is unknown, not quiet", async () => {
  const gh = programStandIn("gh");
  // Only the search for issues is given an answer here, and that isn't JSON. The other three have
  // none, so all four count as failed.
  gh.answer(...signedIn, ["search issues", "Update your client."]);
  const tool = createStandupBriefTool({ now: () => now });
  // Nothing was found, so the model must not be asked, and this text must not show in the output.
  const complete = async () => "Quiet.";
  expect((await tool.run({}, { exec: gh.exec, defaultCwd: "/", complete })).output).toBe(
    [
      "Window: since Friday 2026-01-02 through today (2026-01-02 → now)",
      "",
      "GitHub could not be read at all, so this window is UNKNOWN — not quiet.",
      "",
      "Not reached (reported as missing, not as empty): gh merged, gh opened, gh reviewed, gh closed",
      "",
      "Sources covered: none. Report only these; do not claim a source that is not listed.",
    ].join("\n"),
  );
});
