/** One row of a session's log: its type, when it happened, and what its kind tells besides. */
export interface SessionEvent {
  type: string;
  /** ISO-8601 time, set when the row is appended. */
  ts?: string;
  [field: string]: unknown;
}

/** Envelopes of the model service are kept for tracing and never sent to a window. */
export function isModelTraceRow({ type }: SessionEvent): boolean {
  return type === "trace_model_request" || type === "trace_model_response" || type === "trace_model_limit";
}

export function withoutModelTrace(row: SessionEvent): SessionEvent | null {
  return isModelTraceRow(row) ? null : row;
}
