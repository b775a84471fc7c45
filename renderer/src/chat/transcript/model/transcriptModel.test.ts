/*
 * Checks the transcript's model on small lists of events, without drawing a page. Three helpers
 * build the events, and one sample turn is shared by the tests of grouping and pairing. Many
 * expectations are positions in such a list, so a row that is added to or moved within the sample
 * shifts them. The rest feed single values to the functions that word outcomes, clean output, show
 * commands, measure latency and follow the scroll.
 */
import { describe, expect, it, test } from "vitest";
import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";
import { updateFollowScroll } from "../followScroll.ts";
import { callDisplay } from "./callDisplay.ts";
import { terminalText } from "./terminalText.ts";
import { pairToolResults, prettyJson, toolOutcome, toolOutputByCall, toolResultView } from "./toolResults.ts";
import { groupTranscript, responsesByAnswer, toolRunSummaryText } from "./transcriptModel.ts";
import { answerLatency, formatMs, sliceWidths } from "./turnLatency.ts";
import { waitingText } from "./turnStatus.ts";

/**
 * The given fields are spread last here and in the two helpers below, so a test can override a
 * default such as the tool or the exit code.
 */
const row = (type: string, fields: object = {}): StoredEvent => ({ type, ...fields });
const call = (callId: string, fields = {}) => row("tool_call", { callId, tool: "grep", ...fields });
/**
 * Succeeds unless told otherwise: exit code 0 is the default.
 */
const result = (callId: string, fields = {}) =>
  row("tool_result", { callId, tool: "grep", exitCode: 0, ...fields });

/** A prompt, two calls with other rows among them, and the answer. */
const turn = [
  row("session_started"),
  row("user_prompt"),
  row("working_directory"),
  call("a", { round: 0, modelMs: 800 }),
  row("tool_output", { callId: "a", output: "x" }),
  result("a", { durationMs: 120 }),
  row("trace_tool_decision"),
  call("b", { tool: "glob", round: 1, modelMs: 600 }),
  result("b", { tool: "glob", exitCode: 1, durationMs: 40 }),
  row("assistant_done", { ts: "2026-01-01T00:00:00Z" }),
  row("next_actions"),
];

describe("groupTranscript", () => {
  it("makes one item of a run of tool calls", () => {
    const items = groupTranscript(turn);
    // The output and trace rows at 4 and 6 lie between the calls and don't split the run.
    expect(items.map(({ indexes }) => indexes)).toEqual([[0], [1], [2], [3, 4, 5, 6, 7, 8], [9], [10]]);
    const run = items[3]?.kind === "tools" ? items[3].run : null;
    // 160 is 120 + 40 from the results, 1400 is 800 + 600 from the calls, and the one failure is
    // the exit code 1 of "b".
    expect(run).toEqual({
      calls: 2,
      failures: 1,
      outsideRoot: 0,
      durationMs: 160,
      modelMs: 1400,
      clean: false,
      ended: true,
    });
    expect(run && toolRunSummaryText(run)).toBe("Called 2 tools (160 ms) · 1 didn't succeed");
  });

  it("shows a plan after the call that states it, before the next one", () => {
    // A result without a call, which still counts as one: the first run holds "z" and "a", hence
    // two calls with one failure. The result at 3 is drawn ahead of the plan at 2, because it
    // belongs to the call at 1.
    const refused = result("z", { denied: true, exitCode: null });
    const items = groupTranscript([refused, call("a"), row("plan"), result("a"), call("b"), result("b")]);
    expect(items.map(({ kind, indexes }) => [kind, ...indexes])).toEqual([
      ["tools", 0, 1, 3],
      ["event", 2],
      ["tools", 4, 5],
    ]);
    const [run] = items.map((item) => item.kind === "tools" && toolRunSummaryText(item.run));
    expect(run).toBe("Called 2 tools · 1 didn't succeed");
  });

  it("leaves a run open while its turn lives and nothing ends it", () => {
    const ended = (events: StoredEvent[], live: boolean) =>
      groupTranscript(events, live).map((item) => item.kind === "tools" && item.run.ended);
    // The helper gives false for items that aren't runs as well. In the third case the second
    // false is the plan's, and the first says that a plan doesn't end the run before it; in the
    // fourth, the answer does.
    expect(ended([call("a"), result("a")], true)).toEqual([false]);
    expect(ended([call("a"), result("a")], false)).toEqual([true]);
    expect(ended([call("a"), result("a"), row("plan")], true)).toEqual([false, false]);
    expect(ended([call("a"), result("a"), row("assistant_done")], true)).toEqual([true, false]);
  });
});

