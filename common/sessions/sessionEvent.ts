import { isRecord } from "../records.ts";
import type { SessionRows } from "./sessionRows.ts";

export type SessionRowType = keyof SessionRows;

export type SessionRow<Type extends SessionRowType> = {
  type: Type;
  /** ISO-8601 time, set when the row is appended. */
  ts?: string;
} & SessionRows[Type];

/** What happened in a session, as the program writes it. */
export type SessionEvent = { [Type in SessionRowType]: SessionRow<Type> }[SessionRowType];

/** What a log holds: other versions of the program wrote into it, too, so that each reader looks at what it needs. */
export interface StoredEvent {
  type: string;
  ts?: string;
  [field: string]: unknown;
}

/**
 * The one door for stored rows. Unknown kinds and fields stay, in their order, since rows are compared by their text.
 * Null for anything that isn't a row.
 */
export function readStoredEvent(value: unknown): StoredEvent | null {
  if (!isRecord(value)) return null;
  const { ts, ...untimed } = value;
  const fields = typeof ts === "string" ? value : untimed;
  return { ...fields, type: typeof value.type === "string" ? value.type : "" };
}

/** Envelopes of the model service are kept for tracing and never sent to a window. */
export function isModelTraceRow({ type }: { type: string }): boolean {
  return type === "trace_model_request" || type === "trace_model_response" || type === "trace_model_limit";
}

export function withoutModelTrace<Row extends { type: string }>(row: Row): Row | null {
  return isModelTraceRow(row) ? null : row;
}
