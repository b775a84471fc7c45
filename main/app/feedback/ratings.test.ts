/*
 * Runs the two rating methods against an in-memory store and lists that collect what is recorded
 * and forwarded. The tests cover refusal of incomplete input, the single report for each call, and
 * the spread of one answer's rating over its tools.
 */
import { expect, test } from "vitest";
import type { Rating } from "../../../common/feedback.ts";
import type { SessionEvent, StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { createRatings } from "./ratings.ts";

/**
 * The store reads from the same array it appends to, so a later rating sees the earlier ones;
 * counting a call once depends on that.
 */
function ratings() {
  const rows: StoredEvent[] = [];
  const recorded: unknown[][] = [];
  const forwarded: unknown[] = [];
  const actions = createRatings({
    store: {
      read: async () => rows,
      append(_: string, row: SessionEvent) {
        rows.push(row);
        return row;
      },
    },
    record: (...event) => recorded.push(event),
    askFields: () => ({ bucket: "b" }),
    forwardRatingAsFeedback: (rating) => forwarded.push(rating),
  });
  return { ...actions, rows, recorded, forwarded };
}

test("what isn't whole is refused and leaves no trace", async () => {
  const { rateTool, rateResponse, rows, recorded } = ratings();
  const given = { sessionId: "s", callId: "c", tool: "grep", responseId: "r", rating: "up" };
  // The second change blanks both ids at once, because each method checks only its own.
  for (const change of [{ rating: "good" }, { callId: " ", responseId: "" }, { sessionId: null }]) {
    expect(await rateTool({ ...given, ...change })).toEqual({ ok: false });
    expect(await rateResponse({ ...given, ...change })).toEqual({ ok: false });
  }
  expect([rows, recorded]).toEqual([[], []]);
});

test("a call counts as reported once, however often its thumb goes down", async () => {
  const { rateTool, rows, recorded } = ratings();
  const rate = (rating: Rating, note = "") =>
    rateTool({ sessionId: "s", callId: " c ", tool: "grep", rating, note });
  await rate("down");
  await rate("up");
  await rate("down", "x".repeat(1500));
  // All three ratings are stored, with the call id trimmed and the long note cut from 1500 to 1000
  // characters.
  expect(rows.map(({ callId, rating, note }) => [callId, rating, String(note).length])).toEqual([
    ["c", "down", 0],
    ["c", "up", 0],
    ["c", "down", 1000],
  ]);
  // Each rating also records a "tool_feedback" event, so those are filtered out first; two thumbs
  // down leave one report.
  const reports = recorded.filter(([name]) => name === "command_decided");
  expect(reports).toEqual([["command_decided", { tool: "grep", verdict: "report", bucket: "b" }]]);
});

test("the rating of an answer counts for each tool that ran for it", async () => {
  const { rateResponse, recorded, forwarded } = ratings();
  // Trimming turns " glob" into "glob", the second "grep" is a duplicate and 7 is no name, so
  // three tools remain.
  const tools = ["grep", " glob", "grep", 7, "read_file"];
  await rateResponse({ sessionId: "s", responseId: "r", tools, rating: "up", note: " fine " });
  expect(recorded).toEqual(
    ["grep", "glob", "read_file"].map((tool) => [
      "response_feedback",
      { tool, rating: "up", hasNote: true, tools: 3, bucket: "b" },
    ]),
  );
  const subject = "on a response that ran grep, glob, read_file";
  expect(forwarded).toEqual([{ rating: "up", note: "fine", sessionId: "s", subject }]);
});
