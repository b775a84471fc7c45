/** What each kind of row says in a trajectory. */
import { isRecord, textOf, type UnknownRecord } from "../../../../common/records.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { Redacted, redactValue } from "../../../../common/text/redactValue.ts";
import { isDelegationTool } from "../../../../common/tools/toolDefinition.ts";
import type { RebuiltRequest } from "./traceDigest.ts";

export interface EntryDescription {
  /**
   * "outcome" has an effect beyond display: it makes `draftEntries` end the run.
   */
  kind: string;
  title: string;
  /**
   * May hold raw text of any length, as `buildTrajectory` redacts and cuts it later.
   */
  summary: string;
  /**
   * For an outcome this also becomes the status of the run, so it must be a valid `RunStatus`.
   */
  status?: string;
  /** Who acted. */
  actor: string;
  /** More about where the entry is from. */
  provenance?: UnknownRecord;
  /** Made only for entries that are shown. */
  details: () => UnknownRecord;
}

/** Null for rows that make no entry. A model request comes with its full messages. */
export function describeRow(row: StoredEvent): EntryDescription | null {
  // The own-property check keeps a row type such as "constructor" from finding a member that
  // objects inherit.
  return Object.hasOwn(describers, row.type) ? (describers[row.type]?.(row) ?? null) : null;
}

/** A redacted text, cut to `limit` characters. */
export function clipSummary(text: unknown, limit = 240): string {
  // Redaction may give back something other than a string, which the fixed text then replaces.
  const clipped = redactValue(textOf(text), limit);
  return typeof clipped === "string" ? clipped : "[truncated]";
}

/**
 * The keys decide which rows make entries: a type missing here is skipped and leaves no trace in
 * the counts.
 */
