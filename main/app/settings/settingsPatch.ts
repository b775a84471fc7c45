/** What a window may change of the settings, each value as it may be stored. Everything else is dropped. */
import { isRecord, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { isHeldByPolicy } from "../../../common/settings/heldByPolicy.ts";
import type { Settings } from "../../../common/settings/settings.ts";
import type { SettingsPatch } from "../../core/settings/settingsStore.ts";
import { type PageCheck, settingRow } from "../../core/settings/settingsTable.ts";
import { cleanAllowlistRules } from "../../safety/commands/allowlistRules.ts";

/** The checks of values that only layers above the settings understand. Without one, no page may set the value. */
export interface UpperChecks {
  allowlist: PageCheck;
  /** All of them, or a change of them. */
  userTools?(value: unknown): { tools: unknown[]; errors: string[] };
  /** Of the connectors' fields: the accepted ones, by connector. */
  connectorConfig?(value: UnknownRecord): UnknownRecord;
}

/** The rules as a whole, or what a page `added` and `removed`: other windows may have added some meanwhile. */
export function checkedAllowlist(value: unknown, stored: readonly string[]): string[] {
  if (!isRecord(value)) return cleanAllowlistRules(value);
  const { added, removed } = value;
  const kept = stored.filter((rule) => !Array.isArray(removed) || !removed.includes(rule));
  // What the user allowed before may only be refused for now, while a feed warns of it.
  return [...new Set([...kept, ...cleanAllowlistRules(Array.isArray(added) ? added : [])])];
}

export const baseChecks: Readonly<UpperChecks> = { allowlist: cleanAllowlistRules };

export interface CheckedPatch {
  patch: SettingsPatch;
  /** What was wrong with the tools that the user wrote. */
  userToolErrors: string[];
}

export function sanitizeSettingsPatch(given: unknown, upper: UpperChecks = baseChecks): CheckedPatch {
  let userToolErrors: string[] = [];
  const checksAbove: Record<string, PageCheck> = {
    allowlist: (value) => (isListOrText(value) || isRecord(value) ? upper.allowlist(value) : undefined),
    userTools(value) {
      const parsed = isListOrText(value) || isRecord(value) ? upper.userTools?.(value) : undefined;
      userToolErrors = parsed?.errors ?? [];
      return parsed?.tools;
    },
    connectorConfig(value) {
      const kept = isRecord(value) ? upper.connectorConfig?.(value) : undefined;
      return kept && Object.keys(kept).length > 0 ? kept : undefined;
    },
  };
  const checked = Object.entries(isRecord(given) ? given : {}).flatMap(([key, value]) => {
    const check = settingRow(key)?.fromPage;
    const kept = check === "above" ? checksAbove[key]?.(value) : check?.(value);
    return kept === undefined ? [] : [[key, kept]];
  });
  return { patch: Object.fromEntries(checked), userToolErrors };
}

/** What the answers of the first start come to. */
export function onboardingPatch(answers: unknown): SettingsPatch {
  const { role, baseUrl, remoteEnabled, telemetryEnabled } = isRecord(answers) ? answers : {};
  return {
    onboarded: true,
    ...(typeof role === "string" && { role }),
    ...(trimmed(baseUrl) && { baseUrl: trimmed(baseUrl) }),
    ...(remoteEnabled === true && { remoteEnabled }),
    ...(typeof telemetryEnabled === "boolean" && {
      shareProductAnalytics: telemetryEnabled,
      shareToolSafety: telemetryEnabled,
      telemetryPrompted: true,
    }),
  };
}

/**
 * Pages send some choices together, among them those that the organisation's policy has made. These aren't stored as
 * the user's own, which hold again once the policy is gone.
 */
export function withoutHeld(
  patch: SettingsPatch,
  settings: Pick<Settings, "settingsSources">,
): SettingsPatch {
  return Object.fromEntries(Object.entries(patch).filter(([key]) => !isHeldByPolicy(settings, key)));
}

function isListOrText(value: unknown): boolean {
  return Array.isArray(value) || typeof value === "string";
}
