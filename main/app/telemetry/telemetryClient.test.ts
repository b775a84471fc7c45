/*
 * Drives a real telemetry client whose two senders are replaced by recorders, so that nothing
 * leaves the machine. Most cases record something, flush, and compare what each sender got with
 * the counts in status. The rest check the helpers that prepare data before it is buffered: the
 * filter for props, the folding of the home folder, crash records and the pairing of tool calls
 * with their results.
 */
import { expect, test, vi } from "vitest";
import { refusalOf } from "../../core/model/modelServiceError.ts";
import type { AnalyticsBatch } from "./analyticsBatch.ts";
import { homeFolder, toCrashRecord } from "./crashRecord.ts";
import { createTelemetryClient, type TelemetryClientOptions } from "./telemetryClient.ts";
import { pairToolInvocations } from "./toolInvocations.ts";
import { sanitizeTelemetryProps } from "./usageEvents.ts";

/**
 * Both services are on unless a case overrides them. No flush interval is given, so entries go out
 * only by flush or a full buffer, and the clock stands at 0.
 */
function client(options: TelemetryClientOptions = {}) {
  const post = vi.fn(async () => {});
  const sent: AnalyticsBatch[] = [];
  const log = vi.fn();
  return {
    post,
    sent,
    log,
    client: createTelemetryClient({
      enabledAws: true,
      enabledPostHog: true,
      endpoint: "https://usage.example",
      postHog: { host: "https://analytics.example", apiKey: "public" },
      installId: "install",
      post,
      postHogPost: async (_, batch) => void sent.push(batch),
      now: () => 0,
      log,
      ...options,
    }),
  };
}

test("only numbers, switches and short words without a secret are sent", () => {
  // Being a number isn't enough: fileCount is dropped while duration stays. NaN, the nested object
  // and the text of 81 characters go too, whereas 80 still pass. A secret is replaced within its
  // text instead of costing the whole prop.
  const given = {
    fileCount: 1,
    duration: 12,
    odd: Number.NaN,
    ok: true,
    kind: "a".repeat(80),
    note: "a".repeat(81),
    reason: "token=abcdef",
    nested: {},
  };
  expect(sanitizeTelemetryProps(given)).toEqual({
    duration: 12,
    ok: true,
    kind: "a".repeat(80),
    reason: "token=[redacted:secret]",
  });
});

// The columns after the name are the options, the expected usage posts, the expected analytics
// batches, and the status of usage and of analytics.
test.each([
  ["nothing without consent", { enabledAws: false, enabledPostHog: false }, 0, 0, ["off", "off"]],
  [
    "usage without a key for analytics",
    { postHog: { host: "", apiKey: "" } },
    1,
    0,
    ["ready", "unconfigured"],
  ],
  ["analytics without an endpoint for usage", { endpoint: "" }, 0, 1, ["unconfigured", "ready"]],
  ["both", {}, 1, 1, ["ready", "ready"]],
])("sends %s", async (_, options, posts, batches, status) => {
  const { client: telemetry, post, sent, log } = client(options);
  telemetry.record("turn_start", { first: true });
  await telemetry.flush();
  expect([post.mock.calls.length, sent.length]).toEqual([posts, batches]);
  expect(telemetry.status()).toMatchObject({ aws: status[0], postHog: status[1] });
  // The one message is written when the client is created, for usage that was agreed to but has no
  // endpoint.
  expect(log).toHaveBeenCalledTimes(status[0] === "unconfigured" ? 1 : 0);
});

test("exceptions and what is known of the installation go to analytics alone", async () => {
  const { client: telemetry, post, sent } = client();
  telemetry.recordException({
    name: "TypeError",
    message: "no",
    stack: "TypeError: no\n    at run (/app/a.js:1:2)\n    at /app/b.js:3:4",
  });
  // Has neither message nor stack, so it is discarded. The expected array has exactly two entries,
  // which also proves that "other_key", lacking the prefix, added nothing.
  telemetry.recordException({ name: "Error" });
  telemetry.associateApiKey("other_key");
  telemetry.associateApiKey("mv_key");
  await telemetry.flush();
  expect(post).not.toHaveBeenCalled();
  expect(sent[0]?.batch).toMatchObject([
    {
      event: "$exception",
      timestamp: "1970-01-01T00:00:00.000Z",
      properties: {
        $exception_list: [
          { type: "TypeError", stacktrace: { frames: [{ lineno: 3 }, { function: "run", colno: 2 }] } },
        ],
      },
    },
    { event: "$set", distinct_id: "install", properties: { $set: { api_key_digest: expect.any(String) } } },
  ]);
  // The digest may be sent, the key itself may not.
  expect(JSON.stringify(sent)).not.toContain("mv_key");
});

test("a full buffer goes at once, and a failing service is told of once", async () => {
  const { client: telemetry, log } = client({
    maxBatch: 2,
    post: () => Promise.reject(new Error("down")),
  });
  // The second and the fourth event each fill the buffer and start a flush that nobody awaits,
  // hence the polling below. Both posts fail, yet only the first is logged.
  for (let event = 0; event < 4; event++) telemetry.record("turn_done");
  await expect.poll(() => telemetry.status().batchesFailed).toBe(2);
  expect(telemetry.status()).toMatchObject({ buffered: 0, lastError: "down", eventsSent: 0 });
  expect(log).toHaveBeenCalledTimes(1);
});

// Covers plain, percent-encoded and backslash forms. "/home/anna" must stay whole although it
// begins with "/home/ann".
test.each([
  ["/home/ann", "at /home/ann/app.js and file:///home/ann/b", "at ~/app.js and file://~/b"],
  ["/home/ann", "/home/anna/x", "/home/anna/x"],
  ["/home/ann smith", "file:///home/ann%20smith/x", "file://~/x"],
  ["C:\\Users\\Ann", "C:\\Users\\Ann\\a file:///C:/Users/Ann/b", "~\\a file:///~/b"],
])("the home folder %s is folded wherever it stands", (home, text, expected) => {
  expect(homeFolder(home)(text)).toBe(expected);
  expect(toCrashRecord(new Error(text), "main", homeFolder(home)).message).toBe(expected);
});

test("what a service said of a refusal isn't told of the failure that it led to either", () => {
  // The refusal quotes the user's words, and the outer error repeats its message. Both the message
  // and the stack must lose them, though the outer error isn't itself the refusal.
  const cause = refusalOf(422, "No answer to: is Ann ill?");
  const error = new Error(`Not compacted. Last error: ${cause.message}`, { cause });
  const { message, stack } = toCrashRecord(error, "main", homeFolder(""));
  expect(message).toBe("Not compacted. Last error: morvane: 422");
  expect(stack).not.toContain("Ann");
});

test("a tool that ran is counted once, with how it went", () => {
  const told = vi.fn();
  const observe = pairToolInvocations(told);
  observe({ type: "tool_call", callId: "1", tool: "grep" });
  observe({ type: "tool_result", callId: "1", tool: "grep", exitCode: 0, durationMs: 1.6 });
  // A second result for a call already counted adds nothing.
  observe({ type: "tool_result", callId: "1", tool: "grep", exitCode: 0 });
  observe({ type: "tool_call", callId: "2", tool: "run_command" });
  // Without a duration the prop is left out, and a denied call without an exit code counts as
  // failed.
  observe({ type: "tool_result", callId: "2", tool: "run_command", exitCode: null, denied: true });
  expect(told.mock.calls.map(([, props]) => props)).toEqual([
    { tool: "grep", success: true, duration_ms: 2 },
    { tool: "run_command", success: false },
  ]);
});
