/**
 * Each setting in one row: how it is read from what people and older versions wrote, what a page may set and see, and
 * in which form it is stored. What holds without it stands in `settingsStoreDefaults`.
 */
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import { isRecord, oneOf, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { isEffortLevel } from "../../../common/settings/modelLevels.ts";
import { settingsStoreDefaults, shownWhenEmpty } from "../../../common/settings/settingDefaults.ts";
import { boolFromText, boolSettingOr } from "../../../common/settings/settingReaders.ts";
import type { ShownSettings, StoredSettings } from "../../../common/settings/settings.ts";
import { clampSpeakRate } from "../../../common/settings/speakRate.ts";
import { normalizeCustomModels } from "../model/customModels.ts";
import { normalizeFeedUpdates } from "./feedPolicies.ts";
import {
  frontierEfforts,
  isCatalogModel,
  isFrontierHarness,
  normalizeDelegationModels,
} from "./harnesses.ts";
import { normalizeLifecycleChecks } from "./lifecycleCheckRecords.ts";
import {
  agentsMdInclusion,
  clampRetentionDays,
  clampRoundBudget,
  clipCustomInstructions,
  idleTimeoutMinutes,
  isAwsProfileName,
  isAwsRegion,
  normalizeAccount,
  normalizeActivityApps,
  normalizeFrontierModels,
  normalizePersonalSources,
  normalizeToolShortcuts,
  normalizeWindowBounds,
  readAutoApproveReads,
  textList,
  uniqueTexts,
} from "./settingValues.ts";
import { sharingConsent } from "./sharing.ts";

/** The value as it may be stored; undefined for one that isn't taken. */
export type PageCheck = (value: unknown) => unknown;

export interface SettingRow<Value> {
  /** From all that the scopes hold, since some settings had other names before. */
  read(values: UnknownRecord, key: string, usual: Value): Value;
  /** Left out, no page may set it. "above" is checked by what lies above this layer. */
  fromPage?: PageCheck | "above";
  stored?(value: unknown): unknown;
  /** A patch names only the entries that change. */
  merged?: true;
  /** Pages see it. */
  shown?: true;
  /**
   * Decides what runs unasked, whom the user's words and key are sent to, or which chats are removed: programs outside
   * need the user's word.
   */
  guarded?: true;
}

type ShownRow<Value> = SettingRow<Value> & { shown: true };
type HiddenRow<Value> = SettingRow<Value> & { shown?: undefined };

/** `ShownSettings` says what pages see; a row that says otherwise doesn't compile. */
type SettingsTable = {
  [Key in keyof StoredSettings]: Key extends keyof ShownSettings
    ? ShownRow<StoredSettings[Key]>
    : HiddenRow<StoredSettings[Key]>;
};

const pageText: PageCheck = (value) => (typeof value === "string" ? value : undefined);
const pageFlag: PageCheck = (value) => (typeof value === "boolean" ? value : undefined);
const given =
  (normalize: PageCheck): PageCheck =>
  (value) =>
    value === undefined ? undefined : normalize(value);
const pageNumber =
  (normalize: (value: number) => number | undefined): PageCheck =>
  (value) =>
    typeof value === "number" && Number.isFinite(value) ? normalize(value) : undefined;
const pageList =
  (normalize: PageCheck): PageCheck =>
  (value) =>
    Array.isArray(value) ? normalize(value) : undefined;
const pageListOrText =
  (normalize: PageCheck): PageCheck =>
  (value) =>
    Array.isArray(value) || typeof value === "string" ? normalize(value) : undefined;
/** A record that has something left. */
const pageEntries =
  (normalize: (record: UnknownRecord) => object): PageCheck =>
  (value) => {
    const kept = isRecord(value) ? normalize(value) : {};
    return Object.keys(kept).length > 0 ? kept : undefined;
  };

/** A text that only the program sets. */
const text: HiddenRow<string> = { read: (values, key) => trimmed(values[key]) };
const editableText: ShownRow<string> = { ...text, fromPage: pageText, shown: true };

/** A yes or no. */
const flag: ShownRow<boolean> = {
  shown: true,
  read: (values, key, usual) => boolSettingOr(values, key, usual, usual),
  fromPage: pageFlag,
};

/** What can't be read counts as no. */
const carefulFlag: ShownRow<boolean> = {
  ...flag,
  read: (values, key, usual) => boolSettingOr(values, key, usual, false),
};

/** One that has its own way to be set, such as a question. */
const ownFlag: HiddenRow<boolean> = { read: flag.read };

function choice<Word extends string>(...words: Word[]): ShownRow<Word> {
  return {
    shown: true,
    read: (values, key, usual) => oneOf(values[key], words, usual),
    fromPage: (value) => words.find((word) => word === value),
  };
}

/** A copy, since what is handed out is frozen and the values of a file are kept. */
function rawList(values: UnknownRecord, key: string): unknown[] {
  const value = values[key];
  return Array.isArray(value) ? structuredClone(value) : [];
}

const settingsTable: SettingsTable = {
  // The model service and the account
  baseUrl: {
    ...editableText,
    guarded: true,
    // The built-in address is never pinned, so that it can change with the program.
    stored: (value) => (trimmed(value) === makerEndpoints.modelService ? "" : trimmed(value)),
  },
  apiKey: text,
  managementToken: text,
  managementRefreshToken: text,
  credentialsStore: {
    read: (values, key, usual) => oneOf(trimmed(values[key]), ["auto", "keyring", "file"], usual),
  },
  workspaceId: text,
  workspaceName: text,
  model: editableText,
  morvaneReasoning: flag,
  morvaneEffort: {
    read: (values, key) => (isEffortLevel(values[key]) ? String(values[key]) : ""),
    fromPage: (value) => (value === "" || isEffortLevel(value) ? value : undefined),
  },
  customModels: {
    guarded: true,
    read: (values, key) => normalizeCustomModels(values[key]),
    fromPage: pageList((value) => value),
    stored: normalizeCustomModels,
  },
  account: { read: (values, key) => normalizeAccount(values[key]) },
  role: text,
  installId: text,
  onboarded: ownFlag,

  // Voice
  deepgramApiKey: {
    ...text,
    // A blank key changes nothing; it isn't a way to remove one.
    fromPage: (value) => trimmed(value) || undefined,
  },
  voiceEnabled: flag,
  dictationAutoSend: flag,
  voiceReplies: flag,
  voiceSpeakRate: {
    shown: true,
    read: (values, key) => clampSpeakRate(values[key]),
    fromPage: given(clampSpeakRate),
  },
  voiceSpeakVoice: {
    ...editableText,
    fromPage: (value) => (typeof value === "string" ? value.trim() : undefined),
  },
  liveAutoApproveReads: { ...carefulFlag, guarded: true },
  liveConsentAccepted: ownFlag,
  liveIdleTimeoutMins: {
    shown: true,
    read: (values, key) => idleTimeoutMinutes(values[key]),
    fromPage: pageNumber((value) => (value >= 1 ? Math.round(value) : undefined)),
  },
  liveAnnounceExternalJobs: flag,
  liveAnnounceExternalAgents: flag,
  liveAnnounceExternalWatches: flag,

  // Shortcuts and captures
  hotkey: editableText,
  hotkeyText: editableText,
  hotkeyContext: editableText,
  hotkeyWindow: editableText,
  hotkeyMini: editableText,
  hotkeyInvestigate: editableText,
  hotkeySuggestions: editableText,
  toolShortcuts: {
    shown: true,
    read: (values, key) => normalizeToolShortcuts(values[key]),
    fromPage: given(normalizeToolShortcuts),
  },
  captureContextLevel: choice("minimal", "standard", "rich"),

  // What the agent may do, and what it is told
  autoApproveReads: {
    ...flag,
    guarded: true,
    read: (values) => readAutoApproveReads(values),
  },
  allowContentReads: { ...flag, guarded: true },
  allowNetworkReads: { ...carefulFlag, guarded: true },
  confinePlacelessReads: ownFlag,
  commandSandboxEnabled: ownFlag,
  commandSandboxExcludedCommands: {
    read: (values, key, usual) => textList(values[key]) ?? [...usual],
    stored: uniqueTexts,
  },
  roundBudget: {
    shown: true,
    read: (values, key) => clampRoundBudget(values[key]),
    fromPage: pageNumber((value) => clampRoundBudget(value)),
  },
  ignoreAgentsMd: flag,
  includeProjectAgentsMd: { ...flag, read: (values) => agentsMdInclusion(values).project },
  includeGlobalAgentsMd: { ...flag, read: (values) => agentsMdInclusion(values).global },
  customInstructions: {
    shown: true,
    read: (values, key) => clipCustomInstructions(values[key]),
    fromPage: (value) => (typeof value === "string" ? clipCustomInstructions(value) : undefined),
    stored: clipCustomInstructions,
  },
  lifecycleChecks: {
    shown: true,
    guarded: true,
    read: (values, key) => normalizeLifecycleChecks(values[key]),
    fromPage: pageList(normalizeLifecycleChecks),
  },
  allowlist: {
    shown: true,
    guarded: true,
    read: (values, key) => textList(values[key]) ?? [],
    fromPage: "above",
    stored: uniqueTexts,
  },

  // Tools and connectors
  toolsEnabled: flag,
  userTools: { read: rawList, fromPage: "above" },
  connectorConfig: {
    read: (values, key) => (isRecord(values[key]) ? (structuredClone(values[key]) as never) : {}),
    fromPage: "above",
    merged: true,
  },
  feedUpdates: {
    shown: true,
    read: (values, key) => normalizeFeedUpdates(values[key]),
    fromPage: pageEntries(normalizeFeedUpdates),
    merged: true,
  },
  awsProfile: {
    shown: true,
    read: (values, key, usual) => awsValue(values[key], isAwsProfileName, usual),
    fromPage: (value) => (value === "" || isAwsProfileName(value) ? value : undefined),
  },
  awsRegion: {
    shown: true,
    read: (values, key, usual) => awsValue(values[key], isAwsRegion, usual),
    fromPage: (value) => (isAwsRegion(value) ? value : undefined),
  },

  // Delegation
  frontier: editableText,
  frontierModelByHarness: {
    shown: true,
    read: (values) => normalizeFrontierModels(values),
    fromPage: pageEntries((models) =>
      Object.fromEntries(
        Object.entries(models).filter(
          ([harness, model]) => isFrontierHarness(harness) && isCatalogModel(harness, model),
        ),
      ),
    ),
    merged: true,
  },
  frontierEffort: {
    shown: true,
    read: (values, key, usual) => trimmed(values[key]) || usual,
    fromPage: (value) => frontierEfforts.find((effort) => effort === value),
  },
  delegationStrategy: choice("fixed", "smart"),
  delegationModels: {
    shown: true,
    read: (values, key) => normalizeDelegationModels(values[key]),
    fromPage: pageList(normalizeDelegationModels),
    stored: normalizeDelegationModels,
  },

  // Automation and suggestions
  triggers: { read: rawList },
  triggerBarHidden: flag,
  speculation: flag,
  ambientOverlay: flag,
  useCommunityInstincts: flag,
  showHooksInHistory: flag,
  hookDeletionDisposition: choice("ask", "keep", "archive", "delete"),
  personalAgentEnabled: flag,
  personalSessionsEphemeral: flag,
  proactiveContentLogging: flag,
  personalSources: {
    shown: true,
    read: (values, key) => normalizePersonalSources(values[key]),
    fromPage: pageListOrText(normalizePersonalSources),
    stored: normalizePersonalSources,
  },

  // Privacy
  shareModelImprovement: {
    shown: true,
    read: (values) => sharingConsent(values).shareModelImprovement,
  },
  shareProductAnalytics: {
    shown: true,
    read: (values) => sharingConsent(values).shareProductAnalytics,
  },
  shareToolSafety: { shown: true, read: (values) => sharingConsent(values).shareToolSafety },
  shareScreenContext: ownFlag,
  telemetryPrompted: ownFlag,
  activityHistoryEnabled: { ...flag, stored: (value) => boolFromText(value) ?? false },
  activityHistoryApps: {
    shown: true,
    read: (values, key) => normalizeActivityApps(values[key]),
    fromPage: pageListOrText(normalizeActivityApps),
    stored: normalizeActivityApps,
  },
  sessionModelTrace: flag,
  sessionRetentionDays: {
    shown: true,
    guarded: true,
    read: (values, key) => clampRetentionDays(values[key]),
    fromPage: pageNumber((value) => clampRetentionDays(value)),
    stored: (value) => clampRetentionDays(value),
  },

  // Windows
  chatBounds: { read: (values, key) => normalizeWindowBounds(values[key]) },

  // Outside agents and own devices
  mcpServer: flag,
  remoteEnabled: ownFlag,
  remoteRelayUrl: text,
  deviceId: text,
  deviceName: text,
};

const keys = Object.keys(settingsTable) as (keyof StoredSettings)[];

/** A complete and valid record of whatever the scopes hold. */
export function normalizeSettings(values: UnknownRecord): StoredSettings {
  return Object.fromEntries(
    keys.map((key) => [key, settingsTable[key].read(values, key, settingsStoreDefaults[key] as never)]),
  ) as unknown as StoredSettings;
}

/** What pages see of the settings. */
export function shownSettings(settings: Readonly<StoredSettings>): ShownSettings {
  const seen = keys.filter((key) => settingsTable[key].shown);
  const whenEmpty: Partial<ShownSettings> = { baseUrl: makerEndpoints.modelService, ...shownWhenEmpty };
  return Object.fromEntries(
    seen.map((key) => [key, settings[key] || (whenEmpty[key as keyof ShownSettings] ?? settings[key])]),
  ) as unknown as ShownSettings;
}

export function settingRow(key: string): SettingRow<unknown> | null {
  return Object.hasOwn(settingsTable, key)
    ? (settingsTable[key as keyof StoredSettings] as SettingRow<unknown>)
    : null;
}

function awsValue(value: unknown, isValid: (value: unknown) => boolean, fallback: string): string {
  const name = trimmed(value);
  return isValid(name) ? name : fallback;
}