test("results find their calls, once each", () => {
  // Adds a second result for "a", at 11, and one for a call that was never made, at 12. The first
  // result has already taken "a" off the pending calls, so neither is hoisted.
  const events = [...turn, result("a"), result("z")];
  const { resultForCall, hoistedResults } = pairToolResults(events);
  expect([...resultForCall.keys()]).toEqual([3, 7]);
  expect([...hoistedResults]).toEqual([5, 8]);
  expect(toolOutputByCall(events)).toEqual(new Map([["a", "x"]]));
  expect(responsesByAnswer(events).get(9)).toEqual({
    responseId: "2026-01-01T00:00:00Z",
    tools: ["grep", "glob"],
  });
});

// The cases for reported and aborted keep the default exit code 0, and so show that these flags
// are asked before the exit code. Otherwise both would read as a success, with no text.
test.each([
  [{ denied: true, exitCode: null }, "denied — nothing was run"],
  [{ reported: true, reportAspect: "tool" }, "reported: the wrong tool — asking for a corrected call"],
  [{ aborted: true, durationMs: 5 }, "stopped (cancelled) after 5 ms"],
  [{ exitCode: null, unavailable: true }, "didn't run"],
  [{ exitCode: 2, durationMs: 7 }, "failed in 7 ms"],
  [{ exitCode: 0 }, ""],
])("a result with %j reads %j", (fields, text) => {
  expect(toolOutcome(result("a", fields)).text).toBe(text);
});

// In the third case the last state of the second line is nothing but a colour code, so "40%"
// before it is kept. In the fourth, "gone" is followed by a code that empties the line, and there
// the empty state counts.
test.each([
  ["colours", "\x1b[1;31mred\x1b[0m text\x1b(B", "red text"],
  ["a title and a link", "\x1b]0;title\x07a \x1b]8;;https://x.y\x1b\\link\x1b]8;;\x1b\\", "a link"],
  ["a line that is written anew", "a\r\n10%\r40%\r\x1b[0m\nb\r\n", "a\n40%\nb\n"],
  [
    "a line that is emptied first",
    "long line\r\x1b[Kshort\nx\x1b[2K\x1b[1Gy\ngone\r\x1b[K\nkept\x1b[K",
    "short\ny\n\nkept",
  ],
  ["a code that isn't whole yet", "done\x1b[3", "done"],
])("output is shown as a terminal leaves it: %s", (_, printed, expected) => {
  expect(terminalText(printed)).toBe(expected);
});

// The badge already says that the call was denied, so the bare sentence is dropped; a refusal that
// gives its reason keeps it.
test("a refusal says nothing twice", () => {
  expect(toolResultView(result("a", { denied: true, output: "Denied by user." })).body).toBe("");
  expect(toolResultView(result("a", { denied: true, output: "Denied: plan mode" })).body).not.toBe("");
});

// JSON.parse would round the number of 20 digits, so that text stays untouched, as does what isn't
// valid JSON or doesn't start with a bracket.
test.each([
  ['{"a":[1]}', '{\n  "a": [\n    1\n  ]\n}'],
  ['{"id":12345678901234567890}', '{"id":12345678901234567890}'],
  ["[not JSON", "[not JSON"],
  ["7", "7"],
])("the output %j is shown as %j", (output, shown) => {
  expect(prettyJson(output)).toBe(shown);
});

