/** The rows that a session keeps for tracing, each made in one place so that all have their fields and defaults. */
import type { SessionRow, SessionRowType } from "../../../../common/sessions/sessionEvent.ts";
import type { SessionRows } from "../../../../common/sessions/sessionRows.ts";
import { sanitizeTraceValue } from "./traceSanitizer.ts";

/**
 * Narrows the row types to those that start with `trace_`, so that `traceRow` doesn't compile for
 * others.
 */
type TraceRowType = Extract<SessionRowType, `trace_${string}`>;

export function traceRow<Type extends TraceRowType>(
  type: Type,
  fields: Omit<SessionRows[Type], "traceVersion">,
): SessionRow<Type> {
  // Only undefined fields lose their key; null, 0, false and empty texts stay. The functions below
  // pass undefined to leave a field out.
  const given = Object.entries(fields).filter(([, value]) => value !== undefined);
  // The fields are spread last and would override `traceVersion`, which is why the signature keeps
  // it out of them.
  return { type, traceVersion: 1, ...Object.fromEntries(given) } as unknown as SessionRow<Type>;
}

export interface ModelRequestTrace {
  stream?: string;
  round?: number;
  /** The messages before this one stand in earlier rows. */
  fromIndex?: number;
  messages?: unknown;
  tools?: unknown;
  toolChoice?: unknown;
}

/**
 * Writes what `rebuildRequests` reads back. When `tools` is missing or null the row has no such
 * key, and the reader takes the tools of the stream's previous request, so pass an empty list to
 * say that there are none. A `fromIndex` such as -1 or 2.5 becomes 0, and messages that aren't an
 * array become an empty list.
 */
export function traceModelRequestRow({
  stream = "loop",
  round,
  fromIndex = 0,
  messages,
  tools,
  toolChoice,
}: ModelRequestTrace) {
  return traceRow("trace_model_request", {
    stream,
    round,
    fromIndex: Number.isInteger(fromIndex) && fromIndex > 0 ? fromIndex : 0,
    messages: Array.isArray(messages) ? messages.map(sanitizeTraceValue) : [],
    tools: sanitized(tools),
    toolChoice: sanitized(toolChoice),
  });
}

/**
 * A missing or null message is stored as an empty object, so the row always has the field.
 */
export function traceModelResponseRow({
  stream = "loop",
  round,
  message,
}: {
  stream?: string;
  round?: number;
  message?: unknown;
}) {
  return traceRow("trace_model_response", { stream, round, message: sanitizeTraceValue(message ?? {}) });
}

/**
 * `modality` and `summary` fall back to defaults, but a missing or null `assessment` leaves no
 * key. `callId` ties the row to the decision that `traceToolDecisionRow` records.
 */
export function traceApprovalRequestedRow({
  callId,
  tool,
  modality = "unknown",
  summary = "",
  assessment,
}: {
  callId: string;
  tool: string;
  modality?: string;
  summary?: string;
  assessment?: unknown;
}) {
  return traceRow("trace_approval_requested", {
    callId,
    tool,
    modality,
    summary,
    assessment: sanitized(assessment),
  });
}

/**
 * `aspect` is kept only for the verdict "report" and `reason` only for "deny". An "allow" with a
 * reason is stored without it, and empty texts are dropped likewise.
 */
export function traceToolDecisionRow({
  callId,
  tool,
  verdict,
  source = "policy",
  aspect,
  reason,
}: {
  callId: string;
  tool: string;
  verdict: string;
  source?: string;
  aspect?: string | null;
  reason?: string | null;
}) {
  return traceRow("trace_tool_decision", {
    callId,
    tool,
    verdict,
    source,
    aspect: (verdict === "report" && aspect) || undefined,
    reason: (verdict === "deny" && reason) || undefined,
  });
}

/**
 * Without an effective contract both `contractId` and `granted` are null, whereas a missing
 * request becomes an empty object. So a row still shows that something was asked for and nothing
 * granted.
 */
export function traceCapabilityContractRow({
  jobId,
  mode = "background",
  requested,
  effective,
}: {
  jobId?: string;
  mode?: string;
  requested?: unknown;
  effective?: { id?: string } | null;
}) {
  return traceRow("trace_capability_contract", {
    jobId,
    mode,
    contractId: effective?.id ?? null,
    requested: sanitizeTraceValue(requested ?? {}),
    granted: sanitizeTraceValue(effective ?? null),
  });
}

/**
 * Shared by the rows for exercised and denied capabilities, so that both name the job, the
 * contract and the use alike.
 */
export interface CapabilityUseTrace {
  jobId?: string;
  contractId?: string | null;
  use?: unknown;
}

/**
 * `contractId` becomes null rather than undefined, so its key survives in the row; a missing
 * `jobId` disappears.
 */
export function traceCapabilityExercisedRow({ jobId, contractId = null, use }: CapabilityUseTrace) {
  return traceRow("trace_capability_exercised", { jobId, contractId, use: sanitizeTraceValue(use ?? {}) });
}

/**
 * The same fields as an exercised use, plus `code` and `reason`, whose defaults apply only when
 * they are undefined.
 */
export function traceCapabilityDeniedRow({
  jobId,
  contractId = null,
  use,
  code = "capability_denied",
  reason = "capability denied",
}: CapabilityUseTrace & { code?: string; reason?: string }) {
  return traceRow("trace_capability_denied", {
    jobId,
    contractId,
    use: sanitizeTraceValue(use ?? {}),
    code,
    reason,
  });
}

/**
 * A missing requirement becomes an empty object, while a missing provision, decision or selection
 * is null. Only `jobId` and `fallback` can be absent from the row.
 */
export function traceCapabilityRouteRow({
  jobId,
  mode = "unknown",
  requirement,
  provision,
  decision,
  selected = null,
  fallback,
}: {
  jobId?: string;
  mode?: string;
  requirement?: unknown;
  provision?: unknown;
  decision?: unknown;
  selected?: unknown;
  fallback?: unknown;
}) {
  return traceRow("trace_capability_route", {
    jobId,
    mode,
    requirement: sanitizeTraceValue(requirement ?? {}),
    provision: sanitizeTraceValue(provision ?? null),
    decision: sanitizeTraceValue(decision ?? null),
    selected,
    fallback,
  });
}

/**
 * May be called without any argument, which records that the user interrupted the turn.
 */
export function traceInterruptionRow({
  reason = "user",
  scope = "turn",
}: {
  reason?: string;
  scope?: string;
} = {}) {
  return traceRow("trace_interruption", { reason, scope });
}

/**
 * `channel` and `basis` have no defaults, so each caller must state them. `spokenText` is left out
 * when undefined, while `text` is then empty.
 */
export function traceClaimRow({
  channel,
  basis,
  text = "",
  spokenText,
}: {
  channel: string;
  basis: unknown;
  text?: string;
  spokenText?: string;
}) {
  return traceRow("trace_claim", { channel, basis, text, spokenText });
}

/**
 * For optional fields: null and undefined both become undefined, which `traceRow` drops. Fields
 * that must stay in the row call `sanitizeTraceValue` directly with a fallback.
 */
function sanitized(value: unknown): unknown {
  return value === undefined || value === null ? undefined : sanitizeTraceValue(value);
}
