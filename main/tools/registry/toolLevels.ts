/** The order of tiers and of effects. Whatever isn't known counts as a careful level. */
import { oneOf } from "../../../common/records.ts";
import { effectLevels, type ToolEffect, type ToolTier } from "../../../common/tools/toolAssessment.ts";

const tiers: readonly ToolTier[] = ["safe", "prompt", "danger"];

export function tierOf(value: unknown): ToolTier {
  return oneOf(value, tiers, "prompt");
}

export function tierRank(value: unknown): number {
  return tiers.indexOf(tierOf(value));
}

export function maxTier(a: unknown, b: unknown): ToolTier {
  return tierOf(tierRank(b) > tierRank(a) ? b : a);
}

export function effectOf({ effect }: { effect?: unknown }): ToolEffect {
  return oneOf(effect, effectLevels, "danger");
}

/** The effect of a tool of which only these traits are known. */
export function effectFromFlags({
  destructive,
  readOnly,
  egress,
}: {
  destructive: boolean;
  readOnly: boolean;
  egress: boolean;
}): ToolEffect {
  if (destructive) return "danger";
  if (egress) return "network";
  return readOnly ? "read" : "write";
}
