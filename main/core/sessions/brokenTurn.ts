/** The last word of a turn that ended with the program: nobody could write it then. */
import type { SessionRow, StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { elideShort, joinPromptParts } from "../../../common/text/text.ts";
import { type LedgerEntry, stoppedTurnLedger } from "./stoppedTurnLedger.ts";

const maxCallsNamed = 20;

/** The answer that the last turn of a log lacks; null when it has one, or another end. */
export function brokenTurnAnswer(rows: readonly StoredEvent[]): SessionRow<"assistant_done"> | null {
  const turn = rows.slice(rows.findLastIndex(({ type }) => type === "user_prompt"));
  if (turn[0]?.type !== "user_prompt") return null;
  if (turn.some(({ type }) => type === "assistant_done" || type === "error")) return null;
  const { completed, unknown } = stoppedTurnLedger(turn);
  const text = joinPromptParts(
    "This turn was broken off when Mivo ended.",
    callList("Run by then:", completed),
    callList("Begun, and perhaps done in part:", unknown),
  );
  return { type: "assistant_done", text, stopped: true };
}

/** The newest calls, which say most about where to go on. */
function callList(head: string, calls: readonly LedgerEntry[]): string {
  if (calls.length === 0) return "";
  const named = calls
    .slice(-maxCallsNamed)
    .map(({ label, ok }) => `- ${elideShort(label)}${ok === false ? " (failed)" : ""}`);
  const others = calls.length - named.length;
  return [head, ...(others > 0 ? [`- ${others} more`] : []), ...named].join("\n");
}
