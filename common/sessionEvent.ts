/** One row of a session's log: its type, when it happened, and what its kind tells besides. */
export interface SessionEvent {
  type: string;
  /** ISO-8601 time, set when the row is appended. */
  ts?: string;
  [field: string]: unknown;
}
