/** A session as a list of who did what, with whose permission, grouped by what the user asked for. */
import { clamp, isRecord, textOf, trimmed, type UnknownRecord } from "../../../../common/records.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import type { TraceIntegrity } from "../../../../common/sessions/traceIntegrity.ts";
import type {
  RunStatus,
  Trajectory,
  TrajectoryEntry,
  TrajectoryRun,
} from "../../../../common/sessions/trajectory.ts";
import { redactValue } from "../../../../common/text/redactValue.ts";
import { type TraceDigest, traceDigest } from "./traceDigest.ts";
import { emptyIntegrity } from "./traceVerification.ts";
import { clipSummary, describeRow, type EntryDescription } from "./trajectoryEntries.ts";

/**
 * The two limits may be of any type, because they are clamped before use. Without `integrity`, the
 * trajectory carries an empty one.
 */
export interface TrajectoryOptions {
  maxEntries?: unknown;
  detailMaxLen?: unknown;
  integrity?: TraceIntegrity;
}

/**
 * Serves both as the upper bound and as the value used when no valid count is given.
 */
const maxTrajectoryEntries = 500;
const minDetailCharacters = 256;
const maxDetailCharacters = 8000;
/**
 * A longer run id is cut to this length, whereas a longer call id is ignored.
 */
const maxIdCharacters = 200;

/**
 * The two omitted counts depend on the window, which is chosen only after all rows have been
 * assigned to runs.
 */
type Run = Omit<TrajectoryRun, "visibleEntries" | "omittedEntries">;

/** An entry before its details are made, which only those of the window need. */
interface Draft {
  /**
   * The stored row, even for a model request, whose rebuilt form is used only for `described`.
   */
  row: StoredEvent;
  /**
   * Shared by all drafts of the run and still changed while later rows are read.
   */
  run: Run;
  described: EntryDescription;
}

/**
 * Works in two passes. The first describes every row and assigns it to a run, so that totals and
 * run states cover the whole session. The second finishes only the newest entries, which spares
 * the redaction of details that nobody will see.
 */
export function buildTrajectory(
  rows: readonly unknown[],
  { maxEntries, detailMaxLen, integrity = emptyIntegrity() }: TrajectoryOptions = {},
): Trajectory {
  // The digest and the drafts must be made from this same list, because model requests are later
  // matched by their position.
  const events = rows.filter(isRecord) as StoredEvent[];
  const digest = traceDigest(events);
  const origin = sessionOrigin(events);
  const { runs, drafts } = draftEntries(events, digest, origin);

  // Serves as the start of the window and as the number of omitted entries: 600 drafts with a
  // limit of 500 give 100. With fewer drafts than the limit it is 0.
  const first = Math.max(0, drafts.length - clampMaxEntries(maxEntries));
  const finish = entryFinisher(digest, origin, clampDetailLength(detailMaxLen));
  // Ids count from the start of the session, not of the window, so an entry has the same id
  // whatever the limit is.
  const entries = drafts.slice(first).map((draft, index) => finish(draft, first + index));
  // A run with no entry in the window is missing here, and is therefore left out and counted as
  // omitted.
  const visible = new Map<string, number>();
  for (const { runId } of entries) visible.set(runId, (visible.get(runId) ?? 0) + 1);
  const shownRuns = runs.filter(({ id }) => visible.has(id));
  return {
    version: digest.version,
    integrity,
    modelEnvelopes: digest.modelRequests.length + digest.modelResponses.length,
    origin,
    totalRuns: runs.length,
    omittedRuns: runs.length - shownRuns.length,
    runs: shownRuns.map((run) => {
      const visibleEntries = visible.get(run.id) ?? 0;
      return { ...run, visibleEntries, omittedEntries: run.totalEntries - visibleEntries };
    }),
    totalEntries: drafts.length,
    omittedEntries: first,
    limited: digest.modelLimit !== null,
    entries,
  };
}

/**
 * Fractions are cut off before the test, so 0.5 becomes 0 and gives the full 500, as do negative
 * numbers and anything that is no number. "20" gives 20.
 */
export function clampMaxEntries(value: unknown): number {
  const count = Math.trunc(Number(value));
  return count > 0 ? Math.min(maxTrajectoryEntries, count) : maxTrajectoryEntries;
}

/**
 * A small positive length is raised, but zero or an invalid one gives the maximum: 5 becomes 256,
 * and 0 becomes 8000.
 */
export function clampDetailLength(value: unknown): number {
  const length = Math.trunc(Number(value));
  return length > 0 ? clamp(length, minDetailCharacters, maxDetailCharacters) : maxDetailCharacters;
}

/** Where the session was started: here, from another device, or in a spoken conversation. */
export function sessionOrigin(rows: readonly StoredEvent[]): unknown {
  // A session may have several start rows. The latest one with a remote device decides; without
  // one, only the first start row is looked at.
  const started = rows.filter(({ type }) => type === "session_started");
  const remote = started.findLast((row) => isRecord(row.remote));
  if (remote) return redactValue({ surface: "remote", ...(remote.remote as UnknownRecord) }, 1000);
  const first = started[0];
  if (first?.live) return redactValue({ surface: "live", conversationId: first.conversationId }, 1000);
  return isRecord(first?.origin) ? redactValue(first.origin, 1000) : { surface: "desktop" };
}

