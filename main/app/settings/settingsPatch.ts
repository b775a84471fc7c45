/** What a window may change of the settings, each value as it may be stored. Everything else is dropped. */

import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import { isEffortLevel } from "../../../common/settings/modelLevels.ts";
import { normalizeFeedUpdates } from "../../core/settings/feedPolicies.ts";
import {
  frontierEfforts,
  isCatalogModel,
  isFrontierHarness,
  normalizeDelegationModels,
} from "../../core/settings/harnesses.ts";
import { normalizeLifecycleChecks } from "../../core/settings/lifecycleCheckRecords.ts";
import type { SettingsPatch } from "../../core/settings/settingsStore.ts";
import {
  clampRetentionDays,
  clampRoundBudget,
  clampSpeakRate,
  clipCustomInstructions,
  normalizeActivityApps,
  normalizePersonalSources,
  normalizeToolShortcuts,
} from "../../core/settings/settingValues.ts";
import { cleanAllowlistRules } from "../../safety/commands/allowlistRules.ts";

/** Undefined for a value that isn't taken. */
type Rule = (value: unknown) => unknown;

const text: Rule = (value) => (typeof value === "string" ? value : undefined);
const trimmedText: Rule = (value) => (typeof value === "string" ? value.trim() : undefined);
const flag: Rule = (value) => (typeof value === "boolean" ? value : undefined);
const given =
  (normalize: Rule): Rule =>
  (value) =>
    value === undefined ? undefined : normalize(value);
const number =
  (normalize: (value: number) => number | undefined): Rule =>
  (value) =>
    typeof value === "number" && Number.isFinite(value) ? normalize(value) : undefined;
const listOrText =
  (normalize: Rule): Rule =>
  (value) =>
    Array.isArray(value) || typeof value === "string" ? normalize(value) : undefined;
const list =
  (normalize: Rule): Rule =>
  (value) =>
    Array.isArray(value) ? normalize(value) : undefined;
const oneOf =
  (...values: readonly unknown[]): Rule =>
  (value) =>
    values.includes(value) ? value : undefined;
const entries =
  (normalize: (record: UnknownRecord) => object): Rule =>
  (value) => {
    const kept = isRecord(value) ? normalize(value) : {};
    return Object.keys(kept).length > 0 ? kept : undefined;
  };

const flags = [
  "voiceEnabled",
  "dictationAutoSend",
  "voiceReplies",
  "useCommunityInstincts",
  "liveAutoApproveReads",
  "liveAnnounceExternalJobs",
  "liveAnnounceExternalAgents",
  "liveAnnounceExternalWatches",
  "activityHistoryEnabled",
  "autoApproveReads",
  "allowContentReads",
  "allowNetworkReads",
  "ignoreAgentsMd",
  "includeProjectAgentsMd",
  "includeGlobalAgentsMd",
  "morvaneReasoning",
  "toolsEnabled",
  "speculation",
  "mcpServer",
  "sessionModelTrace",
  "personalAgentEnabled",
  "personalSessionsEphemeral",
  "proactiveContentLogging",
  "ambientOverlay",
  "triggerBarHidden",
  "showHooksInHistory",
];

export const shortcutKeys = [
  "hotkey",
  "hotkeyText",
  "hotkeyContext",
  "hotkeyWindow",
  "hotkeyMini",
  "hotkeyInvestigate",
  "hotkeySuggestions",
] as const;

const rules: Record<string, Rule> = {
  ...Object.fromEntries(flags.map((key) => [key, flag])),
  ...Object.fromEntries(shortcutKeys.map((key) => [key, text])),
  baseUrl: text,
  model: text,
  frontier: text,
  // A blank key changes nothing; it isn't a way to remove one.
  deepgramApiKey: (value) => trimmedText(value) || undefined,
  voiceSpeakRate: given(clampSpeakRate),
  voiceSpeakVoice: trimmedText,
  liveIdleTimeoutMins: number((value) => (value >= 1 ? Math.round(value) : undefined)),
  roundBudget: number(clampRoundBudget),
  activityHistoryApps: listOrText(normalizeActivityApps),
  toolShortcuts: given(normalizeToolShortcuts),
  captureContextLevel: oneOf("minimal", "standard", "rich"),
  customInstructions: (value) => (typeof value === "string" ? clipCustomInstructions(value) : undefined),
  morvaneEffort: (value) => (value === "" || isEffortLevel(value) ? value : undefined),
  sessionRetentionDays: number(clampRetentionDays),
  personalSources: listOrText(normalizePersonalSources),
  awsProfile: (value) => (value === "" || isAwsProfileName(value) ? value : undefined),
  awsRegion: (value) => (isAwsRegion(value) ? value : undefined),
  hookDeletionDisposition: oneOf("ask", "keep", "archive", "delete"),
  lifecycleChecks: list(normalizeLifecycleChecks),
  frontierModelByHarness: entries((models) =>
    Object.fromEntries(
      Object.entries(models).filter(
        ([harness, model]) => isFrontierHarness(harness) && isCatalogModel(harness, model),
      ),
    ),
  ),
  feedUpdates: entries(normalizeFeedUpdates),
  frontierEffort: oneOf(...frontierEfforts),
  delegationStrategy: oneOf("fixed", "smart"),
  delegationModels: list(normalizeDelegationModels),
  allowlist: listOrText(cleanAllowlistRules),
  customModels: list((value) => value),
};

export function sanitizeSettingsPatch(patch: unknown): SettingsPatch {
  const checked = Object.entries(isRecord(patch) ? patch : {}).flatMap(([key, value]) => {
    const kept = Object.hasOwn(rules, key) ? rules[key]?.(value) : undefined;
    return kept === undefined ? [] : [[key, kept]];
  });
  return Object.fromEntries(checked);
}

export function isAwsProfileName(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9._@-]{1,128}$/.test(value);
}

export function isAwsRegion(value: unknown): value is string {
  return typeof value === "string" && /^[a-z]{2}(?:-[a-z]+)+-\d$/.test(value);
}
