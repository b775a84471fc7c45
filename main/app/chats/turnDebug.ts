/** What the model was sent and answered around one row of a session. */

import { isCount, isRecord, textOf, type UnknownRecord } from "../../../common/records.ts";
import { contentPartType, imagePartReference } from "../../../common/sessions/chatMessage.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import type { TurnDebugView } from "../../../common/sessions/sessionRecords.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { traceDigest } from "../../core/sessions/trace/traceDigest.ts";

/**
 * Times that stand on the row itself. The duration of a tool call is added from its result.
 */
const latencyFields = [
  "networkMs",
  "modelProcessingMs",
  "serverMs",
  "downloadMs",
  "retryMs",
  "modelMs",
  "approvalMs",
];

/**
 * The view for a key without a row, and the base that the other views are spread from.
 */
const nothing: TurnDebugView = {
  found: false,
  unavailable: "not-found",
  prompt: null,
  response: null,
  toolCall: null,
  availableTools: [],
  latency: {},
};

/**
 * Finds the row, then works backwards to the request that led to it and forwards from there to the
 * response. Each early return gives a view that names why the rest is absent.
 */
export function buildTurnDebug(
  rows: readonly StoredEvent[],
  { kind, key, isTraced }: { kind: unknown; key: unknown; isTraced: boolean },
): TurnDebugView {
  const isTool = kind === "tool";
  // Any kind but "tool" is looked up as an answer, by its time. Without a match the index is -1,
  // which holds no row.
  const at = rows.findIndex(({ type, callId, ts }) =>
    isTool ? type === "tool_call" && callId === key : type === "assistant_done" && ts === key,
  );
  const anchor = rows[at];
  if (!anchor) return nothing;
  // An answer gets an empty list, so that its absent call id can't match a tool result that has
  // none either.
  const latency = latencyOf(anchor, isTool ? rows : []);
  const found = { ...nothing, found: true, latency };
  if (!isTraced) return { ...found, unavailable: "off" };

  // Ends with the row itself, so later requests and limits don't count.
  const before = rows.slice(0, at + 1);
  const digest = traceDigest(before);
  // A row that names no stream belongs to the main loop; others, such as "completer", are passed
  // over.
  const isLoop = ({ stream }: StoredEvent) => !stream || stream === "loop";
  const asked = before.findLastIndex((row) => row.type === "trace_model_request" && isLoop(row));
  // Where nothing was recorded for this answer, the last request is that of an earlier one.
  const isOwn =
    asked > before.findLastIndex(({ type }) => type === "user_prompt" || type === "trace_model_limit");
  // With no request at all both indexes can be -1, and -1 > -1 is false, so that case also ends as
  // not its own.
  const request = isOwn && digest.modelRequests.findLast(isLoop);
  // The last response wins. In a turn with several rounds that is the one nearest to the row.
  const response = before
    .slice(asked + 1)
    .findLast((row) => row.type === "trace_model_response" && isLoop(row));
  if (!request) return { ...found, unavailable: digest.modelLimit ? "limit" : "missing" };
  const { messages, tools, toolChoice, complete, round } = request;
  const message = isRecord(response?.message) ? response.message : null;
  const calls = Array.isArray(message?.tool_calls) ? message.tool_calls : [];
  // Matches by the id that the model gave, which differs from the key that the row was found by.
  const call = isTool
    ? calls.find((entry) => isRecord(entry) && entry.id === anchor.providerCallId)
    : undefined;
  // Redaction comes last and covers the whole view, so a field added above is covered too.
  return redactDebugValue({
    ...found,
    unavailable: null,
    prompt: {
      messages,
      tools,
      ...(toolChoice !== undefined && { toolChoice }),
      complete: complete !== false,
      round: typeof round === "number" ? round : null,
    },
    response: message,
    toolCall: call ?? null,
    availableTools: tools.map(toolName).filter(Boolean),
  }) as TurnDebugView;
}

/**
 * Joins the row's own times with the duration from its result, then keeps those that pass as
 * counts. A missing or negative time leaves no entry, where a 0 would claim a measurement.
 */
function latencyOf(anchor: StoredEvent, rows: readonly StoredEvent[]): Record<string, number> {
  const result = rows.find(({ type, callId }) => type === "tool_result" && callId === anchor.callId);
  const measured: UnknownRecord = {
    ...Object.fromEntries(latencyFields.map((field) => [field, anchor[field]])),
    durationMs: result?.durationMs,
  };
  return Object.fromEntries(
    Object.entries(measured).flatMap(([field, ms]) => (isCount(ms) ? [[field, Math.round(ms)]] : [])),
  );
}

/**
 * Takes a name nested under "function" or one on the tool itself. Anything else gives an empty
 * string, which the caller filters out.
 */
function toolName(tool: unknown): string {
  if (!isRecord(tool)) return "";
  return (isRecord(tool.function) && textOf(tool.function.name)) || textOf(tool.name);
}

/** A copy without secrets and images. */
export function redactDebugValue(value: unknown, path: readonly object[] = []): unknown {
  if (typeof value === "string") return redactSecrets(value).clean;
  if (typeof value !== "object" || value === null) return value;
  // The path holds only the ancestors of a value, so an object that appears twice side by side is
  // copied twice, and only one inside itself is cut off.
  if (path.includes(value)) return "[circular]";
  const here = [...path, value];
  if (Array.isArray(value)) return value.map((item) => redactDebugValue(item, here));
  // Comes before the fields are copied, so the image's data is replaced by a reference as a whole.
  if (contentPartType(value) === "image_url") return imagePartReference(value);
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [name, redactDebugValue(field, here)]),
  );
}
