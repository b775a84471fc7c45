import { expect, test } from "vitest";
import { isActivitySummaryAsk, promptKeywords, timePhrases } from "./activityPhrases.ts";
import { type ActivitySpan, sanitizeSpan } from "./activityRecords.ts";
import { activitySliceHeader, rankSpans, renderActivitySlice } from "./activityRetrieval.ts";

const now = new Date(2030, 5, 12, 15).getTime();

function span(title: string, day: number, from: number, to: number): ActivitySpan {
  const at = (hour: number) => new Date(2030, 5, day, hour).getTime();
  return { startTs: at(from), endTs: at(to), app: "Code", title };
}
const spans = [
  span("login page", 12, 8, 10),
  span("shop", 12, 13, 14),
  span("budget", 11, 9, 10),
  span("budgets", 1, 9, 10),
];

test.each([
  ["what was I doing this morning", ["login page"]],
  ["what did I do yesterday?", ["budget"]],
  ["recap", ["shop", "login page", "budget", "budgets"]],
  ["fix the login page", ["login page"]],
  ["find the budget", ["budget", "budgets"]],
  ["open the budget from today", []],
  ["what was it", []],
  ["recent work on the shops", ["shop"]],
])("%s: %j", (prompt, titles) => {
  expect(rankSpans(spans, prompt, { now }).map((ranked) => ranked.span.title)).toEqual(titles);
});

test("a prompt is read as time, words and kind", () => {
  expect(timePhrases("What did I do earlier  TODAY before the meeting?")).toEqual([
    "today",
    "before-meeting",
    "earlier-today",
  ]);
  expect(promptKeywords("the categories of my classes")).toEqual(["category", "classe"]);
  expect([
    isActivitySummaryAsk("continue what I was working on"),
    isActivitySummaryAsk("recap the report"),
  ]).toEqual([true, false]);
});

test("what is told is cut exactly where the room ends, and hides nothing", () => {
  const long = Array.from({ length: 5 }, () => ({ span: { ...span("x".repeat(400), 12, 8, 9) } }));
  const text = renderActivitySlice(long);
  expect([text.length, text.startsWith(`${activitySliceHeader}\n- `)]).toEqual([1000, true]);
  const odd = sanitizeSpan({ startTs: 0, app: "A\u202eB", titleUnavailable: "denied" });
  const line = renderActivitySlice(odd ? [{ span: odd }] : []).split("\n")[1];
  expect(line).toMatch(/ — A\\u202eB — \(window title not available to Mivo\)$/);
});
