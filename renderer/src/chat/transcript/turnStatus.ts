/** Whether a turn works or waits for the user, in words. */

export interface TurnStatus {
  text: string;
  blocked: boolean;
}

export function turnStatusLine(
  liveTurn: boolean,
  pending: number,
  waitedMs = 0,
  escalation: { reason: string } | null = null,
): TurnStatus | null {
  if (!liveTurn) return null;
  if (pending > 0) return { text: waitingText(waitedMs), blocked: true };
  return { text: escalation ? `Working… ${escalation.reason}` : "Working…", blocked: false };
}

export function waitingText(waitedMs: number): string {
  const minutes = Math.floor(Math.max(0, waitedMs) / 60_000);
  if (minutes === 0) return "Waiting for you — nothing runs until you choose";
  const hours = Math.floor(minutes / 60);
  const [count, unit] = hours > 0 ? [hours, "hour"] : [minutes, "minute"];
  return `Waiting for you for ${count} ${unit}${count === 1 ? "" : "s"} — nothing runs until you choose`;
}

export interface FollowScrollState {
  following: boolean;
  top: number;
}

const nearBottomPx = 32;

/** Whether the view goes on following the newest row after the user has scrolled. */
export function updateFollowScroll(
  { following, top }: FollowScrollState,
  { scrollTop, scrollHeight, clientHeight }: Pick<Element, "scrollTop" | "scrollHeight" | "clientHeight">,
): FollowScrollState {
  const isNearBottom = scrollHeight - scrollTop - clientHeight <= nearBottomPx;
  const wentUp = scrollTop < top - 1;
  return { following: isNearBottom || (following && !wentUp), top: scrollTop };
}

/** Brings the first card into view and its Run button under the keyboard. */
export function revealDecisionCard(card: HTMLElement | null): boolean {
  if (!card) return false;
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  card.scrollIntoView({ behavior: isCalm ? "instant" : "smooth", block: "center" });
  card.querySelector<HTMLElement>("[data-run]")?.focus({ preventScroll: true });
  return true;
}
