/** What a turn did, call by call, and when it only repeats itself. */

export interface TurnStep {
  tool: string;
  summary: string;
  outcome: "ok" | "failed" | "denied" | "unavailable" | "reported";
}

export interface Stall {
  kind: "repeated_step";
  count: number;
  step: TurnStep;
}

const repeatedStepLimit = 3;

/** The same unsuccessful call again and again at the end of a turn. */
export function findStall(
  steps: readonly TurnStep[],
  { repeatedLimit }: { repeatedLimit?: number } = {},
): Stall | null {
  const limit =
    repeatedLimit !== undefined && Number.isFinite(repeatedLimit) && repeatedLimit >= 1
      ? Math.floor(repeatedLimit)
      : repeatedStepLimit;
  const last = steps.at(-1);
  if (!last || last.outcome === "ok") return null;
  const different = steps.findLastIndex(
    ({ tool, summary, outcome }) =>
      tool !== last.tool || summary !== last.summary || outcome !== last.outcome,
  );
  const count = steps.length - 1 - different;
  return count >= limit ? { kind: "repeated_step", count, step: last } : null;
}
