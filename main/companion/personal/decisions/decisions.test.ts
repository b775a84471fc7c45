/*
 * Checks how decisions are logged, learned from, replayed and held against fixtures. One set of
 * fields and one fixed time serve all tests, and a shared counter numbers the records, so that
 * each record differs from the others only in its id and in what a test changes. The log and the
 * fixture store write to temporary folders; learning and replaying get records built in memory.
 */
import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import type { TriageRule } from "../rules/triageRules.ts";
import type { TriageDecision } from "../triage/triageDecision.ts";
import {
  type DecisionFields,
  DecisionLog,
  type DecisionRecord,
  decisionContext,
  recentHistorySummary,
  type UserResponse,
} from "./decisionLog.ts";
import { applyBurstBackoff, learnedRuleProposals } from "./learnedRules.ts";
import { replayDecisions, replayFixtures } from "./replay.ts";
import { TriageFixtureStore } from "./triageFixtures.ts";

const hourMs = 3_600_000;
/**
 * Fixed, so that no result depends on the clock, and far enough from zero that a time thirty days
 * earlier, 720 hours, is still positive.
 */
const now = 2000 * hourMs;
/**
 * Class digest with urgency 40 is the starting point that the expected replay results below refer
 * to.
 */
const fields: DecisionFields = {
  eventId: "e",
  source: "github",
  actorId: "kim",
  kind: "pull_request.review_requested",
  actorRelationship: "teammate",
  class: "digest",
  urgency: 40,
  confidence: 0.5,
  rationale: "why",
  gateScore: 0.9,
  effortClassAssigned: "read",
  decidedBy: "model",
  context: decisionContext(now, 0),
};
/**
 * Also numbers the ids of the log in the first test, so no id comes twice in this file.
 */
let count = 0;
const record = (changes: Partial<DecisionRecord> = {}): DecisionRecord => ({
  ...fields,
  decisionId: `d${++count}`,
  ts: now,
  ...changes,
});

test("decisions are read with all that came of them, also behind a line that was torn off", () => {
  const folder = temporaryFolder();
  const log = new DecisionLog(folder, { id: () => `d${++count}` });
  const first = log.record(fields, { now });
  log.updateOutcome(first.decisionId, { deliveredAt: 5, userResponse: "none" });
  // The torn row has no line break at its end, and the outcome appended next must still be found.
  appendFileSync(join(folder, "decisions.jsonl"), '{"row":"deci');
  // The wrongly typed prepUsed is dropped while the response beside it is kept, so the expected
  // outcome has no prepUsed.
  log.updateOutcome(first.decisionId, { userResponse: "engaged", prepUsed: "yes" as never });
  log.updateOutcome("", { prepUsed: true });
  log.record(fields, { now: now + 1 });
  // A second log on the same folder shows that the rows come from the file and not from memory.
  expect(new DecisionLog(folder).readDecisions({ limit: 2 })).toEqual([
    { ...first, outcome: { deliveredAt: 5, userResponse: "engaged" } },
    expect.objectContaining({ ts: now + 1 }),
  ]);
});

test("the last thirty days count", () => {
  const month = 30 * 24 * hourMs;
  // The first record lies exactly on the edge and counts, the second is a millisecond too old, and
  // the third counts for the source but not for the actor.
  const records = [
    record({ ts: now - month }),
    record({ ts: now - month - 1 }),
    record({ actorId: "other" }),
  ];
  const history = recentHistorySummary(records, { source: "github", actorId: "kim", now });
  expect(history).toEqual({ actorEvents: 1, sourceEvents: 2 });
});

