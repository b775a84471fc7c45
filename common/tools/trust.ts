/** How far the source of a tool or connector is trusted. */
import type { TrustLevel } from "./toolAssessment.ts";

/** Weakest first. */
export const trustLevels: readonly TrustLevel[] = [
  "unverified",
  "community",
  "publisher",
  "verified",
  "builtin",
];

export interface RecommendationTrust {
  allowed: boolean;
  effectiveTrust: TrustLevel;
  floor: TrustLevel;
  reason: string | null;
}

/** The place on the ladder; 0 for anything that isn't on it. */
export function trustRank(value: unknown): number {
  return Math.max(0, trustLevels.indexOf(value as TrustLevel));
}

export function normalizeTrust(value: unknown): TrustLevel {
  return trustLevels[trustRank(value)] as TrustLevel;
}

export function weakerTrust(one: unknown, other: unknown): TrustLevel {
  return normalizeTrust(trustRank(other) < trustRank(one) ? other : one);
}

/** Whether one source may recommend installing another. */
export function checkRecommendationTrust({
  recommenderTrust,
  targetTrust,
  floor = "publisher",
}: {
  recommenderTrust: unknown;
  targetTrust: unknown;
  floor?: TrustLevel;
}): RecommendationTrust {
  const effectiveTrust = weakerTrust(recommenderTrust, targetTrust);
  const allowed = trustRank(effectiveTrust) >= trustRank(floor);
  const side = trustRank(recommenderTrust) <= trustRank(targetTrust) ? "recommender" : "target";
  const reason = `${side} trust ${effectiveTrust} is below the ${floor} floor for install recommendations`;
  return { allowed, effectiveTrust, floor, reason: allowed ? null : reason };
}