const describers: Record<string, (row: StoredEvent) => EntryDescription> = {
  user_prompt: (row) => ({
    kind: "prompt",
    title: "User request",
    summary: textOf(row.text),
    actor: "user",
    details: () => pick(row, "text"),
  }),
  trace_model_request: describeModelRequest,
  trace_model_response: (row) => ({
    kind: "model_response",
    title: "Model response",
    summary: `${streamOf(row)} round ${roundOf(row)}`,
    actor: "model_provider",
    provenance: { stream: streamOf(row) },
    details: () => ({ stream: streamOf(row), ...pick(row, "round", "message") }),
  }),
  // This row stores the attempt that failed, so attempt 2 is announced as a retry with attempt 3.
  trace_model_retry: (row) => describeRetry(row, 1),
  // The turn's own rows already name the coming attempt.
  model_retry: (row) => describeRetry(row, 0),
  trace_approval_requested: (row) => ({
    kind: "approval",
    title: "Approval requested",
    summary: `${row.tool || "tool"} · ${row.modality || "unknown"}`,
    status: "pending",
    actor: "mivo_policy",
    provenance: pick(row, "callId", "tool"),
    details: () => pick(row, "callId", "tool", "modality", "summary", "assessment"),
  }),
  // Only the exact source "human" names a human as the actor; a missing source counts as policy.
  trace_tool_decision: (row) => ({
    kind: "approval",
    title: "Tool decision",
    summary: `${row.tool || "tool"} · ${row.verdict || "unknown"} by ${row.source || "policy"}`,
    status: textOf(row.verdict) || "unknown",
    actor: row.source === "human" ? "human" : "mivo_policy",
    provenance: pick(row, "callId", "tool"),
    details: () => pick(row, "callId", "tool", "verdict", "source"),
  }),
  // The summary is the first non-empty one of summary, command and tool name, so a call with only
  // the command "ls" reads "ls".
  tool_call: (row) => ({
    kind: isDelegationTool(row.tool) ? "delegation" : "tool_call",
    title: isDelegationTool(row.tool) ? "Agent delegation" : "Tool call",
    summary: textOf(row.summary || row.command || row.tool || "tool"),
    status: "running",
    actor: "agent",
    provenance: pick(row, "callId", "providerCallId", "tool"),
    // A call and its result can both be of kind "delegation"; `stage` tells them apart.
    details: () => ({
      stage: "requested",
      ...pick(row, "callId", "providerCallId", "round", "tool", "args", "cwd"),
    }),
  }),
  tool_result: describeToolResult,
  // Although its status is "stopped", this is no outcome, so the run goes on until
  // `assistant_done` or `error` ends it.
  trace_interruption: (row) => ({
    kind: "interruption",
    title: "Run interrupted",
    summary: `${row.reason || "user"} · ${row.scope || "turn"}`,
    status: "stopped",
    actor: "user",
    details: () => pick(row, "reason", "scope"),
  }),
  // Steps without text are dropped before joining, so no empty "; " parts appear. A missing list
  // gives an empty summary.
  plan: (row) => ({
    kind: "plan",
    title: "Plan stated",
    summary: (Array.isArray(row.steps) ? row.steps : [])
      .map((step) => (isRecord(step) ? textOf(step.step) : ""))
      .filter(Boolean)
      .join("; "),
    actor: "agent",
    details: () => pick(row, "revision", "steps"),
  }),
  trace_claim: (row) => ({
    kind: "claim",
    title: "Agent claim",
    summary: textOf(row.text || row.spokenText),
    actor: "agent",
    provenance: pick(row, "channel", "basis"),
    details: () => pick(row, "channel", "basis", "text", "spokenText"),
  }),
  trace_model_limit: (row) => ({
    kind: "trace_limit",
    title: "Trace retention limit reached",
    summary: `Detailed model envelopes stopped at ${Number.isFinite(row.maxBytes) ? `${row.maxBytes} bytes` : "the configured limit"}`,
    status: "limited",
    actor: "mivo",
    details: () => pick(row, "maxBytes"),
  }),
  assistant_done: (row) => {
    // A truncated answer counts as stopped as well, so "completed" means that neither flag was
    // set.
    const isStopped = Boolean(row.stopped || row.truncated);
    return {
      kind: "outcome",
      title: isStopped ? "Run stopped" : "Run completed",
      summary: textOf(row.text),
      status: isStopped ? "stopped" : "completed",
      actor: "agent",
      // The status merges the two flags; here they stay apart, and a missing one becomes an
      // explicit false.
      details: () => ({ text: row.text, stopped: Boolean(row.stopped), truncated: Boolean(row.truncated) }),
    };
  },
  // Ends the run just as `assistant_done` does, but as failed.
  error: (row) => ({
    kind: "outcome",
    title: "Run failed",
    summary: textOf(row.text) || "Unknown error",
    status: "failed",
    actor: "mivo",
    details: () => pick(row, "text"),
  }),
};

/**
 * Needs the rebuilt request, not the stored row: a row without `tools` would throw here.
 * `draftEntries` makes that exchange before it calls `describeRow`.
 */
function describeModelRequest(row: StoredEvent): EntryDescription {
  const { complete, messageCount, tools } = row as RebuiltRequest;
  const incomplete = complete ? "" : " · incomplete prefix";
  return {
    kind: "model_request",
    title: "Model request",
    summary: `${streamOf(row)} round ${roundOf(row)} · ${messageCount} messages · ${tools.length} tools${incomplete}`,
    actor: "model_provider",
    provenance: { stream: streamOf(row) },
    // Only the names of the tools are kept, with their number beside them. The messages are
    // redacted here, when the details are asked for, and not for entries outside the window.
    details: () => ({
      stream: streamOf(row),
      round: row.round,
      complete,
      messages: (row as RebuiltRequest).messages.map(redactedOnce),
      tools: tools.map(toolName),
      toolCount: tools.length,
      ...(row.toolChoice ? { toolChoice: row.toolChoice } : {}),
    }),
  };
}

/**
 * Keyed by the message object itself, so it helps only when requests share the same objects. Being
 * weak, it doesn't keep messages alive.
 */
const redactedMessages = new WeakMap<object, Redacted>();

/** Every request repeats the messages of those before it. */
function redactedOnce(message: unknown): unknown {
  // Only objects can be keys of a `WeakMap`, so other values are returned as they are and left to
  // the redaction of the whole details.
  if (!isRecord(message)) return message;
  const known = redactedMessages.get(message);
  if (known) return known;
  // Practically without a length limit, because the result is reused for callers with different
  // limits; the limit of the entry is applied when its details are redacted as a whole.
  const redacted = new Redacted(redactValue(message, Number.MAX_SAFE_INTEGER));
  redactedMessages.set(message, redacted);
  return redacted;
}

