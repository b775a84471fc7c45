/** Three sizes of a turn. A small one that runs out of room is tried once more at the next size. */
import type { EffortClass } from "../../../common/sessions/effortClass.ts";
import { countOf } from "../../../common/text/text.ts";
import { clampRoundBudget } from "../../core/settings/settingValues.ts";

interface EffortRules {
  maxRounds: number;
  wallClockMs: number;
  allowDelegation: boolean;
  /** The class at which a turn that ran out of room is tried again. */
  escalatesTo: EffortClass | null;
}

/**
 * The classes form a chain from reflex to read to investigate, which ends in null. A new class
 * must not point back to an earlier one, or a turn that keeps running out could be handed round
 * without end.
 */
const effortClasses: Record<EffortClass, EffortRules> = {
  reflex: {
    maxRounds: 1,
    wallClockMs: 15_000,
    allowDelegation: false,
    escalatesTo: "read",
  },
  read: {
    maxRounds: 4,
    wallClockMs: 30_000,
    allowDelegation: false,
    escalatesTo: "investigate",
  },
  investigate: {
    maxRounds: 16,
    wallClockMs: 300_000,
    allowDelegation: true,
    escalatesTo: null,
  },
};

export interface EffortEscalation {
  to: EffortClass;
  reason: string;
}

/**
 * Only own keys count, so a string like "toString" is not taken for a class.
 */
export function isEffortClass(value: unknown): value is EffortClass {
  return typeof value === "string" && Object.hasOwn(effortClasses, value);
}

export function effortBudget(effort: EffortClass, roundBudget: unknown) {
  const { escalatesTo, ...rules } = effortClasses[effort];
  const rounds = clampRoundBudget(roundBudget);
  // For investigate the clamped setting replaces the 16 in the table. For the smaller classes it
  // can only lower the limit: read gets 2 rounds when the clamped setting is 2, but stays at 4
  // when it is 10.
  const maxRounds = effort === "investigate" ? rounds : Math.min(rules.maxRounds, rounds);
  return { ...rules, maxRounds, allowEscalation: escalatesTo !== null };
}

export function effortAllowsDelegation(effort: EffortClass): boolean {
  return effortClasses[effort].allowDelegation;
}

export function effortEscalation(
  { truncated, rounds }: { truncated?: boolean; rounds?: number },
  effort: EffortClass,
): EffortEscalation | null {
  const { escalatesTo } = effortClasses[effort];
  // Only an explicit `true` escalates; a result without the field counts as finished. The largest
  // class has nowhere to go and gives null as well.
  if (!escalatesTo || truncated !== true) return null;
  // An unknown number of rounds is left out of the reason: "read budget exhausted; handing up to
  // investigate".
  const after = rounds === undefined ? "" : ` after ${countOf(rounds, "round")}`;
  return { to: escalatesTo, reason: `${effort} budget exhausted${after}; handing up to ${escalatesTo}` };
}
