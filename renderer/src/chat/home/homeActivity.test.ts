/*
 * Checks the figures and words of the home screen against a fixed time, so that the limits of the
 * week don't move with the day of the run. Small builders make rows with just the fields that
 * these cases need and cast them to the full types; code that starts to read a further field would
 * find it undefined here. Tables then take the ranking, the trigger offer and the two formatters
 * through their edges.
 */
import { expect, test } from "vitest";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import type { ToolUsage } from "../../../../common/tools/toolRow.ts";
import { formatLatency, formatUsd, homeStats, summarizeHomeActivity } from "./homeActivity.ts";
import { triggerOffer } from "./homeSuggestions.ts";

const day = 86_400_000;
const now = Date.parse("2031-05-01T12:00:00Z");
/**
 * Half of the runs succeed, so the overall rate is 50% however many tools are mixed.
 */
const used = (tool: string, invocations: number, creditedRuns = 0) =>
  ({ tool, invocations, creditedRuns, successes: invocations / 2, successRate: 0.5 }) as ToolUsage;
const begun = (daysAgo: number) =>
  ({ id: `s${daysAgo}`, started: new Date(now - daysAgo * day).toISOString() }) as SessionListRow;
/**
 * The unknown spend is why the first test expects four tiles and not five.
 */
const recent = { replyMedianMs: 950, spendUsd: null, days: 30 };

test("tasks and tools are counted, those of the last week apart", () => {
  const unreadable = { ...begun(1), kind: "unreadable" } as SessionListRow;
  // The row from tomorrow counts in the total but not in the week, seven days sharp is still
  // inside, eight is outside, and the unreadable row is no task: two of four.
  const sessions = [begun(-1), begun(1), begun(7), begun(8), unreadable];
  const activity = summarizeHomeActivity([used("a", 4)], sessions, now);
  expect(homeStats(activity, recent).map(({ label, value, detail }) => [label, value, detail])).toEqual([
    ["Tasks this week", "2", "4 tasks in your history"],
    ["Tool runs", "4", "across 1 tool"],
    ["Finished cleanly", "50%", "of tool runs in kept tasks"],
    ["Typical reply", "950 ms", "median, last 30 days"],
  ]);
  expect(summarizeHomeActivity([], [], now).hasActivity).toBe(false);
});

// In the first case `b` and `c` tie at 4 and go by name, `d` has 2 of 4, and `a` falls off as the
// fourth. In the second, 9 runs without credit lose their place to a tool with credited ones.
test.each([
  ["runs", [used("a", 1), used("c", 4), used("b", 4), used("d", 2)], ["b 1", "c 1", "d 0.5"]],
  ["useful runs once there are any", [used("a", 9), used("b", 1, 3)], ["b 1"]],
])("tools are ranked by %s", (_, usage, expected) => {
  const { topTools } = summarizeHomeActivity(usage, [], now);
  expect(topTools.map(({ tool, share }) => `${tool} ${share}`)).toEqual(expected);
});

// Three tasks are just enough, and a single trigger of any shape withholds the offer.
test.each([
  [3, [], "Save “last” as a trigger"],
  [2, [], undefined],
  [3, [{}], undefined],
])("after %d tasks, with the triggers %j", (count, triggers, label) => {
  const tasks = Array.from({ length: count }, (_, n) => ({ ...begun(n), title: n === 0 ? "last" : "" }));
  expect(triggerOffer(tasks, triggers)?.label).toBe(label);
});

// The edges are where rounding moves a value into the next unit: 999.6 becomes a second, and
// 119,600 becomes two full minutes instead of 1 m 60 s.
test.each([
  [999.6, "1.0 s"],
  [2345, "2.3 s"],
  [9960, "10.0 s"],
  [12_345, "12 s"],
  [61_000, "1 m 1 s"],
  [119_600, "2 m"],
])("%d ms are %s", (ms, expected) => {
  expect(formatLatency(ms)).toBe(expected);
});

// Zero is exact and keeps its plain form; only a positive amount below a cent gets the sign.
test.each([
  [0, "$0.00"],
  [0.004, "<$0.01"],
  [1.239, "$1.24"],
])("%d dollars are %s", (dollars, expected) => {
  expect(formatUsd(dollars)).toBe(expected);
});
