/** What refused requests taught about each model, until the program ends. */
import { hasStatus } from "./modelServiceError.ts";
import { defaultMaxTokens } from "./requestBudget.ts";

export interface ModelLimits {
  /** How much of its window a model takes by our count, which is too low for some texts. */
  windowShare: number;
  /** An answer of so many tokens was refused. */
  refusedMaxTokens: number;
}

/** What is tried when a request didn't fit. A token holds little more than one letter where these form no words. */
const smallerShares = [3 / 4, 1 / 2, 1 / 4];
/** All other chats keep this much of the window, whatever one chat full of such letters taught. */
const minLearnedShare = 1 / 2;
const untaught: ModelLimits = { windowShare: 1, refusedMaxTokens: Number.POSITIVE_INFINITY };
const learned = new Map<string, ModelLimits>();

export function limitsOf(model: string): ModelLimits {
  return learned.get(model) ?? untaught;
}

export function learnLimits(model: string, limits: ModelLimits): void {
  learned.set(model, { ...limits, windowShare: Math.max(minLearnedShare, limits.windowShare) });
}

/** The limits that may explain why a request was refused, in the order to try them. */
export function suspectedLimits(
  error: unknown,
  { tokens, maxTokens, window }: { tokens: number; maxTokens: number; window: number },
  known: ModelLimits,
): ModelLimits[] {
  const shorter = smallerShares.filter((share) => tokens + maxTokens > window * share);
  const isTooMuchAsked = maxTokens > defaultMaxTokens && hasStatus(error, 400, 422);
  return [
    ...(hasStatus(error, 400, 413)
      ? shorter.map((share) => ({ ...known, windowShare: known.windowShare * share }))
      : []),
    ...(isTooMuchAsked ? [{ ...known, refusedMaxTokens: maxTokens }] : []),
  ];
}