/** Whether a call needed the user's word, and who decided. */
export function approvalAuthorization(
  row: StoredEvent,
  requests: ReadonlyMap<string, StoredEvent>,
  decisions: ReadonlyMap<string, StoredEvent>,
): { required: boolean | null; verdict: unknown; source: unknown; modality: unknown } {
  // A row without a usable call id looks up the empty string, which `byCall` never uses as a key,
  // and so ends in the unknown case below.
  const id = callIdOf(row) ?? "";
  const request = requests.get(id);
  const decision = decisions.get(id);
  // With neither row there is no evidence either way, so `required` is null rather than false.
  if (!request && !decision)
    return { required: null, verdict: "unknown", source: "legacy", modality: "unknown" };
  // A request alone reads as pending with a human. A decision alone means that no approval was
  // asked for, and without a source of its own it counts as policy.
  return {
    required: request !== undefined,
    verdict: decision?.verdict ?? "pending",
    source: decision?.source ?? (request ? "human" : "policy"),
    modality: request?.modality ?? "none",
  };
}

/**
 * Goes through the rows in order and keeps one current run, to which rows without a `runId` are
 * added. Runs come out in the order in which they were first seen.
 */
function draftEntries(
  events: readonly StoredEvent[],
  digest: TraceDigest,
  origin: unknown,
): { runs: Run[]; drafts: Draft[] } {
  const runs = new Map<string, Run>();
  const drafts: Draft[] = [];
  let current: Run | null = null;
  let unnamedRuns = 0;
  let requests = 0;

  // An id seen before resumes its run, which keeps its first start time, ordinal and origin.
  const open = (id: string, row: StoredEvent, prompt: string): Run => {
    const known = runs.get(id);
    if (known) return known;
    const run: Run = {
      id,
      ordinal: runs.size + 1,
      startedAt: textOf(row.ts),
      endedAt: "",
      status: "running",
      prompt: clipSummary(prompt),
      origin: redactValue(rowOrigin(row, origin), 1000),
      totalEntries: 0,
    };
    runs.set(id, run);
    return run;
  };

  for (const row of events) {
    // The n-th request row takes the n-th rebuilt request. The counter must move for each such
    // row, or all later ones would show the wrong prompt.
    const request = row.type === "trace_model_request" ? digest.modelRequests[requests++] : undefined;
    const described = describeRow(request ?? row);
    // Rows that make no entry neither open a run nor count in its total.
    if (!described) continue;
    const prompt = row.type === "user_prompt" ? textOf(row.text) : "";
    const runId = textOf(row.runId).trim().slice(0, maxIdCharacters);
    // A row with another id switches runs. A prompt without an id opens a new run only once the
    // current one has ended; while that is running, it joins it as a further message. The very
    // first row opens a run even if it is no prompt.
    if (runId && runId !== current?.id) current = open(runId, row, prompt);
    else if (!current || (prompt && !runId && current.status !== "running"))
      current = open(`legacy-run-${++unnamedRuns}`, row, prompt);
    // A run opened by some other row takes its prompt from the first one that follows.
    if (prompt && !current.prompt) current.prompt = clipSummary(prompt);
    // The last outcome wins. Rows that follow without an id or a prompt still go to the ended run.
    if (described.kind === "outcome") {
      current.status = described.status as RunStatus;
      current.endedAt = textOf(row.ts);
    }
    current.totalEntries++;
    drafts.push({ row, run: current, described });
  }
  return { runs: [...runs.values()], drafts };
}

/**
 * Indexes the approvals once, then returns a function that finishes one draft at a time.
 */
function entryFinisher(
  digest: TraceDigest,
  origin: unknown,
  detailLength: number,
): (draft: Draft, id: number) => TrajectoryEntry {
  // When a call id occurs twice, the later row replaces the earlier. Rows without a usable id are
  // left out.
  const byCall = (rows: readonly StoredEvent[]) =>
    new Map(rows.flatMap((row) => (callIdOf(row) ? [[callIdOf(row) as string, row] as const] : [])));
  const requests = byCall(digest.approvals.requested);
  const decisions = byCall(digest.approvals.decisions);

  const authorizationOf = (row: StoredEvent): unknown => {
    // The entry of a request stays pending even when a decision followed, as it tells how things
    // stood at that moment.
    if (row.type === "trace_approval_requested") {
      return { required: true, verdict: "pending", source: "human", modality: row.modality ?? "unknown" };
    }
    // Other rows get null, and their entries then have no `authorization` field at all.
    const isCall =
      row.type === "trace_tool_decision" || row.type === "tool_call" || row.type === "tool_result";
    return isCall ? approvalAuthorization(row, requests, decisions) : null;
  };

  return ({ row, run, described }, id) => {
    const { kind, title, summary, status, actor, provenance = {}, details } = described;
    const callId = callIdOf(row);
    const authorization = authorizationOf(row);
    // The description's provenance is spread last, so it would replace a field of the same name.
    const from = { actor, eventType: row.type, origin: rowOrigin(row, origin), ...provenance };
    return {
      id,
      runId: run.id,
      ...(callId && { callId }),
      ts: textOf(row.ts),
      kind,
      title,
      summary: clipSummary(summary),
      ...(status && { status }),
      details: redactValue(details(), detailLength),
      provenance: redactValue(from, 2000),
      ...(authorization !== null && { authorization: redactValue(authorization, 1000) }),
    };
  };
}

/**
 * The row's own remote device comes first, then its own origin, then that of the session.
 */
function rowOrigin(row: StoredEvent, origin: unknown): unknown {
  if (isRecord(row.remote)) return { surface: "remote", ...row.remote };
  return isRecord(row.origin) ? row.origin : origin;
}

/**
 * A long id is dropped rather than cut, since a cut one could match another call with the same
 * beginning.
 */
function callIdOf({ callId }: StoredEvent): string | null {
  const id = trimmed(callId);
  return id && id.length <= maxIdCharacters ? id : null;
}
