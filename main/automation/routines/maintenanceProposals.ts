/** Looks at how routines have fared, and asks the user what is to become of those that no longer serve. */
import type { Routine } from "../../../common/routines/routine.ts";
import type { EffortClass } from "../../../common/sessions/effortClass.ts";
import { isEffortClass } from "../../turn/state/effortClasses.ts";

export interface MaintenanceProposal {
  kind: "correction-rate" | "post-edit-regression" | "escalation" | "overlap" | "dormancy";
  /**
   * Made of the kind and the ids alone, so the same finding keeps its id while the counts in its
   * evidence change, as in maintenance:overlap:aa+bb.
   */
  proposalId: string;
  skillId: string;
  evidence: string[];
  /** A question for the user. */
  sentence: string;
}

export interface SkillHistory {
  routines: readonly Routine[];
  /** Those that were made with a skill name it as their `skillId`. */
  decisions?: readonly object[];
  /** Decisions that were pinned down, as right or as wrong. */
  fixtures?: readonly {
    fixtureId: string;
    kind: string;
    skillId?: string;
    decisionId: string;
    createdAt: number;
  }[];
  fixtureVerdicts?: readonly { fixtureId: string; pass: boolean; reason: string }[];
  /** What memory keeps of turns. */
  episodes?: readonly { skillId?: unknown; effortClassEscalatedTo?: unknown }[];
  /**
   * In milliseconds, like the times it is compared with. Being passed in, it makes the outcome
   * depend on the history alone.
   */
  now: number;
}

interface Finding {
  /** The first is the one that it is about. */
  about: readonly [Routine, ...Routine[]];
  evidence: string[];
  sentence: string;
}

const dayMs = 86_400_000;
/**
 * Exactly 60 days is not yet dormant; it takes more.
 */
const dormantMs = 60 * dayMs;
/**
 * With fewer runs a share says little: one bad run out of two would already be half. Holds for
 * corrections and escalations alike.
 */
const minRuns = 8;
const correctedShare = 0.25;
const escalatedShare = 0.6;

/**
 * The record type demands a check for each kind, and the order here is the order in which the user
 * gets the questions.
 */
const checks: Readonly<Record<MaintenanceProposal["kind"], (history: SkillHistory) => Finding[]>> = {
  "correction-rate": findCorrected,
  "post-edit-regression": findRegressed,
  escalation: findEscalating,
  overlap: findOverlaps,
  dormancy: findDormant,
};

export function maintenanceProposals(history: SkillHistory): MaintenanceProposal[] {
  return Object.entries(checks).flatMap(([name, find]) =>
    find(history).map(({ about, evidence, sentence }) => {
      // Object.entries gives the keys as plain strings, though they are just the kinds above.
      const kind = name as MaintenanceProposal["kind"];
      const proposalId = `maintenance:${kind}:${about.map(({ id }) => id).join("+")}`;
      return { kind, proposalId, skillId: about[0].id, evidence, sentence };
    }),
  );
}

/**
 * Asks about a routine when its negative fixtures make up at least a quarter of its runs, as with
 * 2 in 8.
 */
function findCorrected(history: SkillHistory): Finding[] {
  return history.routines.flatMap((routine) => {
    const { id, name } = routine;
    const negatives = (history.fixtures ?? []).filter(
      ({ skillId, kind }) => skillId === id && kind === "negative",
    );
    const fired = firedCount(routine, history);
    const share = negatives.length / fired.count;
    // The minimum also catches a count of zero, for which the share would be infinite or not a
    // number.
    if (negatives.length === 0 || fired.count < minRuns || share < correctedShare) return [];
    const evidence = [
      fired.evidence,
      `${negatives.length} counter-examples filed against it`,
      ...negatives.map(
        ({ fixtureId, decisionId }) => `negative fixture ${fixtureId} on decision ${decisionId}`,
      ),
    ];
    const sentence = `${name} was corrected on ${percent(share)} of its ${fired.count} recorded runs; shall I drop it back to a candidate?`;
    return [{ about: [routine], evidence, sentence }];
  });
}

/**
 * Estimates how often a routine ran, along with a line saying what the number rests on. Given
 * episodes, 3 decisions and 5 episodes make 8.
 */
function firedCount({ id, cleanRuns }: Routine, { decisions = [], episodes }: SkillHistory) {
  const decided = decisions.filter((decision) => "skillId" in decision && decision.skillId === id).length;
  // An empty list counts as supplied, so clean runs are then not considered.
  if (episodes) {
    const count = decided + episodes.filter(({ skillId }) => skillId === id).length;
    return { count, evidence: `${count} fires counted from skill-stamped runs` };
  }
  // The larger and not the sum, so that a run standing in both isn't counted twice.
  const count = Math.max(decided, cleanRuns);
  const evidence = `${count} fires, a lower bound from clean runs since the last failure — no episode stamps were supplied`;
  return { count, evidence };
}

/**
 * Asks about an edit after which older fixtures fail. Right and wrong decisions both count here,
 * unlike in findCorrected.
 */
