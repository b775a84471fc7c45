/** How long a turn may run and how much the model may write in it. */

import { isCount } from "../../../common/records.ts";
import type { UsageRecord } from "../../../common/sessions/chatMessage.ts";
import { contextWindow } from "../../core/model/contextWindow.ts";
import type { Stall } from "./turnSteps.ts";

export interface TurnBudget {
  maxWallClockMs: number;
  /** Tokens that the model may generate. */
  tokenBudget: number;
  /**
   * Reserves are held back from the limits: with the defaults a turn counts as out of time at
   * 290,000 ms, not 300,000.
   */
  wallClockReserveMs: number;
  tokenReserve: number;
}

/** Why a turn ended without an answer. */
export type TurnExhaustion =
  | { kind: "wall_clock"; elapsedMs: number; limitMs: number; reserveMs: number }
  | { kind: "tokens"; committedTokens: number; budget: number; reserveTokens: number }
  | { kind: "rounds"; maxRounds: number }
  | { kind: "progress"; stall: Stall };

/**
 * Zero falls back to the default, since a limit of nothing would end every turn at once. The lower
 * bound of 1 keeps a fraction such as 0.5 from being floored to 0.
 */
const limit = (value: unknown, fallback: number) =>
  isCount(value) && value > 0 ? Math.max(1, Math.floor(value)) : fallback;
/**
 * Unlike a limit, a reserve may be 0, which lets the turn use its whole budget.
 */
const reserve = (value: unknown, fallback: number) => (isCount(value) ? Math.floor(value) : fallback);

export function turnBudget(given: Partial<TurnBudget> = {}): TurnBudget {
  return {
    maxWallClockMs: limit(given.maxWallClockMs, 300_000),
    tokenBudget: limit(given.tokenBudget, contextWindow()),
    wallClockReserveMs: reserve(given.wallClockReserveMs, 10_000),
    tokenReserve: reserve(given.tokenReserve, 2048),
  };
}

export function checkTurnBudget({
  elapsedMs,
  committedTokens,
  budget,
}: {
  elapsedMs: number;
  committedTokens: number | null;
  budget: TurnBudget;
}): TurnExhaustion | null {
  // A time that isn't finite counts as 0, because a comparison with NaN would be false in any case
  // and Infinity would end the turn.
  const elapsed = Number.isFinite(elapsedMs) ? Math.max(0, elapsedMs) : 0;
  const { maxWallClockMs, wallClockReserveMs, tokenBudget, tokenReserve } = budget;
  // A reserve as large as the limit brings the threshold to 0, and the turn is exhausted at the
  // first check. Time is tested before tokens, so a turn that is out of both is reported as
  // "wall_clock".
  if (elapsed >= Math.max(0, maxWallClockMs - wallClockReserveMs)) {
    return {
      kind: "wall_clock",
      elapsedMs: elapsed,
      limitMs: maxWallClockMs,
      reserveMs: wallClockReserveMs,
    };
  }
  if (committedTokens !== null && committedTokens >= Math.max(0, tokenBudget - tokenReserve)) {
    return { kind: "tokens", committedTokens, budget: tokenBudget, reserveTokens: tokenReserve };
  }
  return null;
}

/**
 * Takes the most exact figure there is: the completion count, else the total less the prompt (900
 * - 700 gives 200), else the total alone, which may include the prompt and so overstate what was
 * generated.
 */
export function generatedTokens({ completionTokens, totalTokens, promptTokens }: UsageRecord): number | null {
  const count = (value: number | null) => (isCount(value) ? value : null);
  if (count(completionTokens) !== null) return completionTokens;
  if (totalTokens !== null && promptTokens !== null) return count(totalTokens - promptTokens);
  return count(totalTokens);
}

/** Null until the service reports usage, so that one that never does can't end a turn by tokens. */
export function addGeneratedTokens(
  committed: number | null,
  usage: UsageRecord | null | undefined,
): number | null {
  const generated = usage?.reported ? generatedTokens(usage) : null;
  // Usage that can't be read leaves the sum as it was. Starting from null, replies of 200, unknown
  // and 50 tokens give 200, 200 and 250.
  return generated === null ? committed : (committed ?? 0) + generated;
}
