/** How the user steers what becomes of events: which ones a rule is about, and what it changes. */
import { clamp, isRecord, recordOf, trimmed } from "../../../../common/records.ts";
import { type EventEnvelope, relationships } from "../events/eventEnvelope.ts";
import { isTriageClass, type TriageClass, type TriageDecision } from "../triage/triageDecision.ts";

/** By whose authority a rule stands, the highest first. */
export const ruleTiers = ["stated", "confirmed", "learned"] as const;
export type RuleTier = (typeof ruleTiers)[number];

/** What an event must be like; without any field, every event is meant. */
export interface RulePattern {
  source?: string;
  kind?: string;
  actorId?: string;
  actorRelationship?: string;
  threadId?: string;
}

export interface RuleEffect {
  classOverride?: TriageClass;
  urgencyCeil?: number;
  urgencyFloor?: number;
  gateThresholdDelta?: number;
}

export interface TriageRule {
  id: string;
  tier: RuleTier;
  pattern: RulePattern;
  effect: RuleEffect;
  origin: "user" | "inferred";
  createdAt: number;
  updatedAt: number;
  /** The decisions it was learned from. */
  evidenceDecisionIds?: string[];
}

export interface ResolvedRules {
  /** The most binding first. */
  matched: TriageRule[];
  /** Each field is that of the first rule that sets it. */
  effect: RuleEffect;
}

/** Without what isn't valid. */
export function normalizeRuleEffect(value: unknown): RuleEffect {
  const { classOverride, urgencyCeil, urgencyFloor, gateThresholdDelta } = recordOf(value);
  const [ceil, floor, delta] = [urgencyCeil, urgencyFloor, gateThresholdDelta].map(numberOf);
  return {
    ...(isTriageClass(classOverride) && { classOverride }),
    ...(ceil !== undefined && { urgencyCeil: clamp(Math.round(ceil), 0, 100) }),
    ...(floor !== undefined && { urgencyFloor: clamp(Math.round(floor), 0, 100) }),
    ...(delta !== undefined && { gateThresholdDelta: clamp(delta, -1, 1) }),
  };
}

export function normalizeRulePattern(value: unknown): RulePattern {
  const given = recordOf(value);
  const names = ["source", "kind", "actorId", "threadId"] as const;
  const relationship = relationships.find((known) => known === given.actorRelationship);
  return {
    ...Object.fromEntries(names.map((name) => [name, trimmed(given[name])]).filter(([, text]) => text)),
    ...(relationship && { actorRelationship: relationship }),
  };
}

/** Null for what changes nothing, or has no name or authority. */
export function normalizeRule(value: unknown): TriageRule | null {
  if (!isRecord(value) || typeof value.id !== "string" || !value.id) return null;
  const tier = ruleTiers.find((known) => known === value.tier);
  const effect = normalizeRuleEffect(value.effect);
  if (!tier || isEmpty(effect)) return null;
  const createdAt = numberOf(value.createdAt) ?? 0;
  const evidence = Array.isArray(value.evidenceDecisionIds) ? value.evidenceDecisionIds : [];
  const evidenceDecisionIds = evidence.filter((id) => typeof id === "string" && id !== "");
  return {
    id: value.id,
    tier,
    pattern: normalizeRulePattern(value.pattern),
    effect,
    origin: value.origin === "user" ? "user" : "inferred",
    createdAt,
    updatedAt: numberOf(value.updatedAt) ?? createdAt,
    ...(evidenceDecisionIds.length > 0 && { evidenceDecisionIds }),
  };
}

export function isEmpty(effect: RuleEffect): boolean {
  return Object.keys(effect).length === 0;
}

/** Rules are written by hand, too: what reads as a number counts as one. */
function numberOf(value: unknown): number | undefined {
  const number = typeof value === "object" && value !== null ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : undefined;
}

/** The same for patterns that mean the same. */
export function canonicalPattern(pattern: RulePattern): string {
  return Object.entries(normalizeRulePattern(pattern))
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([name, value]) => `${name}=${value}`)
    .join("&");
}

export function ruleMatches(pattern: RulePattern, { source, kind, actor, threadId }: EventEnvelope): boolean {
  const event: Required<RulePattern> = {
    source,
    kind,
    actorId: actor.id,
    actorRelationship: actor.relationship,
    threadId,
  };
  return Object.entries(pattern).every(([name, value]) => event[name as keyof RulePattern] === value);
}

/** By authority, then the more particular, then the older first. */
export function compareRules(one: TriageRule, other: TriageRule): number {
  const fields = ({ pattern }: TriageRule) => Object.keys(pattern).length;
  return (
    ruleTiers.indexOf(one.tier) - ruleTiers.indexOf(other.tier) ||
    fields(other) - fields(one) ||
    one.createdAt - other.createdAt ||
    (one.id < other.id ? -1 : 1)
  );
}

export function resolveRules(rules: readonly TriageRule[], event: EventEnvelope): ResolvedRules {
  const matched = rules.filter(({ pattern }) => ruleMatches(pattern, event)).sort(compareRules);
  // The most binding one comes last, over the others.
  const effect: RuleEffect = Object.assign({}, ...matched.map((rule) => rule.effect).reverse());
  return { matched, effect };
}

/** The class and urgency under the rules; a floor wins over a ceiling. Adds to the notes what was changed. */
export function applyRuleEffect(
  decision: Pick<TriageDecision, "class" | "urgency">,
  { effect }: Pick<ResolvedRules, "effect">,
  notes: string[] = [],
): Pick<TriageDecision, "class" | "urgency"> {
  const { classOverride, urgencyCeil, urgencyFloor } = effect;
  let { urgency } = decision;
  if (classOverride && classOverride !== decision.class) notes.push(`rule effect: class → ${classOverride}`);
  if (urgencyCeil !== undefined && urgency > urgencyCeil) {
    urgency = urgencyCeil;
    notes.push(`rule effect: urgency ceiling ${urgencyCeil}`);
  }
  if (urgencyFloor !== undefined && urgency < urgencyFloor) {
    urgency = urgencyFloor;
    notes.push(`rule effect: urgency floor ${urgencyFloor}`);
  }
  return { class: classOverride ?? decision.class, urgency };
}
