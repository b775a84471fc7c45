/*
 * Runs the rule store against real files in a temporary folder and checks which rules win, which
 * are refused and what survives a restart. Each test gets its own folder and retention policy, and
 * opens stores on them as often as it needs; a second store on the same folder stands for the
 * program started again. Numbered ids and given times make the expected order exact. One test
 * needs no store and checks the effect on urgency directly.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";
import { type EventEnvelope, normalizeEventEnvelope } from "../events/eventEnvelope.ts";
import { type RuleCandidate, TriageRuleStore } from "./triageRuleStore.ts";
import { applyRuleEffect } from "./triageRules.ts";

const raw = {
  eventId: "e",
  source: "github",
  kind: "pull_request.updated",
  actor: { relationship: "teammate" },
};
const event = normalizeEventEnvelope(raw, () => 1) as EventEnvelope;
/**
 * Sets urgency alone, so a class from a weaker rule can still come through beside it.
 */
const stated: RuleCandidate = {
  tier: "stated",
  origin: "user",
  pattern: { kind: "pull_request.updated" },
  effect: { urgencyCeil: 30 },
};
/**
 * Names two fields where the stated rule names one. It is the more particular of the two and still
 * has to lose, as the tier is compared first.
 */
const learned: RuleCandidate = {
  tier: "learned",
  origin: "inferred",
  pattern: { source: "github", kind: "pull_request.updated" },
  effect: { classOverride: "silent", urgencyCeil: 80 },
};

function newStore(days = 30) {
  const folder = temporaryFolder();
  const retentionPolicy = new RetentionPolicy(days);
  // Shared by all stores of one folder, so ids go on counting after a restart instead of beginning
  // at r1 again.
  let count = 0;
  const start = () => new TriageRuleStore(folder, { retentionPolicy, id: () => `r${++count}` });
  return { folder, retentionPolicy, start, file: join(folder, "rules.json") };
}

test("what the user stated wins, field by field, also after a restart", () => {
  const { start } = newStore();
  const store = start();
  store.addRule(learned, { now: 1 });
  store.addRule(stated, { now: 2 });
  // Matches no GitHub event: it must appear in the rendered list but not among the matched rules.
  store.addRule({ ...stated, pattern: { source: "slack" } }, { now: 3 });
  const { matched, effect } = start().resolveRules(event);
  expect(matched.map(({ id }) => id)).toEqual(["r2", "r1"]);
  // The stated ceiling of 30 beats the learned 80, while "silent" stays because the stated rule
  // sets no class.
  expect(effect).toEqual({ classOverride: "silent", urgencyCeil: 30 });
  expect(start().render()).toBe(
    [
      "stated (2)",
      "  r2 [user] kind=pull_request.updated -> urgency<=30",
      "  r3 [user] source=slack -> urgency<=30",
      "confirmed (0)",
      "  (none)",
      "learned (1)",
      "  r1 [inferred] kind=pull_request.updated, source=github -> class=silent, urgency<=80",
    ].join("\n"),
  );
});

test("what was inferred can't stand in the way of the user, until they agree to it", () => {
  const { start } = newStore();
  const store = start();
  store.addRule({ ...stated, pattern: { source: "github", kind: "pull_request.updated" } });
  // Same pattern as the stated rule r1, so it is refused. The empty pattern further down is a
  // different one and is let in.
  expect(store.addRule(learned)).toMatchObject({ reason: "shadows-stated-rule", conflictingRuleId: "r1" });
  expect(store.addRule({ ...learned, pattern: {}, effect: {} })).toMatchObject({ reason: "empty-effect" });
  store.addRule({ ...learned, id: "l", pattern: {} });
  expect(store.confirmRule("l", { now: 5 })).toMatchObject({ tier: "confirmed", updatedAt: 5 });
  expect(store.updateRule("l", { effect: { urgencyCeil: 20 } })?.effect).toEqual({
    classOverride: "silent",
    urgencyCeil: 20,
  });
  // Evaluated from left to right: the first removal finds the rule, the second doesn't, and the
  // update then has nothing to change.
  expect([store.removeRule("l"), store.removeRule("l"), store.updateRule("l", {})]).toEqual([
    true,
    false,
    null,
  ]);
});

// The ceiling is applied first and the floor after it: 50 and 90 both go down to 40, then up to
// 70.
test.each([
  [50, 70],
  [90, 70],
])("a floor above the ceiling wins for urgency %d", (urgency, expected) => {
  const effect = { urgencyFloor: 70, urgencyCeil: 40 };
  expect(applyRuleEffect({ class: "digest", urgency }, { effect }).urgency).toBe(expected);
});

test("rules written by hand are read as they are meant, and those that can't be read aren't lost", () => {
  const { start, folder, file } = newStore();
  const rules = [
    {
      id: "a",
      tier: "stated",
      effect: { urgencyCeil: "45.6", gateThresholdDelta: 5 },
      pattern: { source: " github " },
    },
    { id: "b", tier: "state", effect: { urgencyCeil: 1 } },
  ];
  writeFileSync(file, JSON.stringify({ rules }));
  const store = start();
  // "45.6" is read as a number and rounded to 46, and the delta of 5 is clamped to 1. Rule b has
  // an unknown tier and is left out.
  expect(store.list()).toMatchObject([{ id: "a", effect: { urgencyCeil: 46, gateThresholdDelta: 1 } }]);
  store.addRule(stated);
  // The first change puts the file as it was written under another name, with rule b still in it.
  const aside = readdirSync(folder).find((name) => name.startsWith("rules.json.corrupt")) ?? "";
  expect(JSON.parse(readFileSync(join(folder, aside), "utf8"))).toEqual({ rules });
  expect(start().list()).toHaveLength(2);
});

test("while nothing may be kept, rules stay in memory; those in the file are read later", () => {
  const { start, retentionPolicy, folder } = newStore();
  start().addRule({ ...stated, id: "kept" });
  // Zero days means that nothing may be written. The store opened next doesn't read the file
  // either, so "kept" is missing from its list at first.
  retentionPolicy.setRetentionDays(0);
  const store = start();
  expect(store.addRule({ ...stated, id: "passing", pattern: {} }).ok).toBe(true);
  expect(store.list().map(({ id }) => id)).toEqual(["passing"]);
  expect(readFileSync(join(folder, "rules.json"), "utf8")).not.toContain("passing");
  retentionPolicy.setRetentionDays(30);
  // The list call itself triggers the late reading. "kept" comes first because its pattern names a
  // field and that of "passing" names none.
  expect(store.list().map(({ id }) => id)).toEqual(["kept", "passing"]);
});