// Line feed, tab and é can stay as they are. The soft hyphen is padded to four digits, 00ad, while
// e0041 has five and needs the braces.
test("a command is shown with all that it hides", () => {
  const command = "ls\u202e\u200b\nrm\tx\u00a0y\u00ad\u{e0041} é";
  expect(callDisplay({ shell: true, command, cwdLabel: "~/a" })).toMatchObject({
    kind: "shell",
    text: "ls\\u202e\\u200b\nrm\tx\\u00a0y\\u00ad\\u{e0041} é",
    directory: "~/a",
  });
  const preview = { shown: [{ name: "path", value: "a\u0007" }], omitted: 2 };
  expect(callDisplay({ summary: "write a", shell: false, arguments: preview }).arguments).toEqual([
    "path: a\\u0007",
    "(2 further arguments not shown)",
  ]);
});

describe("latency", () => {
  // Both calls carry the figures of the same round 0, so 10 and 100 count once. Their results
  // share a batch, whose 7 ms stand in place of 5 + 6. The 1 ms that the answer carries for round
  // 0 adds no slice, and the approval stays outside the slices.
  it("counts each round and each batch once", () => {
    const events = [
      row("user_prompt"),
      call("a", { round: 0, networkMs: 10, modelProcessingMs: 100, approvalMs: 50 }),
      call("b", { round: 0, networkMs: 10, modelProcessingMs: 100 }),
      result("a", { batch: "0:0", durationMs: 5 }),
      result("b", { batch: "0:0", durationMs: 6, batchMs: 7 }),
      row("assistant_done", { round: 1, modelMs: 30, carriedRounds: [{ round: 0, modelMs: 1 }] }),
    ];
    expect(answerLatency(events, 5)).toEqual({
      slices: [
        { kind: "network", ms: 10 },
        { kind: "model", ms: 100 },
        { kind: "tool", ms: 7 },
        { kind: "round", ms: 30 },
      ],
      approvalMs: 50,
    });
  });

  // 99,960 ms would round to 100.0 with one decimal, so it is already written without.
  it.each([
    [999, "999 ms"],
    [1000, "1.0 s"],
    [99_949, "99.9 s"],
    [99_960, "100 s"],
    [154_000, "154 s"],
  ])("writes %d as %s", (ms, text) => {
    expect(formatMs(ms)).toBe(text);
  });

  it("keeps short slices visible", () => {
    // To scale, 1 ms of 1000 would be 0.1 percent wide. It gets more than 1.4, and the other slice
    // gives way so that the sum stays 100.
    const widths = sliceWidths([
      { kind: "tool", ms: 1 },
      { kind: "model", ms: 999 },
    ]);
    expect(widths[0]).toBeGreaterThan(1.4);
    expect((widths[0] ?? 0) + (widths[1] ?? 0)).toBeCloseTo(100);
  });
});

// Less than a minute isn't mentioned, and 90 minutes read as 1 hour: the time is rounded down.
test.each([
  [59_000, "Waiting for you — nothing runs until you choose"],
  [60_000, "Waiting for you for 1 minute — nothing runs until you choose"],
  [5_400_000, "Waiting for you for 1 hour — nothing runs until you choose"],
])("after %d ms: %s", (ms, text) => {
  expect(waitingText(ms)).toBe(text);
});

test("the view follows the end until the user scrolls up, and again once they are back", () => {
  // The distance to the end is 1500 minus scrollTop. At 1400 the view went up and is 100 px away,
  // so it stops following. At 1450 it moves down but is still 50 away, and moving down alone
  // doesn't resume. At 1470 the 30 left are within the 32 that count as the end.
  const at = (scrollTop: number) => ({ scrollTop, scrollHeight: 2000, clientHeight: 500 });
  let state = updateFollowScroll({ following: true, top: 1500 }, at(1400));
  expect(state.following).toBe(false);
  state = updateFollowScroll(state, at(1450));
  expect(state.following).toBe(false);
  expect(updateFollowScroll(state, at(1470)).following).toBe(true);
});
