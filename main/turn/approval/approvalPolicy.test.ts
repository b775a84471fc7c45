/*
 * Checks the policy as a table: each row puts one question to decideByPolicy and names both the
 * verdict and the rule that gave it. The rule matters because different rules can give the same
 * verdict, and a wrong order among them would otherwise go unseen. The assessments are built from
 * one another by spreading, so a row differs from its neighbours in little more than what it
 * tests.
 */
import { expect, test } from "vitest";
import type { Assessment } from "../../../common/tools/toolAssessment.ts";
import { decideByPolicy, type PolicyQuestion } from "./approvalPolicy.ts";

/**
 * A plain write that no rule settles, so it falls through to the surface's own default.
 */
const call: Assessment = {
  name: "tool",
  summary: "",
  tier: "prompt",
  effect: "write",
  danger: false,
  escalated: false,
  sensitive: false,
  reason: null,
  decision: "ask",
  readOnly: false,
  reachesNetwork: false,
  trust: "builtin",
};
const read: Assessment = { ...call, effect: "read", readOnly: true };
const fetched: Assessment = { ...read, effect: "network", reachesNetwork: true };
const safe: Assessment = { ...call, decision: "auto" };
/**
 * Built on the safe call, so its rows also show that danger is checked before the "auto" decision.
 */
const dangerous: Assessment = { ...safe, danger: true };
const everything = { localReads: true, standingReads: true, toolAllowlisted: true, blanket: true };

type Case = [
  what: string,
  surface: PolicyQuestion["surface"],
  assessment: Assessment | null,
  more: Partial<PolicyQuestion>,
  expected: string,
];

// Some rows rest on less obvious steps. In the background an unsettled call runs, so a forced
// approval, with nobody to ask, turns into "deny". The effect "?" needs a cast to get past the
// types, and must block the tool rule as a dangerous effect would. For a hook, "auto" is enough
// only when the tool declares an empty list of effects; with ["write"] the call goes on to
// "unresolved".
test.each<Case>([
  ["a write", "desktop", call, {}, "ask unresolved"],
  ["a call that nobody could judge", "desktop", null, { consent: everything }, "ask unreadable"],
  ["a danger, whatever was allowed", "desktop", dangerous, { consent: everything }, "ask danger"],
  ["a check that wants a person", "desktop", safe, { forceApproval: true }, "ask lifecycle-check"],
  ["a safe call", "desktop", safe, {}, "run tier"],
  ["a read with consent", "desktop", read, { consent: { localReads: true } }, "run read"],
  ["a read without consent", "desktop", read, {}, "ask unresolved"],
  [
    "a read by a tool of little trust",
    "desktop",
    { ...read, trust: "publisher" },
    { consent: { localReads: true } },
    "ask unresolved",
  ],
  [
    "a read of something sensitive",
    "desktop",
    { ...read, sensitive: true },
    { consent: { localReads: true, toolAllowlisted: true } },
    "ask unresolved",
  ],
  ["a read over the network", "desktop", fetched, { consent: { localReads: true } }, "ask unresolved"],
  ["an allowed tool", "desktop", call, { consent: { toolAllowlisted: true } }, "run tool-rule"],
  [
    "an allowed tool with an unknown effect",
    "desktop",
    { ...call, effect: "?" as "read" },
    { consent: { toolAllowlisted: true } },
    "ask unresolved",
  ],
  ["a user who allows all", "desktop", call, { consent: { blanket: true } }, "run blanket"],

  ["a write", "background", call, {}, "run unresolved"],
  ["a danger", "background", dangerous, {}, "deny danger"],
  ["a read of something sensitive", "background", { ...read, sensitive: true }, {}, "deny danger-class"],
  ["a dangerous kind of tool", "background", { ...call, effect: "danger" }, {}, "deny danger-class"],
  ["a check that wants a person", "background", safe, { forceApproval: true }, "deny lifecycle-check"],

  ["allowing all means the desktop", "remote", call, { consent: { blanket: true } }, "ask unresolved"],
  ["a read over the network", "live", fetched, { consent: { standingReads: true } }, "run read"],
  ["consent for the desktop's reads", "live", read, { consent: { localReads: true } }, "ask unresolved"],
  ["a write", "watch", call, { consent: everything }, "deny unresolved"],
  ["a tool that watches may not use", "watch", safe, { denyNames: ["tool"] }, "deny denylist"],
  ["a safe call with effects", "hook", safe, { toolEffects: ["write"] }, "ask unresolved"],
  ["a safe call without effects", "hook", safe, { toolEffects: [] }, "run tier"],
])("%s (%s)", (_, surface, assessment, more, expected) => {
  // `more` is spread last, so a row can add consent, effects or denied names to the question.
  const { verdict, via } = decideByPolicy({ name: "tool", assessment, surface, ...more });
  expect(`${verdict} ${via}`).toBe(expected);
});