// Three interrupts are enough for a proposal but one short of a burst. In the second case four
// would be a burst, but the engaged one prevents both. In the last nobody answered, which proves
// nothing about the rule yet still makes a burst.
test.each([
  ["interrupts that nobody wanted", "interrupt", "dismissed dismissed ignored", ["learned:down"], 0],
  ["unless one was welcome", "interrupt", "dismissed dismissed ignored engaged", [], 0],
  ["what was held back and wanted", "digest", "engaged engaged engaged none", ["learned:up"], 0],
  ["too many at once", "interrupt", "none none none none", [], 1],
] as const)("learning from %s", (_, verdict, responses, proposals, backoffs) => {
  const records = responses
    .split(" ")
    .map((userResponse) =>
      record({ class: verdict, outcome: { userResponse: userResponse as UserResponse } }),
    );
  const learned = learnedRuleProposals(records, now);
  const key = "github|pull_request.review_requested|teammate";
  expect(learned.proposals.map(({ id }) => id)).toEqual(proposals.map((id) => `${id}:${key}`));
  expect(learned.backoffs).toHaveLength(backoffs);
  const interrupt = { class: "interrupt" } as TriageDecision;
  // The backoff runs four hours from the latest interrupt, here now, and its end is excluded: held
  // at three hours, free again at four.
  const later = (hours: number) =>
    applyBurstBackoff(interrupt, learned.backoffs, key, now + hours * hourMs).class;
  expect([later(3), later(4)]).toEqual([backoffs > 0 ? "digest" : "interrupt", "interrupt"]);
});

/**
 * The empty pattern names no field, and each case below expects the rule to match.
 */
const silencing: TriageRule = {
  id: "r",
  tier: "stated",
  origin: "user",
  pattern: {},
  effect: { classOverride: "silent" },
  createdAt: 0,
  updatedAt: 0,
};

// The second case was silent before, so only its urgency is reported as changed. In the third the
// gate ends the replay, so no line about triage or the rule's effect follows.
test.each([
  [
    "a new rule",
    {},
    "silent 40",
    [
      "rules matched: r",
      "triage: model-decided record carried forward (no triage function supplied)",
      "rule effect: class → silent",
      "class digest → silent",
    ],
  ],
  [
    "a judgement that wasn't one",
    { decidedBy: "fallback", class: "silent" },
    "silent 90",
    ["rules matched: r", "triage: fallback tier recomputed", "urgency 40 → 90"],
  ],
  [
    "what wouldn't pass the gate",
    { kind: "pull_request.updated", actorRelationship: "bot" },
    "silent 0",
    ["rules matched: r", "gate: dropped before triage — bot actor"],
  ],
] as const)("replaying %s", (_, changes, would, reasons) => {
  // The limit leaves only the second record to be replayed.
  const [result] = replayDecisions({ records: [record(), record(changes)], rules: [silencing], limit: 1 });
  expect(`${result?.would.class} ${result?.would.urgency}`).toBe(would);
  expect(result).toMatchObject({ changed: true, reasons });
});

test("fixtures say how decisions should come out", () => {
  const store = new TriageFixtureStore(temporaryFolder());
  // No rules are given to the replay, so it stays at digest 40 and each fixture differs only in
  // what it expects.
  const records = [record()];
  const decisionId = records[0]?.decisionId ?? "";
  const add = (expected: object, id = decisionId) =>
    store.addFixture({ kind: "expected", decisionId: id, eventId: "e", expected: expected as never });
  add({ class: "digest", urgencyMin: 50 });
  // Bounds in the wrong order are swapped to 20..80, and the text "50" below is dropped, which
  // leaves that fixture without a bound.
  add({ class: "digest", urgencyMin: 80, urgencyMax: 20 });
  add({ class: "digest", urgencyMin: "50" });
  add({ class: "silent" });
  const { fixtureId } = add({}, "gone");
  const fixtures = store.list();
  expect(replayFixtures({ records, fixtures }).map(({ pass, reason }) => `${pass}: ${reason}`)).toEqual([
    "false: urgency 40 below the floor 50",
    "true: replay gives digest 40 within 20..80",
    "true: replay gives digest 40",
    "false: class silent expected, replay gives digest",
    "false: no decision gone among the 1 record replayed",
  ]);
  // The second removal finds nothing to remove, and four of the five fixtures are left.
  expect([store.removeFixture(fixtureId), store.removeFixture(fixtureId)]).toEqual([true, false]);
  expect(store.list()).toHaveLength(4);
});
