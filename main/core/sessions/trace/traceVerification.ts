/** Tells how much of a session's log is as it was written. */
import { isRecord, parseJson } from "../../../../common/records.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import type {
  TraceFinding,
  TraceFindingKind,
  TraceIntegrity,
} from "../../../../common/sessions/traceIntegrity.ts";
import { type ChainHead, readSeal, sealHash, sealVersion } from "./sealChain.ts";

export interface VerifiedTrace {
  rows: StoredEvent[];
  /** The rows before the chain first broke. */
  trusted: StoredEvent[];
  integrity: TraceIntegrity;
}

/** Stands for a log that is absent, unreadable or never written. */
export function emptyIntegrity(): TraceIntegrity {
  return {
    status: "unverifiable",
    sealVersion,
    totalRows: 0,
    sealedRows: 0,
    verifiedRows: 0,
    trustedRows: 0,
    withheldRows: 0,
    findings: [],
  };
}

/**
 * Walks the log line by line and checks each seal against the one before it. Lines that can't be
 * read become findings but no rows, so the row counts can be lower than the number of lines.
 */
export function verifyTrace(text: unknown): VerifiedTrace {
  const lines = typeof text === "string" ? text.split("\n") : [];
  // A whole log ends with a line break, which leaves an empty last piece after the split. "a\nb"
  // has none, so "b" may have been cut off while it was written.
  const isWhole = lines.length === 0 || lines.at(-1) === "";
  const lastLine = lines.findLastIndex((line) => line !== "");
  const rows: StoredEvent[] = [];
  const findings: TraceFinding[] = [];
  let previous: ChainHead | null = null;
  let broken = false;
  let sealedRows = 0;
  let verifiedRows = 0;
  let trustedRows = 0;

  for (const [index, line] of lines.entries()) {
    if (line === "") continue;
    // Lines are counted from 1 and include the empty ones, so the number fits what an editor
    // shows.
    const found = (kind: TraceFindingKind, detail?: string) =>
      findings.push({ kind, line: index + 1, ...(detail && { detail }) });
    const row = parseJson(line);
    // Doesn't set `broken` by itself: if a sealed row stood here, the next seal's number won't fit
    // and shows the gap.
    if (row === undefined) {
      found(index === lastLine && !isWhole ? "torn_tail" : "unparsable_row");
      continue;
    }
    if (!isRecord(row)) {
      found("unparsable_row", "not an object");
      continue;
    }
    rows.push(row as StoredEvent);
    const seal = readSeal(row);
    // An unsealed row leaves `previous` alone, so the chain goes on across it. Before a break it
    // counts in `trustedRows` but not in `verifiedRows`.
    if (!seal) {
      found("unsealed_row");
      if (!broken) trustedRows = rows.length;
      continue;
    }
    sealedRows++;
    const flaw = checkSeal(row, seal, previous);
    if (flaw) {
      found(...flaw);
      // Never reset, so rows after the first flaw add to neither count, even when their own seals
      // fit.
      broken = true;
    } else if (!broken) {
      verifiedRows++;
      trustedRows = rows.length;
    }
    // Moves on even after a flaw, so that one changed row gives one finding and not one for each
    // row after it. When the third of five sealed rows was edited, the fourth and fifth still fit
    // its stored seal: one finding, 2 verified rows and 3 withheld.
    previous = seal;
  }

  const counts = { totalRows: rows.length, sealedRows, verifiedRows };
  return {
    rows,
    trusted: rows.slice(0, trustedRows),
    integrity: {
      status: integrityStatus({ ...counts, findings }),
      sealVersion,
      ...counts,
      trustedRows,
      withheldRows: rows.length - trustedRows,
      findings,
    },
  };
}

/**
 * Without any seal nothing can be checked, whatever the findings say. "verified" needs every row
 * sealed and in order, and no finding at all.
 */
export function integrityStatus({
  totalRows,
  sealedRows,
  verifiedRows,
  findings,
}: Pick<TraceIntegrity, "totalRows" | "sealedRows" | "verifiedRows" | "findings">): TraceIntegrity["status"] {
  if (sealedRows === 0) return "unverifiable";
  return findings.length === 0 && verifiedRows === totalRows ? "verified" : "degraded";
}

function checkSeal(
  row: Record<string, unknown>,
  seal: ChainHead,
  previous: ChainHead | null,
): [kind: TraceFindingKind, detail?: string] | null {
  // The first sealed row must have number 0. A first one of 3 is a `chain_restart`; a 6 after a 4
  // is a `sequence_break` with "expected seq 5, found 6".
  const expected = previous ? previous.seq + 1 : 0;
  if (seal.seq !== expected) {
    return [previous ? "sequence_break" : "chain_restart", `expected seq ${expected}, found ${seal.seq}`];
  }
  // `traceSeq` stays in the body, as `sealRow` includes it when it makes the hash; only the seal
  // itself is taken out.
  const { traceSeal: _, ...body } = row;
  try {
    if (sealHash(previous?.hash ?? "", seal.seq, body) === seal.hash) return null;
  } catch {
    // Nested too deeply to be sealed, so this program didn't write it.
  }
  return ["seal_mismatch"];
}
