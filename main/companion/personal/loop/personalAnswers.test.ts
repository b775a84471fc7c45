/*
 * Runs the user's answers through a real decision log and rule store that share one temporary
 * folder, and checks which texts the view then lists as proposals and as rules. The steps build on
 * each other: three dismissals bring a proposal, which is adopted, removed, undone by a changed
 * answer and finally kept out by a stated rule.
 */
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { type DecisionFields, DecisionLog, decisionContext } from "../decisions/decisionLog.ts";
import { TriageRuleStore } from "../rules/triageRuleStore.ts";
import { createPersonalAnswers } from "./personalAnswers.ts";

/**
 * Source, kind and relationship stay the same in each call, so records with different event ids
 * still fall under one pattern.
 */
const decided = (eventId: string, fields: Partial<DecisionFields> = {}): DecisionFields => ({
  eventId,
  source: "github",
  actorId: "kim",
  kind: "pull_request.updated",
  actorRelationship: "teammate",
  class: "interrupt",
  urgency: 80,
  confidence: 0.9,
  rationale: "why",
  gateScore: 0.9,
  effortClassAssigned: "read",
  decidedBy: "model",
  context: decisionContext(0, 0),
  ...fields,
});

test("what the user says to events becomes a rule that they adopt, and that goes again", () => {
  const folder = temporaryFolder();
  const decisionLog = new DecisionLog(folder);
  const triageRuleStore = new TriageRuleStore(folder);
  const { view, answerEvent, adoptRule, removeRule } = createPersonalAnswers({
    decisionLog,
    triageRuleStore,
    now: Date.now,
  });
  const shown = () => {
    const { proposals, rules } = view(null, []);
    return [proposals, rules].map((list) => list.map(({ text }) => text));
  };
  for (const id of ["a", "b", "c"]) {
    decisionLog.record(decided(id));
    answerEvent(id, "dismissed");
  }
  const text =
    "Changes to your pull requests on GitHub from teammates wait for the brief, and count as less urgent (at most 49 of 100).";
  expect(shown()).toEqual([[text], []]);
  const id = view(null, []).proposals[0]?.id ?? "";
  adoptRule(id);
  expect(shown()).toEqual([[], [text]]);
  expect(triageRuleStore.list()).toMatchObject([{ tier: "confirmed" }]);
  removeRule(id);
  // Removing a rule leaves the answers in the log, and the same proposal is derived from them
  // again.
  expect(shown()).toEqual([[text], []]);

  // One answer that changes is no second one, also when the event was decided on again.
  decisionLog.record(decided("a", { class: "digest" }));
  // The newest record of "a" has no answer, so this one replaces the dismissal on the older
  // record. That leaves two dismissals and one engagement, too little for a proposal.
  answerEvent("a", "engaged");
  expect(shown()).toEqual([[], []]);

  // What the user stated isn't questioned.
  answerEvent("a", "dismissed");
  const pattern = { source: "github", kind: "pull_request.updated", actorRelationship: "teammate" };
  triageRuleStore.addRule({
    tier: "stated",
    origin: "user",
    pattern,
    effect: { classOverride: "interrupt" },
  });
  // Three dismissals stand again, so only the stated rule for the same pattern keeps the proposal
  // away.
  expect(shown()).toEqual([[], ["Changes to your pull requests on GitHub from teammates are told at once."]]);
});