function findRegressed({ routines, fixtures = [], fixtureVerdicts = [] }: SkillHistory): Finding[] {
  return routines.flatMap((routine) => {
    const { id, name, version, updatedAt } = routine;
    // A case pinned at or after the last update can't show that the update broke it.
    const older = fixtures.filter(({ skillId, createdAt }) => skillId === id && createdAt < updatedAt);
    const failing = fixtureVerdicts.filter(
      ({ fixtureId, pass }) => !pass && older.some((fixture) => fixture.fixtureId === fixtureId),
    );
    // Version 1 has not been edited, so there is nothing to revert to.
    if (version <= 1 || failing.length === 0) return [];
    const evidence = [
      `at version ${version}, written after these fixtures were pinned`,
      ...failing.map(({ fixtureId, reason }) => `${fixtureId} fails: ${reason}`),
    ];
    const cases = failing.length === 1 ? "case" : "cases";
    const sentence = `${failing.length} pinned ${cases} stopped holding after ${name} was edited to version ${version}; shall I show you the diff and revert it?`;
    return [{ about: [routine], evidence, sentence }];
  });
}

/**
 * Where to go when no escalated run names a known class; from investigate there is no further
 * step.
 */
const nextEffort: Readonly<Record<EffortClass, EffortClass | null>> = {
  reflex: "read",
  read: "investigate",
  investigate: null,
};

function findEscalating({ routines, episodes = [] }: SkillHistory): Finding[] {
  return routines.flatMap((routine) => {
    const { id, name, effortClass } = routine;
    const runs = episodes.filter(({ skillId }) => skillId === id);
    // Whatever is set counts as an escalation, even when it isn't a known class; such values raise
    // the share but can't become the target.
    const targets = runs.map((run) => run.effortClassEscalatedTo).filter((target) => target);
    const share = targets.length / runs.length;
    // Without runs the share is 0 / 0 and compares as false, so it is the minimum that ends the
    // case.
    if (runs.length < minRuns || share < escalatedShare) return [];
    const target = mostFrequent(targets.filter(isEffortClass)) ?? nextEffort[effortClass];
    // No question when there is nowhere to go, or when the runs point to the class already
    // declared.
    if (!target || target === effortClass) return [];
    const evidence = [
      `${targets.length} of ${runs.length} stamped runs escalated`,
      `declared ${effortClass}, escalating to ${target}`,
    ];
    const sentence = `${name} escalates out of ${effortClass} on ${percent(share)} of its runs; shall I declare it ${target} instead?`;
    return [{ about: [routine], evidence, sentence }];
  });
}

/** Of those named equally often, the first. */
function mostFrequent<Value>(values: readonly Value[]): Value | undefined {
  // A Map keeps the order of first appearance and toSorted is stable, which together let the first
  // win a tie. An empty list gives undefined.
  const counts = new Map<Value, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].toSorted(([, one], [, other]) => other - one)[0]?.[0];
}

/**
 * Compares the tools of each pair of routines, step by step, and reports pairs where one list
 * begins with all of the other. Arguments play no part.
 */
function findOverlaps({ routines }: SkillHistory): Finding[] {
  // A single step would be the beginning of far too many others. Sorting by id makes pairs, and
  // with them the proposal ids, independent of the order given.
  const sorted = routines
    .filter(({ steps }) => steps.length >= 2)
    .toSorted((one, other) => (one.id < other.id ? -1 : 1));
  return sorted.flatMap((one, index) =>
    sorted.slice(index + 1).flatMap((other) => {
      // Of two equally long ones, the one with the lower id counts as short and is named first.
      const [short, long] = one.steps.length <= other.steps.length ? [one, other] : [other, one];
      const { length } = short.steps;
      // Goes only through the shorter list, so further steps of the longer one don't matter: x, y
      // matches x, y, z but not x, z.
      if (short.steps.some(({ tool }, at) => tool !== long.steps[at]?.tool)) return [];
      const isSame = length === long.steps.length;
      const line = ({ name, steps }: Routine) => `${name}: ${steps.map(({ tool }) => tool).join(" → ")}`;
      const evidence = [
        line(short),
        line(long),
        isSame ? "identical tool sequences" : "one tool sequence is a prefix of the other",
      ];
      const sentence = isSame
        ? `${short.name} and ${long.name} run the same tools in the same order; shall I merge them?`
        : `${short.name} is the first ${length} steps of ${long.name}; shall I merge them?`;
      return [{ about: [short, long] as const, evidence, sentence }];
    }),
  );
}

/**
 * A routine that never ran is measured from its creation, so a new one gets the same 60 days.
 */
function findDormant({ routines, now }: SkillHistory): Finding[] {
  return routines.flatMap((routine) => {
    const { name, lastFiredAt, createdAt } = routine;
    const idleMs = now - (lastFiredAt ?? createdAt);
    if (idleMs <= dormantMs) return [];
    // Rounded down: 61 and a half days idle are reported as 61.
    const days = Math.floor(idleMs / dayMs);
    // Compared with undefined because a time of 0 is still a time at which it fired.
    const hasFired = lastFiredAt !== undefined;
    const evidence = [
      hasFired ? `last fired ${days} days ago` : `never fired; created ${days} days ago`,
      "dormant past 60 days",
    ];
    const sentence = hasFired
      ? `${name} has not fired in ${days} days; shall I archive it?`
      : `${name} has never fired in the ${days} days since you made it; shall I archive it?`;
    return [{ about: [routine], evidence, sentence }];
  });
}

/**
 * Rounds to whole percents for the sentence only, so 3 of 8 reads as 38%; the limits are checked
 * against the exact share.
 */
function percent(share: number): string {
  return `${Math.round(share * 100)}%`;
}
