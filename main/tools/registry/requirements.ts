/** Whether a tool or a connector can run on this machine, and what is missing when not. */
import type {
  Availability,
  AvailabilityEnv,
  ToolRequirements,
} from "../../../common/tools/toolAssessment.ts";
import { normalizeRequires } from "../../../common/tools/toolRequirements.ts";

const mobilePlatforms = ["android", "ios", "mobile"];

/**
 * The defaults differ in strictness: without a `hasBin` every program counts as present, but
 * without `capabilities` each one needed is missing. A variable that is set to an empty string
 * counts as missing too.
 */
export function checkRequirements(
  { requires, surface }: { requires?: unknown; surface?: unknown },
  {
    platform = process.platform,
    hasBin = () => true,
    hasEnv = (name) => Boolean(process.env[name]),
    capabilities = {},
  }: AvailabilityEnv = {},
): Availability {
  const needs = normalizeRequires(requires);
  const { bins, env, platforms } = needs;
  // A tool that names no surface is taken for a desktop tool; just `any` lets it through on a
  // phone.
  const offSurface = surface !== "any" && mobilePlatforms.includes(platform);
  // Off its surface a tool gets empty lists, so nobody is told to install programs on a phone.
  const missing = (names: string[], has: (name: string) => unknown) =>
    offSurface ? [] : names.filter((name) => !has(name));
  // An empty list of platforms means that the tool runs on all of them.
  const found = {
    missingBins: missing(bins, hasBin),
    missingCaps: missing(needs.capabilities, (name) => capabilities[name]),
    missingEnv: missing(env, hasEnv),
    wrongPlatform: !offSurface && platforms.length > 0 && !platforms.includes(platform),
    offSurface,
  };
  // `available` is derived from the reason, so a new kind of obstacle must get a reason below or
  // it won't block the tool.
  const reason = requirementReason(found, platform, needs);
  return { available: reason === null, ...found, reason };
}

/** Why something can't run, or null when nothing is in its way. */
export function requirementReason(
  {
    missingBins,
    missingCaps,
    missingEnv,
    wrongPlatform,
    offSurface,
  }: Omit<Availability, "available" | "reason">,
  platform: string,
  { platforms }: Pick<ToolRequirements, "platforms">,
): string | null {
  // The first obstacle wins: surface, then platform. What is missing is named only when both fit.
  if (offSurface) return "desktop only — needs a local machine, not available on the mobile client";
  if (wrongPlatform) return `not supported on ${platform} (needs ${platforms.join(" or ")})`;
  const tools = missingBins.length > 1 ? "tools" : "tool";
  // An empty list leaves `false`, which the filter drops. With `gh` and `jq` missing the one part
  // left is "missing tools: gh, jq (not on PATH)".
  const parts = [
    missingBins.length > 0 && `missing ${tools}: ${missingBins.join(", ")} (not on PATH)`,
    missingCaps.length > 0 && `missing capability: ${missingCaps.join(", ")}`,
    missingEnv.length > 0 && `missing environment: ${missingEnv.join(", ")}`,
  ].filter(Boolean);
  // Joining no parts gives an empty string, which becomes null for "nothing in the way".
  return parts.join("; ") || null;
}
