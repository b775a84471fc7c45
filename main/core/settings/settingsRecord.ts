/** Turns whatever the scopes hold into a complete and valid record. */

import { trimmed, type UnknownRecord } from "../../../common/records.ts";
import { isEffortLevel } from "../../../common/settings/modelLevels.ts";
import { boolSetting, boolSettingOr } from "../../../common/settings/settingReaders.ts";
import type { StoredSettings, WindowBounds } from "../../../common/settings/settings.ts";
import { normalizeCustomModels } from "../model/customModels.ts";
import { type ConfigurableConnector, normalizeConnectorConfig } from "./connectorConfig.ts";
import { normalizeFeedUpdates } from "./feedPolicies.ts";
import { normalizeDelegationModels } from "./harnesses.ts";
import { normalizeLifecycleChecks } from "./lifecycleCheckRecords.ts";
import { settingsStoreDefaults as defaults } from "./settingsDefaults.ts";
import {
  agentsMdInclusion,
  clampRetentionDays,
  clampRoundBudget,
  clampSpeakRate,
  clipCustomInstructions,
  idleTimeoutMinutes,
  normalizeAccount,
  normalizeActivityApps,
  normalizeFrontierModels,
  normalizePersonalSources,
  normalizeToolShortcuts,
  normalizeWindowBounds,
  oneOf,
  readAutoApproveReads,
  textList,
} from "./settingValues.ts";
import { sharingConsent } from "./sharing.ts";

/**
 * Picks the keys whose type is T itself, by testing both directions. With the first test alone, a
 * key that takes only a few fixed words would pass as a string, and could then be listed in
 * `texts`, where any text is let through. Used with `satisfies`, it turns a wrong or misspelt key
 * in the lists below into a type error.
 */
type KeysOf<T> = {
  [K in keyof StoredSettings]: StoredSettings[K] extends T
    ? T extends StoredSettings[K]
      ? K
      : never
    : never;
}[keyof StoredSettings];

/** Booleans whose unreadable value counts like an absent one. */
const plainBooleans = [
  "dictationAutoSend",
  "voiceReplies",
  "liveConsentAccepted",
  "liveAnnounceExternalJobs",
  "liveAnnounceExternalAgents",
  "liveAnnounceExternalWatches",
  "voiceEnabled",
  "mcpServer",
  "ambientOverlay",
  "showHooksInHistory",
  "triggerBarHidden",
  "activityHistoryEnabled",
  "telemetryPrompted",
  "onboarded",
  "remoteEnabled",
  "commandSandboxEnabled",
  "morvaneReasoning",
  "toolsEnabled",
  "speculation",
] as const satisfies readonly KeysOf<boolean>[];

/** Booleans with a value of their own when what is stored can't be read: the careful one. */
const carefulBooleans = {
  useCommunityInstincts: false,
  personalAgentEnabled: false,
  proactiveContentLogging: false,
  allowContentReads: false,
  allowNetworkReads: false,
  confinePlacelessReads: true,
  ignoreAgentsMd: true,
  shareScreenContext: false,
  sessionModelTrace: false,
  personalSessionsEphemeral: true,
  liveAutoApproveReads: false,
} as const satisfies Partial<Record<KeysOf<boolean>, boolean>>;

/**
 * Settings for which any text will do, stored without the space around it. Each key here is always
 * set from the values, so it never keeps its default; a text that needs one has to be read on its
 * own, as `frontierEffort` is.
 */
const texts = [
  "baseUrl",
  "apiKey",
  "managementToken",
  "managementRefreshToken",
  "deepgramApiKey",
  "model",
  "voiceSpeakVoice",
  "hotkey",
  "hotkeyText",
  "hotkeyContext",
  "hotkeyWindow",
  "hotkeyMini",
  "hotkeyInvestigate",
  "hotkeySuggestions",
  "frontier",
  "role",
  "installId",
  "remoteRelayUrl",
  "deviceId",
  "deviceName",
  "workspaceId",
  "workspaceName",
] as const satisfies readonly KeysOf<string>[];

/**
 * Reads each setting from the values by name, so a key that nothing here asks for is dropped. A
 * new setting therefore has to be added to one of the lists above or get its own entry, or else
 * its default is all that anyone sees. The values themselves are not changed, as they may be the
 * ones that `SettingsFile` keeps between reads.
 */
