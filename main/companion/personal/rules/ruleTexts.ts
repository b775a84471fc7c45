/** The rules as a person reads them. */
import { serviceName } from "../events/eventEnvelope.ts";
import {
  canonicalPattern,
  compareRules,
  type RuleEffect,
  type RulePattern,
  ruleTiers,
  type TriageRule,
} from "./triageRules.ts";

/**
 * Walks the tiers in their fixed order and gives each a heading with its count, also when it holds
 * no rule. A rule whose tier isn't in ruleTiers would not show up.
 */
export function renderRules(rules: readonly TriageRule[]): string {
  return ruleTiers
    .flatMap((tier) => {
      // The filter makes a new array, so sorting it leaves the caller's list in its order.
      const lines = rules
        .filter((rule) => rule.tier === tier)
        .sort(compareRules)
        .map(
          ({ id, origin, pattern, effect }) =>
            `  ${id} [${origin}] ${renderRulePattern(pattern)} -> ${renderRuleEffect(effect)}`,
        );
      return [`${tier} (${lines.length})`, ...(lines.length > 0 ? lines : ["  (none)"])];
    })
    .join("\n");
}

/**
 * A kind that isn't listed here is quoted as it stands by ruleInWords, so a new kind still gives a
 * readable sentence.
 */
const kindWords: Readonly<Record<string, string>> = {
  "pull_request.review_requested": "requests for your review",
  "pull_request.updated": "changes to your pull requests",
  "workflow_run.failed": "failed workflow runs",
  "message.dm": "direct messages",
  "message.mention": "mentions of you",
  "message.thread_reply": "answers in your threads",
};
const senderWords: Readonly<Record<string, string>> = {
  teammate: "teammates",
  bot: "bots",
  external: "people outside your team",
};
const classWords = {
  interrupt: "are told at once",
  digest: "wait for the brief",
  silent: "are left out",
} as const;

/** One sentence for people who don't know how rules are written. */
export function ruleInWords({ pattern, effect }: Pick<TriageRule, "pattern" | "effect">): string {
  const { source, kind, actorId, actorRelationship, threadId } = pattern;
  // A missing delta counts as 0, which says nothing about the gate.
  const { classOverride, urgencyFloor, urgencyCeil, gateThresholdDelta: delta = 0 } = effect;
  // Fields that aren't set fall out in the filter. Kind "message.dm" from a "bot" with the class
  // "digest" becomes "Direct messages from bots wait for the brief."
  const events = [
    kind ? (kindWords[kind] ?? `events of the kind “${kind}”`) : "events",
    source && `on ${serviceName(source)}`,
    actorRelationship && `from ${senderWords[actorRelationship]}`,
    actorId && `by ${actorId}`,
    threadId && `about ${threadId}`,
  ].filter(Boolean);
  // The limits are compared with undefined because 0 is a valid limit. A negative delta lowers the
  // threshold, hence "more readily".
  const becomes = [
    delta !== 0 && `are ${delta < 0 ? "more" : "less"} readily considered`,
    classOverride && classWords[classOverride],
    urgencyFloor !== undefined && `count as more urgent (at least ${urgencyFloor} of 100)`,
    urgencyCeil !== undefined && `count as less urgent (at most ${urgencyCeil} of 100)`,
  ].filter(Boolean);
  const sentence = `${events.join(" ")} ${becomes.join(", and ") || "stay as they are"}.`;
  return sentence.charAt(0).toUpperCase() + sentence.slice(1);
}

/**
 * Takes the normalized form with its fields sorted by name, so the same pattern reads the same
 * however it was written. An empty pattern matches every event.
 */
export function renderRulePattern(pattern: RulePattern): string {
  return canonicalPattern(pattern).replaceAll("&", ", ") || "(any event)";
}

export function renderRuleEffect(effect: RuleEffect): string {
  const { classOverride, urgencyFloor, urgencyCeil, gateThresholdDelta: delta } = effect;
  // A negative delta brings its own sign, so only the others get a plus: 0.2 gives "gate+0.2" and
  // -0.2 gives "gate-0.2". A floor of 0 is still shown, as "urgency>=0".
  const parts = [
    classOverride && `class=${classOverride}`,
    urgencyFloor !== undefined && `urgency>=${urgencyFloor}`,
    urgencyCeil !== undefined && `urgency<=${urgencyCeil}`,
    delta !== undefined && `gate${delta < 0 ? "" : "+"}${delta}`,
  ];
  return parts.filter(Boolean).join(", ") || "(no effect)";
}
