/** Runs turns at an effort class. Every turn of the program goes through here. */
import type { EffortClass } from "../../../common/sessions/effortClass.ts";
import { type EffortEscalation, effortBudget, effortEscalation } from "../state/effortClasses.ts";
import type { TurnRequest, TurnResult } from "../state/turnRequest.ts";
import { runTurn } from "./turnLoop.ts";

export async function runTurnAtEffort(request: TurnRequest): Promise<TurnResult> {
  const { effortClass, maxRounds, resourceBudget } = request;
  // Without a class the request goes on unchanged. This function hands itself on as the runner, so
  // that turns started from within the turn get their budgets by class as well.
  if (!effortClass) return runTurn(request, runTurnAtEffort);
  const budget = effortBudget(effortClass, maxRounds);
  // What the request sets itself wins over the class: the budget's maxRounds is used where none is
  // given (a 0 is kept), and its wall clock stands before the spread, so that a maxWallClockMs in
  // resourceBudget replaces it.
  const atEffort: TurnRequest = {
    ...request,
    maxRounds: maxRounds ?? budget.maxRounds,
    resourceBudget: { maxWallClockMs: budget.wallClockMs, ...resourceBudget },
  };
  return { ...(await runTurn(atEffort, runTurnAtEffort)), effortClassAssigned: effortClass };
}

export interface EscalationOptions<Request> {
  run: (request: Request & { effortClass: EffortClass; maxRounds: number }) => Promise<TurnResult>;
  settingsRoundBudget: number;
  onEscalation?: (escalation: EffortEscalation, from: EffortClass) => void;
}

/** A turn that ran out of room is run once more at the next class. */
export async function runWithEffortEscalation<Request extends object>(
  request: Request,
  effortClass: EffortClass,
  { run, settingsRoundBudget, onEscalation }: EscalationOptions<Request>,
): Promise<TurnResult> {
  // Both runs start from the same request. Class and rounds come after the spread, so values of
  // those names in the request are overwritten.
  const runAt = (effort: EffortClass) =>
    run({
      ...request,
      effortClass: effort,
      maxRounds: effortBudget(effort, settingsRoundBudget).maxRounds,
    });
  const first = await runAt(effortClass);
  // A stopped turn is handed back as it is: running it again would undo the stop.
  const escalation = first.stopped ? null : effortEscalation(first, effortClass);
  if (!escalation) return { ...first, effortClassAssigned: effortClass };
  try {
    onEscalation?.(escalation, effortClass);
  } catch {
    // Whoever only wants to know must not end the turn.
  }
  // The second result replaces the first and isn't checked for escalation, so there are two runs
  // at most. The classes stand after the spread because the second run may report the higher class
  // as its assigned one, and the first must stay on record.
  return {
    ...(await runAt(escalation.to)),
    effortClassAssigned: effortClass,
    effortClassEscalatedTo: escalation.to,
    escalationReason: escalation.reason,
  };
}

/**
 * Optional fields are left out rather than set to undefined. After an escalation the result holds
 * the second run's rounds, so roundsUsed doesn't include those of the first.
 */
export interface EffortMetadata {
  effortClassAssigned: EffortClass;
  effortClassEscalatedTo?: EffortClass;
  escalationReason?: string;
  roundsUsed?: number;
  wallClockMs?: number;
}

/** What memory keeps of it. */
export function effortMetadata(result: TurnResult, wallClockMs?: number): EffortMetadata | null {
  const { effortClassAssigned, effortClassEscalatedTo, escalationReason, rounds } = result;
  // A result without a class has nothing to keep. Below, rounds and wallClockMs are compared with
  // undefined, not tested for truth, so that a 0 is still kept.
  if (!effortClassAssigned) return null;
  return {
    effortClassAssigned,
    ...(effortClassEscalatedTo && { effortClassEscalatedTo }),
    ...(escalationReason && { escalationReason }),
    ...(rounds !== undefined && { roundsUsed: rounds }),
    ...(wallClockMs !== undefined && { wallClockMs }),
  };
}
