/** Keeps away from the model what is plainly not worth its attention. */
import { clamp } from "../../../../common/records.ts";
import type { EventEnvelope, Relationship } from "../events/eventEnvelope.ts";

export interface GateResult {
  pass: boolean;
  /** From 0 to 1. */
  gateScore: number;
  reason: string;
}

/** How many events were seen lately. */
export interface EventHistory {
  actorEvents: number;
  sourceEvents: number;
}

export interface GateOptions {
  now?: () => number;
  history?: EventHistory;
  /** By how much the user's rules move the threshold. */
  thresholdDelta?: number;
}

const hourMs = 3_600_000;
const staleMs = 48 * hourMs;
/** These pass on sight while they are new. */
const passKinds = new Map([
  ["pull_request.review_requested", 0.9],
  ["workflow_run.failed", 0.85],
]);
/**
 * Kinds that are missing here start from otherPrior.
 */
const kindPriors = new Map([...passKinds, ["pull_request.updated", 0.4]]);
const otherPrior = 0.3;
const weights = { teammate: 1, external: 0.7 } satisfies Record<Exclude<Relationship, "bot">, number>;
const botScore = 0.05;
const familiarityStep = 0.06;
const maxFamiliarEvents = 5;
/**
 * With no rule and no pass on sight, the bar is high: an updated pull request from a teammate
 * starts at 0.4 and needs all five familiar events for 0.52, as four give only 0.496.
 */
const baseThreshold = 0.5;

export function gateEvent(
  { kind, ts, actor: { relationship } }: EventEnvelope,
  { now = Date.now, history, thresholdDelta = 0 }: GateOptions = {},
): GateResult {
  // A time ahead of this clock counts as just now; a negative age would otherwise pass through the
  // checks below.
  const age = Math.max(0, now() - ts);
  const onSight = passKinds.get(kind);
  // This comes before the bot check, so a review request from a bot passes for 48 hours. At 49
  // hours it falls through and is turned away as a bot's, not as stale.
  if (onSight !== undefined && age <= staleMs) {
    return { pass: true, gateScore: onSight, reason: `pass-kind ${kind}` };
  }
  // Bots have no entry in weights, so they must be gone before the weight is looked up.
  if (relationship === "bot") return { pass: false, gateScore: botScore, reason: "bot actor" };
  if (age > staleMs) {
    return { pass: false, gateScore: 0, reason: `stale: ${Math.floor(age / hourMs)}h old` };
  }
  const prior = kindPriors.get(kind) ?? otherPrior;
  const weight = weights[relationship];
  // Full for the first hour, then falling evenly to 0 at 48 hours: 24.5 hours gives 1 - 23.5 / 47
  // = 0.5.
  const recency = clamp(1 - (age - hourMs) / (staleMs - hourMs), 0, 1);
  const known = clamp(Math.floor(history?.actorEvents ?? 0), 0, maxFamiliarEvents);
  const familiarity = 1 + familiarityStep * known;
  const gateScore = clamp(prior * weight * recency * familiarity, 0, 1);
  return {
    pass: gateScore >= clamp(baseThreshold + thresholdDelta, 0, 1),
    gateScore,
    reason: `scored ${gateScore.toFixed(2)} (kind ${prior} × ${relationship} ${weight} × recency × familiarity ${familiarity.toFixed(2)})`,
  };
}