/** `step` is what lies between the stored number and that of the coming attempt. */
function describeRetry(row: StoredEvent, step: number): EntryDescription {
  // A stored `nextAttempt` wins. Otherwise attempt 2 gives 3 with a step of 1 and 2 with a step of
  // 0, and a missing attempt gives "?".
  const next = row.nextAttempt ?? (Number.isInteger(row.attempt) ? (row.attempt as number) + step : "?");
  const most = row.maxAttempts ?? row.attempts ?? "?";
  // A negative, missing or infinite delay is shown as 0, while the details keep the stored value.
  const delay = Number.isFinite(row.delayMs) ? Math.max(0, row.delayMs as number) : 0;
  const what = Number.isFinite(row.status) ? `HTTP ${row.status}` : "Transient request failure";
  return {
    kind: "retry",
    title: "Model request retry",
    summary: `${what}; retrying attempt ${next} of ${most} in ${delay} ms`,
    status: "retrying",
    actor: "model_provider",
    provenance: { stream: streamOf(row) },
    details: () => ({
      stream: streamOf(row),
      ...pick(row, "round", "attempt", "nextAttempt", "maxAttempts", "status", "delayMs"),
    }),
  };
}

/**
 * A row with delegation data counts as a delegation even if its tool isn't known as one.
 */
function describeToolResult(row: StoredEvent): EntryDescription {
  const isDelegation = Boolean(row.delegation) || isDelegationTool(row.tool);
  return {
    kind: isDelegation ? "delegation" : "effect",
    title: isDelegation ? "Delegation result" : "Tool effect",
    summary: toolResultTitle(row),
    status: toolResultOutcome(row),
    actor: isDelegation ? "delegated_agent" : "tool_runtime",
    provenance: pick(row, "callId", "tool"),
    details: () => ({
      stage: "result",
      ...pick(row, "callId", "tool", "command", "exitCode", "durationMs", "output"),
      outputTruncated: Boolean(row.outputTruncated),
      ...pick(row, "outputChars", "outputRedactions", "delegation"),
    }),
  };
}

/**
 * The order decides when several flags are set: a denied call with exit code 1 is "denied", not
 * "failed". An error fails a call even with exit code 0, and a call with neither error nor exit
 * code is completed.
 */
function toolResultOutcome(row: StoredEvent): string {
  if (row.denied) return "denied";
  if (row.reported) return "reported";
  if (row.unavailable) return "unavailable";
  if (row.aborted) return "stopped";
  return row.error || (Number.isFinite(row.exitCode) && row.exitCode !== 0) ? "failed" : "completed";
}

/**
 * Exit code 2 gives "run_command failed (exit 2)". A code of 0 is shown too; only a missing one is
 * left out.
 */
function toolResultTitle(row: StoredEvent): string {
  const exit = Number.isFinite(row.exitCode) ? ` (exit ${row.exitCode})` : "";
  const cut = row.outputTruncated ? " · output truncated" : "";
  return `${row.tool || "tool"} ${toolResultOutcome(row)}${exit}${cut}`;
}

/**
 * A name nested under `function` is preferred to one on the tool itself.
 */
function toolName(tool: unknown): string {
  if (!isRecord(tool)) return "unknown";
  return textOf((isRecord(tool.function) && tool.function.name) || tool.name) || "unknown";
}

function streamOf(row: StoredEvent): string {
  return textOf(row.stream) || "loop";
}

/**
 * Rounds are stored from 0 and shown from 1, so round 0 reads "round 1". The details keep the
 * stored number.
 */
function roundOf({ round }: StoredEvent): number | string {
  return Number.isInteger(round) ? (round as number) + 1 : "?";
}

/**
 * Only undefined fields are left out: null, 0, false and empty strings say something and stay.
 */
function pick(row: StoredEvent, ...fields: string[]): UnknownRecord {
  return Object.fromEntries(
    fields.filter((field) => row[field] !== undefined).map((field) => [field, row[field]]),
  );
}