export function normalizeSettings(
  values: UnknownRecord,
  connectors: readonly ConfigurableConnector[],
): StoredSettings & { chatBounds?: WindowBounds } {
  // Worked out ahead because the key is to be missing, not null, when there are no whole bounds.
  // Spreading null at the end of the record adds nothing.
  const chatBounds = normalizeWindowBounds(values.chatBounds);
  // Needs the values as they were stored: it treats an absent `ignoreAgentsMd` differently from a
  // stored one, and in the finished record that key is always present.
  const agentsMd = agentsMdInclusion(values);
  // The order matters, since a later entry replaces an earlier one of the same key: the defaults
  // come first, then the groups of plain settings, then `sharingConsent` and the settings with
  // rules of their own. A stored empty list of excluded commands stays empty; only a value that is
  // no list brings back the defaults, and those as a copy, so that changing the result leaves the
  // shared defaults alone.
  return {
    ...defaults,
    ...fields(texts, (key) => trimmed(values[key])),
    ...fields(plainBooleans, (key) => boolSetting(values, key, defaults[key])),
    ...fields(Object.keys(carefulBooleans) as (keyof typeof carefulBooleans)[], (key) =>
      boolSettingOr(values, key, defaults[key], carefulBooleans[key]),
    ),
    ...sharingConsent(values),
    credentialsStore: oneOf(trimmed(values.credentialsStore), ["auto", "keyring", "file"], "auto"),
    roundBudget: clampRoundBudget(values.roundBudget),
    voiceSpeakRate: clampSpeakRate(values.voiceSpeakRate),
    liveIdleTimeoutMins: idleTimeoutMinutes(values.liveIdleTimeoutMins),
    sessionRetentionDays: clampRetentionDays(values.sessionRetentionDays),
    captureContextLevel: oneOf(values.captureContextLevel, ["minimal", "standard", "rich"], "standard"),
    delegationStrategy: oneOf(values.delegationStrategy, ["fixed", "smart"], "fixed"),
    hookDeletionDisposition: oneOf(
      values.hookDeletionDisposition,
      ["ask", "keep", "archive", "delete"],
      "ask",
    ),
    autoApproveReads: readAutoApproveReads(values),
    includeProjectAgentsMd: agentsMd.project,
    includeGlobalAgentsMd: agentsMd.global,
    commandSandboxExcludedCommands: textList(values.commandSandboxExcludedCommands) ?? [
      ...defaults.commandSandboxExcludedCommands,
    ],
    customInstructions: clipCustomInstructions(values.customInstructions),
    delegationModels: normalizeDelegationModels(values.delegationModels),
    morvaneEffort: isEffortLevel(values.morvaneEffort) ? values.morvaneEffort : "",
    lifecycleChecks: normalizeLifecycleChecks(values.lifecycleChecks),
    frontierModelByHarness: normalizeFrontierModels(values),
    frontierEffort: trimmed(values.frontierEffort) || defaults.frontierEffort,
    allowlist: textList(values.allowlist) ?? [],
    userTools: copiedList(values.userTools),
    triggers: copiedList(values.triggers),
    toolShortcuts: normalizeToolShortcuts(values.toolShortcuts),
    activityHistoryApps: normalizeActivityApps(values.activityHistoryApps),
    customModels: normalizeCustomModels(values.customModels),
    personalSources: normalizePersonalSources(values.personalSources),
    awsProfile: matching(values.awsProfile, /^[A-Za-z0-9._@-]{1,128}$/) || defaults.awsProfile,
    awsRegion: matching(values.awsRegion, /^[a-z]{2}(?:-[a-z]+)+-\d$/) || defaults.awsRegion,
    feedUpdates: normalizeFeedUpdates(values.feedUpdates),
    connectorConfig: normalizeConnectorConfig(values.connectorConfig, connectors),
    account: normalizeAccount(values.account),
    ...(chatBounds && { chatBounds }),
  };
}

/**
 * Reads a group of settings by one rule and gives an object that can be spread into the record.
 * The key type is carried through, so the compiler still knows exactly which settings the group
 * fills.
 */
function fields<Key extends string, Value>(
  keys: readonly Key[],
  read: (key: Key) => Value,
): Record<Key, Value> {
  // The cast is needed because `Object.fromEntries` forgets the exact keys. It holds because every
  // key in the list gets an entry, even where `read` finds nothing stored.
  return Object.fromEntries(keys.map((key) => [key, read(key)])) as Record<Key, Value>;
}

/** The caller may change what it gets; the values may be read again. */
function copiedList(value: unknown): unknown[] {
  // The copy has to be a deep one: with a copy of the list alone, its entries would still be
  // shared with the values, and a change to one trigger would reach them. What is no list becomes
  // a new empty one.
  return Array.isArray(value) && value.length > 0 ? structuredClone(value) : [];
}

/**
 * Gives an empty text for whatever doesn't fit, so that the caller can add its default with `||`.
 * For the region, " us-east-1 " gives "us-east-1", while "US-EAST-1" gives "" and so the default.
 */
function matching(value: unknown, form: RegExp): string {
  const text = trimmed(value);
  // The form must not have the `g` flag, with which `test` would remember its position from one
  // call to the next.
  return form.test(text) ? text : "";
}
