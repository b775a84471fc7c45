/** Seals each row of a session's log together with the one before it, so that a changed log can be told. */
import { createHash } from "node:crypto";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { canonicalJson } from "../../../../common/text/canonicalJson.ts";

export const sealVersion = 1;

/** Where a chain stands: the last sealed row. */
export interface ChainHead {
  seq: number;
  hash: string;
}

/** The seal of a row that holds its `traceSeq`, after a row with the given seal; none is the empty text. */
export function sealHash(previousSeal: string, seq: number, body: object): string {
  return createHash("sha256")
    .update([sealVersion, previousSeal, seq, canonicalJson(body)].join("\n"))
    .digest("hex");
}

export function sealRow(row: StoredEvent, head: ChainHead | null): { row: StoredEvent; head: ChainHead } {
  const seq = head ? head.seq + 1 : 0;
  // The seal covers what the log will hold: a date is a text there, and a function is nothing.
  const { traceSeal: _, ...rest } = JSON.parse(JSON.stringify(row)) as StoredEvent;
  const body = { ...rest, traceSeq: seq };
  const hash = sealHash(head?.hash ?? "", seq, body);
  return { row: { ...body, traceSeal: hash } as StoredEvent, head: { seq, hash } };
}

/** The seal that a stored row carries, or null. */
export function readSeal({ traceSeq, traceSeal }: Record<string, unknown>): ChainHead | null {
  const isSealed =
    Number.isInteger(traceSeq) && (traceSeq as number) >= 0 && typeof traceSeal === "string" && traceSeal;
  return isSealed ? { seq: traceSeq as number, hash: traceSeal } : null;
}
