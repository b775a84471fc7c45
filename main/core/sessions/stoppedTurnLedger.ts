/** Tells after a stop which of the agent's actions were done, cut off or never begun. */
import { isRecord, textOf } from "../../../common/records.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";

export interface LedgerEntry {
  tool: string;
  label: string;
  /** Of completed calls. */
  exitCode?: number;
  ok?: boolean;
}

const buckets = ["completed", "cancelled", "skipped", "unknown"] as const;
type Bucket = (typeof buckets)[number];

export type StoppedTurnLedger = Record<Bucket, LedgerEntry[]> & { counts: Record<Bucket, number> };

/** From the rows of the stopped turn alone. */
export function stoppedTurnLedger(rows: unknown): StoppedTurnLedger {
  const events = (Array.isArray(rows) ? rows : []).filter(isRecord) as StoredEvent[];
  const ledger: Record<Bucket, LedgerEntry[]> = { completed: [], cancelled: [], skipped: [], unknown: [] };
  for (const [call, result] of pairCalls(events)) {
    const bucket = bucketOf(result);
    const entry = { tool: textOf(call?.tool || result?.tool), label: ledgerLabel(call, result) };
    const exitCode = result?.exitCode as number;
    ledger[bucket].push(bucket === "completed" ? { ...entry, exitCode, ok: exitCode === 0 } : entry);
  }
  const counts = Object.fromEntries(buckets.map((bucket) => [bucket, ledger[bucket].length])) as Record<
    Bucket,
    number
  >;
  return { ...ledger, counts };
}

/** Such as "2 completed, 1 cancelled"; empty when no tool was called. */
export function stoppedTurnSummary({ counts }: Partial<StoppedTurnLedger>): string {
  return buckets
    .filter((bucket) => (counts?.[bucket] ?? 0) > 0)
    .map((bucket) => `${counts?.[bucket]} ${bucket}`)
    .join(", ");
}

type Pair = [call: StoredEvent | undefined, result: StoredEvent | undefined];

/**
 * By call id: calls that run together end in any order, and a denied one has a result without a call. Rows of older
 * logs have no ids and are paired by their order.
 */
function pairCalls(events: readonly StoredEvent[]): Pair[] {
  const calls = events.filter(({ type }) => type === "tool_call");
  const results = events.filter(({ type }) => type === "tool_result");
  const byId = new Map(results.filter(({ callId }) => callId).map((result) => [result.callId, result]));
  const unnamed = results.filter(({ callId }) => !callId)[Symbol.iterator]();
  const pairs = calls.map((call): Pair => [call, call.callId ? byId.get(call.callId) : unnamed.next().value]);

  const called = new Set(calls.map(({ callId }) => callId));
  const denied = results.filter(({ callId, denied }) => denied && callId && !called.has(callId));
  return [...pairs, ...denied.map((result): Pair => [undefined, result])];
}

function bucketOf(result: StoredEvent | undefined): Bucket {
  if (!result) return "unknown";
  if (result.denied === true) return "skipped";
  if (result.aborted === true) return "cancelled";
  return typeof result.exitCode === "number" ? "completed" : "unknown";
}

function ledgerLabel(call: StoredEvent | undefined, result: StoredEvent | undefined): string {
  return textOf(call?.command || call?.summary || call?.tool || result?.command || result?.tool);
}
