/*
 * Hand-made rows go through the digest, the trajectory, the incident report and the stopped-turn
 * ledger, and the results are compared with values that can be worked out by hand. The tests share
 * only the small row builder and keep no state, so they can run in any order. The cases with
 * omitted fields and repeated or early rows matter most, since they pin down the fallbacks that
 * the builders apply.
 */
import { expect, test } from "vitest";
import { stoppedTurnLedger, stoppedTurnSummary } from "../stoppedTurnLedger.ts";
import { buildIncidentReport } from "./incidentReport.ts";
import { traceDigest } from "./traceDigest.ts";
import { buildTrajectory } from "./trajectory.ts";

/**
 * `fields` is spread last, so a test can replace the round. There is no `stream` or `fromIndex`
 * unless a test gives one.
 */
const request = (fields: object) => ({ type: "trace_model_request", traceVersion: 1, round: 0, ...fields });

test("a model request's prompt is put together from the rows before it", () => {
  // `fromIndex` says how many messages of the previous prompt are kept. With "ab" held, 2 gives
  // "abc", and 1 then gives "ad". An index of 5 reaches past the two messages held, so only "e"
  // remains and the prompt is incomplete. The request after it stays incomplete too: "f", not
  // "ef".
  const { modelRequests } = traceDigest([
    request({ messages: ["a", "b"], tools: ["t"] }),
    request({ fromIndex: 2, messages: ["c"] }),
    request({ fromIndex: 1, messages: ["d"] }),
    request({ fromIndex: 5, messages: ["e"] }),
    request({ fromIndex: 1, messages: ["f"] }),
    request({ stream: "completer", messages: ["g"] }),
  ]);
  // The tools of the first request carry over to later ones of its stream that name none. The
  // other stream starts afresh: complete, and with no tools.
  expect(
    modelRequests.map(({ messages, complete, tools }) => [messages.join(""), complete, tools.length]),
  ).toEqual([
    ["ab", true, 1],
    ["abc", true, 1],
    ["ad", true, 1],
    ["e", false, 1],
    ["f", false, 1],
    ["g", true, 0],
  ]);
});

test("a model request is shown with its whole prompt, without secrets", () => {
  // The second request stores only its new message and no tools, so the expected prompt and tool
  // names must come from the first.
  const { entries } = buildTrajectory([
    request({
      messages: [{ role: "user", content: "password=hunter2", token: "t" }],
      tools: [{ name: "x" }],
    }),
    request({ round: 1, fromIndex: 1, messages: [{ role: "assistant", content: "ok" }] }),
  ]);
  // Inside a text only the secret's value is replaced, while a field called `token` loses its
  // whole value.
  const first = { role: "user", content: "password=[redacted:secret]", token: "[redacted]" };
  expect(entries.map(({ details }) => details)).toMatchObject([
    { messages: [first], tools: ["x"] },
    { messages: [first, { role: "assistant", content: "ok" }], tools: ["x"], toolCount: 1 },
  ]);
});

