/*
 * Checks the summary through its public functions, feeding it raw episodes as memory might hold
 * them, broken ones included. Each episode passes through the reading of turns, the filter by
 * period and the sums, so these tests cover `usedTurn.ts` and the built-in rates too. Time is a
 * fixed `now`, which makes the edges of the period and its buckets exact.
 */
import { expect, test } from "vitest";
import { clampUsageDays, summarizeUsage } from "./usageSummary.ts";

const day = 86_400_000;
const now = 100 * day;
/**
 * `rest` is spread last, so a test can override `ts` and `outcome`.
 */
const turn = (usage: object, rest: object = {}) => ({ ts: now, outcome: "completed", usage, ...rest });

test("nothing remembered is told as nothing known", () => {
  const summary = summarizeUsage([], { now, days: 2 });
  expect(summary).toMatchObject({
    turns: { total: 0, successRate: null },
    latency: { turnMeanMs: null, activeMedianMs: null, approvalMs: null, approvalWaits: 0 },
    tokens: null,
    cost: {
      estimatedUsd: null,
      basis: "unavailable",
      reason: "the service reported no token usage for these turns",
    },
  });
  // Buckets exist even for days without turns, so a chart has no gaps.
  expect(summary.buckets.map(({ startMs }) => startMs)).toEqual([now - 2 * day, now - day]);
});

// The period includes its first millisecond, so the turn at exactly seven days counts and the one
// a millisecond earlier doesn't.
test("turns count in their day, by how they ended and how long they worked", () => {
  const { turns, latency, buckets } = summarizeUsage(
    [
      turn({ turnMs: 300, approvalMs: 700, approvalWaits: 1 }),
      turn({ turnMs: 100, modelMs: 80, modelRounds: 2 }, { ts: now - 7 * day, outcome: "error" }),
      { ts: now - 7 * day - 1 },
      { ts: now - day, outcome: "rejected", origin: { surface: "hook" } },
      { ts: "now" },
      null,
    ],
    { now },
  );
  expect(turns).toEqual({
    ...{ total: 3, measured: 2, unmeasured: 1, completed: 1, stopped: 1, errored: 1 },
    ...{ unattended: 1, successRate: 1 / 3 },
  });
  expect(latency).toMatchObject({ turnMeanMs: 200, turnMedianMs: 100, turnP90Ms: 300, modelMeanMs: 40 });
  // Approval took longer than the first turn, so its active time is 0 and not -400; the median of
  // 0 and 100 is the lower one.
  expect(latency).toMatchObject({ activeMedianMs: 0, approvalMs: 700, approvalWaits: 1 });
  expect(buckets.map((bucket) => bucket.turns)).toEqual([1, 0, 0, 0, 0, 0, 2]);
});

/**
 * With a million of each, the cost is simply the two prices added: 0.2 + 0.7 = 0.9.
 */
const tokens = { prompt: 1_000_000, completion: 1_000_000 };
test.each([
  ["a priced model", [turn({ model: "morvane-1", tokens })], 0.9, null],
  [
    "another one as well",
    [turn({ model: "morvane-1", tokens }), turn({ model: "m2", tokens })],
    0.9,
    "partial: no rate for m2",
  ],
  ["none with a price", [turn({ model: "m2", tokens })], null, "no published rate for m2"],
  ["no model", [turn({ tokens: { total: 500 } })], null, "no published rate for this model"],
])("the cost with %s", (_, episodes, estimatedUsd, reason) => {
  expect(summarizeUsage(episodes, { now }).cost).toMatchObject({ estimatedUsd, reason });
});

// `a` and `b` tie on time and runs, so the name decides, after trimming; the entry without a name
// is dropped.
test("the tools that took longest come first", () => {
  const tools = [
    { tool: "b", runs: 1, ms: 5 },
    { tool: " a ", runs: 1, ms: 5 },
    { tool: "c", runs: 2, ms: 9 },
    { tool: "" },
  ];
  expect(summarizeUsage([turn({ tools })], { now }).tools).toEqual([
    { tool: "c", runs: 2, totalMs: 9, meanMs: 4.5 },
    { tool: "a", runs: 1, totalMs: 5, meanMs: 5 },
    { tool: "b", runs: 1, totalMs: 5, meanMs: 5 },
  ]);
});

test.each([
  [365, 90],
  [0, 1],
  [2.9, 2],
  ["9", 7],
  [undefined, 7],
])("%j days are %d", (asked, expected) => {
  expect(clampUsageDays(asked)).toBe(expected);
});
