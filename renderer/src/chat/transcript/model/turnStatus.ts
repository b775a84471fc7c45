/** Whether a turn works or waits for the user, in words. */
import { countOf } from "../../../../../common/text/text.ts";

export type TurnPhase = "idle" | "working" | "blocked";

/** A turn that asks the user stands still until they have decided. */
export function turnPhase(liveTurn: boolean, pending: number): TurnPhase {
  if (!liveTurn) return "idle";
  return pending > 0 ? "blocked" : "working";
}

export interface TurnStatus {
  text: string;
  blocked: boolean;
}

/**
 * Null means that there is no line to show. The escalation's reason appears only while the turn
 * works; a blocked turn shows the wait instead.
 */
export function turnStatusLine(
  liveTurn: boolean,
  pending: number,
  waitedMs = 0,
  escalation: { reason: string } | null = null,
): TurnStatus | null {
  const phase = turnPhase(liveTurn, pending);
  if (phase === "idle") return null;
  if (phase === "blocked") return { text: waitingText(waitedMs), blocked: true };
  return { text: escalation ? `Working… ${escalation.reason}` : "Working…", blocked: false };
}

export function waitingText(waitedMs: number): string {
  // A negative wait counts as none, and under a minute no time is named.
  const minutes = Math.floor(Math.max(0, waitedMs) / 60_000);
  if (minutes === 0) return "Waiting for you — nothing runs until you choose";
  const hours = Math.floor(minutes / 60);
  // Only the larger unit is named, rounded down: 59 minutes stay minutes, and 90 minutes read as
  // one hour.
  const waited = hours > 0 ? countOf(hours, "hour") : countOf(minutes, "minute");
  return `Waiting for you for ${waited} — nothing runs until you choose`;
}
