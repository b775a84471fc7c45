/*
 * Turns loosely typed declarations into complete requirement records, in which a missing or
 * malformed field becomes an empty list or false.
 */
import { isRecord } from "../records.ts";
import type { ToolRequirements } from "./toolAssessment.ts";

/**
 * A lone string isn't wrapped: "git" gives [], while ["git", 3] gives ["git"].
 */
const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];

/** What a tool needs, from whatever it declares. */
export function normalizeRequires(value: unknown): ToolRequirements {
  const { bins, credentials, capabilities, platforms, env, network } = isRecord(value) ? value : {};
  return {
    bins: texts(bins),
    credentials: texts(credentials),
    capabilities: texts(capabilities),
    platforms: texts(platforms),
    env: texts(env),
    network: network === true,
  };
}

/** The same needs with more credentials. */
export function requiresWithCredentials(requires: unknown, credentials: readonly string[]): ToolRequirements {
  const known = normalizeRequires(requires);
  // Duplicates merge before sorting, so ["b", "a"] with ["b"] gives ["a", "b"]; neither input is
  // changed.
  return { ...known, credentials: [...new Set([...known.credentials, ...credentials])].sort() };
}
