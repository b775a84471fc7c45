/** Learns from what the user made of past decisions: proposes rules, and holds back what comes too often. */
import { canonicalPattern, type RulePattern, type TriageRule } from "../rules/triageRules.ts";
import type { TriageDecision } from "../triage/triageDecision.ts";
import type { DecisionRecord } from "./decisionLog.ts";

/** Until when a kind of event doesn't interrupt. */
export interface BurstBackoff {
  /**
   * In the form that the function patternKey gives, such as "github|pull_request.updated|bot".
   */
  patternKey: string;
  untilTs: number;
  reason: string;
}

export interface Learned {
  proposals: TriageRule[];
  backoffs: BurstBackoff[];
}

const minOutcomes = 3;
const learnedCeiling = 49;
const learnedFloor = 60;
const burstWindowMs = 3_600_000;
const minBurst = 4;
/**
 * Four hours, counted from the latest interrupt of the burst.
 */
const burstBackoffMs = 4 * burstWindowMs;

interface Patterned {
  source?: string;
  kind?: string;
  actorRelationship?: string;
}

/**
 * The order is part of the key, since patternFromKey goes by position. It is also part of the ids
 * of learned rules, so another order would keep newProposals from recognising adopted ones by id.
 */
const patternFields = ["source", "kind", "actorRelationship"] as const;

/** The same for all events of one kind, from one side. */
export function patternKey(event: Patterned): string {
  // An empty value counts as a missing one: a source "github" alone gives "github|*|*".
  return patternFields.map((field) => event[field] || "*").join("|");
}

/**
 * A star leaves its field out of the pattern: "github|*|teammate" gives only source and
 * actorRelationship.
 */
export function patternFromKey(key: string): RulePattern {
  const parts = key.split("|");
  const fields = patternFields.map((field, index) => [field, parts[index]]);
  return Object.fromEntries(fields.filter(([, value]) => value && value !== "*"));
}

type Engagement = "engaged" | "not-engaged" | "unresolved";

function engagementOf({ outcome }: DecisionRecord): Engagement {
  switch (outcome?.userResponse) {
    case "engaged":
      return "engaged";
    case "deferred":
    case "dismissed":
    case "ignored":
      return "not-engaged";
    // No outcome yet, or the response "none". Such a record is neither evidence nor a
    // contradiction.
    default:
      return "unresolved";
  }
}

/**
 * Each group of records with the same key is judged by itself. Its interrupts can lead to a "down"
 * rule and to a backoff, its other records to an "up" rule.
 */
export function learnedRuleProposals(records: readonly DecisionRecord[], now: number): Learned {
  const groups = new Map<string, DecisionRecord[]>();
  for (const record of records) {
    const key = patternKey(record);
    const group = groups.get(key);
    if (group) group.push(record);
    else groups.set(key, [record]);
  }
  const learned: Learned = { proposals: [], backoffs: [] };
  // Sorted, so that the order of the proposals doesn't hang on the order of the records.
  for (const key of [...groups.keys()].sort()) {
    const group = groups.get(key) ?? [];
    const interrupts = group.filter((record) => record.class === "interrupt");
    const held = group.filter((record) => record.class !== "interrupt");
    // The id is built from name and key instead of at random, so the same finding has the same id
    // each time; newProposals relies on that.
    const propose = (name: string, evidence: DecisionRecord[], effect: TriageRule["effect"]) =>
      learned.proposals.push({
        id: `learned:${name}:${key}`,
        tier: "learned",
        pattern: patternFromKey(key),
        effect,
        origin: "inferred",
        createdAt: now,
        updatedAt: now,
        evidenceDecisionIds: evidence.map(({ decisionId }) => decisionId),
      });
    const unwelcome = onlyWith("not-engaged", interrupts, "engaged");
    if (unwelcome) propose("down", unwelcome, { classOverride: "digest", urgencyCeil: learnedCeiling });
    const missed = onlyWith("engaged", held, "not-engaged");
    if (missed) propose("up", missed, { urgencyFloor: learnedFloor });
    const burst = interrupts.filter(({ ts }) => ts >= now - burstWindowMs && ts <= now);
    // Unanswered interrupts count towards the burst, so this can hold back before any proposal has
    // evidence enough. A single engaged one calls it off.
    if (burst.length < minBurst || burst.some((record) => engagementOf(record) === "engaged")) continue;
    // Interrupts at 10:00, 10:10, 10:20 and 10:30 hold back the kind until 14:30.
    learned.backoffs.push({
      patternKey: key,
      untilTs: Math.max(...burst.map(({ ts }) => ts)) + burstBackoffMs,
      reason: `${burst.length} unengaged interrupts within ${burstWindowMs}ms`,
    });
  }
  return learned;
}

/** Those that the user hasn't adopted, and that don't go against what they said themselves. */
export function newProposals(proposals: readonly TriageRule[], rules: readonly TriageRule[]): TriageRule[] {
  // A stated rule with the same pattern blocks a proposal whatever its effect is; rules of another
  // tier block it only by the same id.
  const isKnown = ({ id, pattern }: TriageRule) =>
    rules.some(
      (rule) =>
        rule.id === id ||
        (rule.tier === "stated" && canonicalPattern(rule.pattern) === canonicalPattern(pattern)),
    );
  return proposals.filter((proposal) => !isKnown(proposal));
}

/** The records of one engagement when they are enough and none speaks against them. */
function onlyWith(
  wanted: Engagement,
  records: readonly DecisionRecord[],
  contrary: Engagement,
): DecisionRecord[] | null {
  // Three dismissed records and one unresolved give the three; one contrary record gives null,
  // however many fit.
  const fitting = records.filter((record) => engagementOf(record) === wanted);
  const isClear =
    fitting.length >= minOutcomes && !records.some((record) => engagementOf(record) === contrary);
  return isClear ? fitting : null;
}

export function applyBurstBackoff(
  decision: TriageDecision,
  backoffs: readonly BurstBackoff[],
  key: string,
  now: number,
): TriageDecision {
  const isHeld = backoffs.some(({ patternKey, untilTs }) => patternKey === key && now < untilTs);
  // Only an interrupt is lowered, in a copy; otherwise the decision itself is returned.
  return isHeld && decision.class === "interrupt" ? { ...decision, class: "digest" } : decision;
}
