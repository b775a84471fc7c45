/*
 * Builds the debug view from one fixed list of session rows and checks what it shows for a tool
 * call and for several answers. The order of the rows matters, since a view is made from what was
 * recorded up to its row. The list therefore has an answer before any request, a request of
 * another stream in the middle, and a last answer that follows a second response.
 */
import { expect, test } from "vitest";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { buildTurnDebug } from "./turnDebug.ts";

/**
 * The model's own id for the call is "c1", while the session's rows call it "t1"; the tool_call
 * row below links the two.
 */
const call = { id: "c1", type: "function", function: { name: "grep", arguments: "{}" } };
const rows: StoredEvent[] = [
  { type: "assistant_done", ts: "early", text: "Before anything was recorded" },
  {
    type: "trace_model_request",
    round: 0,
    fromIndex: 0,
    messages: [
      { role: "user", content: [{ type: "image_url", image_url: { url: "data:image/jpeg;base64,AAAA" } }] },
      { role: "user", content: "API_TOKEN=abc123def456" },
    ],
    tools: [{ type: "function", function: { name: "grep" } }, { name: "glob" }],
  },
  { type: "trace_model_response", message: { role: "assistant", content: null, tool_calls: [call] } },
  { type: "trace_model_request", stream: "completer", messages: [{ role: "user", content: "Aside" }] },
  { type: "tool_call", callId: "t1", providerCallId: "c1", networkMs: 12.4, serverMs: -1 },
  { type: "tool_result", callId: "t1", durationMs: 7.6 },
  { type: "trace_model_response", message: { role: "assistant", content: "Later" } },
  { type: "assistant_done", ts: "late", text: "Later" },
];

// The times are rounded, 12.4 to 12 and 7.6 to 8, and the negative one is dropped. Two messages
// show that the prompt is the main one, as the aside has a single message.
test("a tool call shows what led to it, without secrets and pictures", () => {
  const view = buildTurnDebug(rows, { kind: "tool", key: "t1", isTraced: true });
  expect(view).toMatchObject({
    found: true,
    unavailable: null,
    prompt: { complete: true, round: 0 },
    toolCall: call,
    availableTools: ["grep", "glob"],
    latency: { networkMs: 12, durationMs: 8 },
  });
  expect(view.prompt?.messages).toHaveLength(2);
  expect(view.prompt?.messages[0]).toEqual({
    role: "user",
    content: [{ type: "image_ref", ref: "screenshot.png", mediaType: "image/jpeg" }],
  });
  expect(JSON.stringify(view)).not.toContain("abc123def456");
});

// The last answer gets the later of the two responses and no tool call. Without tracing its row is
// still found, and an unknown key finds nothing.
test.each([
  [
    "answer",
    "late",
    true,
    { found: true, unavailable: null, response: { content: "Later" }, toolCall: null },
  ],
  ["answer", "late", false, { found: true, unavailable: "off", prompt: null }],
  ["answer", "early", true, { found: true, unavailable: "missing" }],
  ["answer", "never", true, { found: false, unavailable: "not-found" }],
])("an %s of %s, traced: %s", (kind, key, isTraced, expected) => {
  expect(buildTurnDebug(rows, { kind, key, isTraced })).toMatchObject(expected);
});

// Either row comes after the last recorded request, which cuts the new answer off from it.
test.each([
  ["limit", { type: "trace_model_limit", maxBytes: 1 }],
  ["missing", { type: "user_prompt", text: "Asked while nothing was recorded" }],
])("an answer doesn't show the prompt of an earlier one: %s", (unavailable, row) => {
  const later: StoredEvent[] = [...rows, row, { type: "assistant_done", ts: "later", text: "" }];
  expect(buildTurnDebug(later, { kind: "answer", key: "later", isTraced: true })).toMatchObject({
    found: true,
    unavailable,
    prompt: null,
  });
});