test("each request of the user is a run, with who decided about its calls", () => {
  // No row has a `runId`, so runs are told apart by prompts alone. Eleven rows make nine entries,
  // as `session_started` and `tool_output` have no description.
  const rows = [
    { type: "session_started", remote: { device: "phone" } },
    { type: "user_prompt", ts: "1", text: "first" },
    { type: "trace_approval_requested", callId: "c", tool: "run_command", modality: "desktop" },
    { type: "trace_tool_decision", callId: "c", tool: "run_command", verdict: "run", source: "human" },
    { type: "tool_call", callId: "c", tool: "run_command", command: "ls", args: { password: "p" } },
    { type: "tool_result", callId: "c", tool: "run_command", exitCode: 2 },
    { type: "model_retry", attempt: 2, attempts: 6, status: 503, delayMs: 300 },
    { type: "trace_model_retry", attempt: 2, maxAttempts: 6 },
    { type: "tool_output", chunk: "no entry" },
    { type: "assistant_done", ts: "2", text: "done", stopped: true },
    { type: "user_prompt", text: "second", remote: { device: "tablet", token: "t" } },
  ];
  const { runs, entries, origin } = buildTrajectory(rows);
  expect(origin).toEqual({ surface: "remote", device: "phone" });
  // The second prompt opens a run because `assistant_done` has ended the first, at time "2".
  // Nothing ends the second, so it is still running and has no end time.
  expect(runs.map(({ id, prompt, status, endedAt }) => [id, prompt, status, endedAt])).toEqual([
    ["legacy-run-1", "first", "stopped", "2"],
    ["legacy-run-2", "second", "running", ""],
  ]);
  // The prompt's own `remote` wins over the phone that started the session.
  expect(runs[1]?.origin).toEqual({ surface: "remote", device: "tablet", token: "[redacted]" });
  // Both retry rows store attempt 2, but `trace_model_retry` means the one that failed, so it
  // announces attempt 3. Its missing delay is shown as 0 ms.
  expect(entries.map(({ summary }) => summary)).toEqual([
    "first",
    "run_command · desktop",
    "run_command · run by human",
    "ls",
    "run_command failed (exit 2)",
    "HTTP 503; retrying attempt 2 of 6 in 300 ms",
    "Transient request failure; retrying attempt 3 of 6 in 0 ms",
    "done",
    "second",
  ]);
  // Index 3 is the `tool_call`, which holds no verdict itself: the authorization is joined from
  // the approval rows through call id "c".
  expect(entries[3]).toMatchObject({
    callId: "c",
    details: { args: { password: "[redacted]" } },
    authorization: { required: true, verdict: "run", source: "human", modality: "desktop" },
  });
});

test("a report holds the newest entries, its limits, and runs with their entries", () => {
  // The first 50 rows belong to "old" and the other 550 to "new". The newest 500 are all of "new",
  // so 100 entries are omitted: 50 of "new", and all of "old", which drops out as a run.
  const rows = Array.from({ length: 600 }, (_, n) => ({
    type: "user_prompt",
    runId: n < 50 ? "old" : "new",
    text: `${n}`,
  }));
  // Both limits are out of range: 10,000 is lowered to 500, and 5 is raised to 256.
  const report = buildIncidentReport(rows, { sessionId: "s", maxEntries: 10_000, detailMaxLen: 5 });
  expect(report.session).toMatchObject({
    id: "s",
    totalEntries: 600,
    omittedEntries: 100,
    totalRuns: 2,
    omittedRuns: 1,
  });
  expect(report.safeguards).toEqual({ redacted: true, maxEntries: 500, detailMaxChars: 256 });
  expect(report.runs[0]).toMatchObject({ id: "new", visibleEntries: 500, omittedEntries: 50 });
  expect(report.runs[0]?.entries).toHaveLength(500);
  expect(report.screenshot).toEqual({ included: false, reason: "unavailable" });
});

test("a stopped turn's calls are told by what became of each, in whatever order they ended", () => {
  const call = (callId: string) => ({ type: "tool_call", callId, tool: "run_command", command: callId });
  // The denied and reported results have no call before them, "b" ends before "a", and "c" never
  // ends.
  const ledger = stoppedTurnLedger([
    { type: "tool_result", callId: "denied", tool: "write_file", denied: true },
    { type: "tool_result", callId: "reported", tool: "x", reported: true },
    call("a"),
    call("b"),
    call("c"),
    { type: "tool_result", callId: "b", aborted: true },
    { type: "tool_result", callId: "a", exitCode: 0 },
  ]);
  // Arrays must match in length here, so this also proves that the reported result is in none of
  // the four lists.
  expect(ledger).toMatchObject({
    completed: [{ label: "a", ok: true }],
    cancelled: [{ label: "b" }],
    skipped: [{ label: "write_file" }],
    unknown: [{ label: "c" }],
  });
  expect(stoppedTurnSummary(ledger)).toBe("1 completed, 1 cancelled, 1 skipped, 1 unknown");
  // Without ids, one result still settles one of the two calls. Its exit code of 2 counts as
  // completed, which means ended, not succeeded.
  const unnamed = [{ type: "tool_call" }, { type: "tool_call" }, { type: "tool_result", exitCode: 2 }];
  expect(stoppedTurnSummary(stoppedTurnLedger(unnamed))).toBe("1 completed, 1 unknown");
});
