/** What refused requests taught about each model, until the program ends. */
import { hasStatus } from "./modelServiceError.ts";
import { defaultMaxTokens } from "./requestBudget.ts";

export interface ModelLimits {
  /** How much of its window a model takes by our count, which is too low for some texts. */
  windowShare: number;
  /** An answer of so many tokens was refused. */
  refusedMaxTokens: number;
}

const fullShare = 3 / 4;
const untaught: ModelLimits = { windowShare: 1, refusedMaxTokens: Number.POSITIVE_INFINITY };
const learned = new Map<string, ModelLimits>();

export function limitsOf(model: string): ModelLimits {
  return learned.get(model) ?? untaught;
}

export function learnLimits(model: string, limits: ModelLimits): void {
  learned.set(model, limits);
}

/** The limits that may explain why a request was refused, in the order to try them. */
export function suspectedLimits(
  error: unknown,
  { tokens, maxTokens, window }: { tokens: number; maxTokens: number; window: number },
  known: ModelLimits,
): ModelLimits[] {
  const isFull = tokens + maxTokens > window * fullShare;
  const isTooFull = isFull && hasStatus(error, 400, 413);
  const isTooMuchAsked = maxTokens > defaultMaxTokens && hasStatus(error, 400, 422);
  return [
    ...(isTooFull ? [{ ...known, windowShare: known.windowShare * fullShare }] : []),
    ...(isTooMuchAsked ? [{ ...known, refusedMaxTokens: maxTokens }] : []),
  ];
}
