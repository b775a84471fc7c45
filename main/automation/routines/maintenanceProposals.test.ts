/*
 * Feeds small histories to maintenanceProposals and compares the complete list of questions, so
 * each row also shows that the other checks stay silent. The clock stands at day 100, and routines
 * are created on that day unless a row says otherwise, which keeps the dormancy check out of rows
 * about something else.
 */
import { expect, test } from "vitest";
import type { Routine } from "../../../common/routines/routine.ts";
import { maintenanceProposals, type SkillHistory } from "./maintenanceProposals.ts";
import { normalizeRoutine } from "./plan/routineRecords.ts";

const day = 86_400_000;
/**
 * The name serves as the id too, which is how fixtures and episodes for "it" find their routine.
 */
const routine = (name: string, fields: object = {}) =>
  normalizeRoutine({ name, createdAt: 100 * day, ...fields }) as Routine;
const steps = (...tools: string[]) => ({ steps: tools.map((tool) => ({ tool })) });
/**
 * Pinned at time 1, before the routine was last updated, as findRegressed requires of the cases it
 * counts.
 */
const negatives = (count: number) =>
  Array.from({ length: count }, (_, n) => ({
    fixtureId: `f${n}`,
    kind: "negative",
    skillId: "it",
    decisionId: `d${n}`,
    createdAt: 1,
  }));
const episodes = (count: number, effortClassEscalatedTo?: string) =>
  Array(count).fill({ skillId: "it", effortClassEscalatedTo });

// Several rows sit right at a limit: 2 corrections in 8 runs are exactly 25%, 7 runs are one too
// few whatever went wrong, and 6 escalations in 10 are exactly 60%. Created on day 39, a routine
// has been idle for 61 days, one more than is allowed.
test.each<[string, Partial<SkillHistory>, string[]]>([
  ["one in use", { routines: [routine("it")] }, []],
  [
    "one that was corrected often",
    { routines: [routine("it", { cleanRuns: 8 })], fixtures: negatives(2) },
    ["it was corrected on 25% of its 8 recorded runs; shall I drop it back to a candidate?"],
  ],
  ["too few runs", { routines: [routine("it", { cleanRuns: 7 })], fixtures: negatives(7) }, []],
  [
    "an edit that broke a case",
    {
      routines: [routine("it", { version: 2 })],
      fixtures: negatives(2),
      fixtureVerdicts: [
        { fixtureId: "f0", pass: false, reason: "no" },
        { fixtureId: "f1", pass: true, reason: "" },
      ],
    },
    [
      "1 pinned case stopped holding after it was edited to version 2; shall I show you the diff and revert it?",
    ],
  ],
  [
    "one that needs more room",
    { routines: [routine("it")], episodes: [...episodes(6, "investigate"), ...episodes(4)] },
    ["it escalates out of read on 60% of its runs; shall I declare it investigate instead?"],
  ],
  [
    "two that do the same",
    {
      routines: [routine("bb", steps("x", "y")), routine("aa", steps("x", "y")), routine("cc", steps("x"))],
    },
    ["aa and bb run the same tools in the same order; shall I merge them?"],
  ],
  [
    "one within another",
    {
      routines: [
        routine("long", steps("x", "y", "z")),
        routine("short", steps("x", "y")),
        routine("one", steps("x")),
      ],
    },
    ["short is the first 2 steps of long; shall I merge them?"],
  ],
  [
    "one never used",
    { routines: [routine("it", { createdAt: 39 * day })] },
    ["it has never fired in the 61 days since you made it; shall I archive it?"],
  ],
  [
    "one no longer used",
    { routines: [routine("it", { lastFiredAt: 0 })] },
    ["it has not fired in 100 days; shall I archive it?"],
  ],
])("%s", (_, history, sentences) => {
  // The row is spread last, so its routines replace the empty list.
  const proposals = maintenanceProposals({ routines: [], now: 100 * day, ...history });
  expect(proposals.map(({ sentence }) => sentence)).toEqual(sentences);
});
