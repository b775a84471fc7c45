import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { ActivityHistoryStore } from "./activityHistoryStore.ts";
import { type ActivitySpan, sanitizeObservation } from "./activityRecords.ts";
import { mergeSpans, spansFromObservations } from "./activitySpans.ts";

const minute = 60_000;
const at = (minutes: number, title = "a", more = {}) => ({
  ts: minutes * minute,
  app: "Mail",
  title,
  ...more,
});

test.each([
  ["a secret", { title: "password=hunter2 — Notes" }, { title: "password=[redacted:secret] — Notes" }],
  ["a long title", { title: "x".repeat(2000) }, { title: "x".repeat(1024) }],
  ["an unknown reason", { titleUnavailable: "asleep" }, { titleUnavailable: "unavailable" }],
  ["a title with a reason", { title: " a\n b ", titleUnavailable: "denied" }, { title: "a b" }],
])("%s in an observation", (_, fields, kept) => {
  expect(sanitizeObservation({ app: "Mail", ...fields }, { now: 5 })).toEqual({
    ts: 5,
    app: "Mail",
    ...kept,
  });
});

test("an observation without an application or with no time tells nothing", () => {
  expect(
    [{ app: " " }, { app: "Mail", ts: null }, { app: "Mail", ts: -1 }, "Mail"].map((record) =>
      sanitizeObservation(record, { now: 1 }),
    ),
  ).toEqual([null, null, null, null]);
});

test.each([
  ["close together", [at(0), at(14)], [[0, 14, 2]]],
  [
    "too far apart",
    [at(0), at(15)],
    [
      [0, 0, 1],
      [15, 15, 1],
    ],
  ],
  [
    "another window came",
    [at(0), at(3, "b")],
    [
      [0, 3, 1],
      [3, 3, 1],
    ],
  ],
  [
    "nobody looked in between",
    [at(0), at(1, "A ", { breakBefore: true })],
    [
      [0, 0, 1],
      [1, 1, 1],
    ],
  ],
])("observations %s", (_, observations, expected) => {
  const spans = spansFromObservations(observations);
  expect(
    spans.map(({ startTs, endTs, sampleCount }) => [startTs / minute, endTs / minute, sampleCount]),
  ).toEqual(expected);
});

test("spans of one window merge: overlapping ones hold the same observations, others more", () => {
  const span = (start: number, end: number, sampleCount: number): ActivitySpan => ({
    startTs: start * minute,
    endTs: end * minute,
    app: "Mail",
    title: "a",
    sampleCount,
  });
  expect(mergeSpans([span(0, 10, 2), span(5, 20, 3), span(25, 30, 4), span(25, 30, 4)])).toEqual([
    span(0, 30, 7),
  ]);
  expect(mergeSpans([span(0, 1, 1), span(60, 61, 1)], { maxSpans: 1 })).toEqual([span(60, 61, 1)]);
});

test("what is old or has no room becomes a span; clearing leaves nothing", () => {
  const store = new ActivityHistoryStore(temporaryFolder(), { maxRows: 3, retentionMs: 60 * minute });
  for (const time of [0, 5, 10, 15]) store.append(at(time), { now: time * minute });
  expect(store.list().map(({ ts }) => ts / minute)).toEqual([5, 10, 15]);
  expect(store.listSpans()).toEqual([
    { startTs: 0, endTs: 5 * minute, app: "Mail", title: "a", sampleCount: 1 },
  ]);
  store.append(at(100, "b"), { now: 100 * minute });
  expect(store.list()).toHaveLength(1);
  expect(store.status()).toEqual({ rowCount: 1, spanCount: 1, newestTs: 100 * minute });
  expect([store.list({ limit: 0 }), store.list({ from: 10, to: 5 })]).toEqual([[], []]);
  expect(statSync(store.path).mode & 0o777).toBe(0o600);
  expect(store.clear()).toBe(true);
  expect([readFileSync(store.path, "utf8"), readFileSync(store.spanPath, "utf8")]).toEqual(["", ""]);
});

test("torn lines cost only themselves; a file that can't be read stays", () => {
  const store = new ActivityHistoryStore(temporaryFolder());
  writeFileSync(store.path, `{"ts":1,"app":"Mail"}\n{"ts":2,"ap`);
  store.append(at(0), { now: 3 });
  expect(store.list().map(({ ts }) => ts)).toEqual([0, 1]);
  const other = new ActivityHistoryStore(temporaryFolder(), { retentionMs: 1 });
  mkdirSync(other.spanPath);
  other.append(at(0), { now: 0 });
  expect([other.prune({ now: minute }), other.list()]).toEqual([0, [at(0)]]);
});
