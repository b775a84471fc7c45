/** Whether the log of a session is whole. */
export type TraceFindingKind =
  "torn_tail" | "unparsable_row" | "unsealed_row" | "chain_restart" | "sequence_break" | "seal_mismatch";

export interface TraceFinding {
  kind: TraceFindingKind;
  /** From 1. */
  line: number;
  detail?: string;
}

export interface TraceIntegrity {
  status: "verified" | "degraded" | "unverifiable";
  sealVersion: number;
  totalRows: number;
  sealedRows: number;
  /** Sealed rows that are right, up to the first break. */
  verifiedRows: number;
  trustedRows: number;
  withheldRows: number;
  findings: TraceFinding[];
}
