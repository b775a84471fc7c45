/**
 * Each setting in one row: what holds without it, how it is read from what people and older versions wrote, what a
 * page may set and see, and in which form it is stored. A new setting is a row here and a field of `StoredSettings`,
 * or of `ShownSettings` when pages see it.
 */
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import { isRecord, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { isEffortLevel } from "../../../common/settings/modelLevels.ts";
import { boolFromText, boolSettingOr } from "../../../common/settings/settingReaders.ts";
import type { ShownSettings, StoredSettings } from "../../../common/settings/settings.ts";
import { clampSpeakRate } from "../../../common/settings/speakRate.ts";
import { defaultHotkeys } from "../../../common/shortcuts/shortcutBindings.ts";
import { normalizeCustomModels } from "../model/customModels.ts";
import { normalizeFeedUpdates } from "./feedPolicies.ts";
import {
  defaultHarnessModels,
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
  oneOf,
  readAutoApproveReads,
  textList,
  uniqueTexts,
} from "./settingValues.ts";
import { sharingConsent } from "./sharing.ts";

/** The value as it may be stored; undefined for one that isn't taken. */
export type PageCheck = (value: unknown) => unknown;

export interface SettingRow<Value> {
  default: Value;
  /** From all that the scopes hold, since some settings had other names before. */
  read(values: UnknownRecord, key: string): Value;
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
  /** What they see in place of an empty value. */
  whenEmpty?: Value;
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
const text: HiddenRow<string> = { default: "", read: (values, key) => trimmed(values[key]) };
const editableText: ShownRow<string> = { ...text, fromPage: pageText, shown: true };

/** A yes or no; what can't be read counts as the careful answer, where there is one. */
function flag(whenAbsent: boolean, whenUnreadable = whenAbsent): ShownRow<boolean> {
  return {
    shown: true,
    default: whenAbsent,
    read: (values, key) => boolSettingOr(values, key, whenAbsent, whenUnreadable),
    fromPage: pageFlag,
  };
}

/** One that has its own way to be set, such as a question. */
function ownFlag(whenAbsent: boolean): HiddenRow<boolean> {
  return { ...flag(whenAbsent), fromPage: undefined, shown: undefined };
}

function choice<Word extends string>(words: readonly Word[], whenAbsent: Word): ShownRow<Word> {
  return {
    shown: true,
    default: whenAbsent,
    read: (values, key) => oneOf(values[key], words, whenAbsent),
    fromPage: (value) => words.find((word) => word === value),
  };
}

/** A copy, since what is handed out is frozen and the values of a file are kept. */
function rawList(values: UnknownRecord, key: string): unknown[] {
  const value = values[key];
  return Array.isArray(value) ? structuredClone(value) : [];
}

export const settingsTable: SettingsTable = {
  // The model service and the account
  baseUrl: {
    ...editableText,
    guarded: true,
    whenEmpty: makerEndpoints.modelService,
    // The built-in address is never pinned, so that it can change with the program.
    stored: (value) => (trimmed(value) === makerEndpoints.modelService ? "" : trimmed(value)),
  },
  apiKey: text,
  managementToken: text,
  managementRefreshToken: text,
  credentialsStore: {
    default: "auto",
    read: (values, key) => oneOf(trimmed(values[key]), ["auto", "keyring", "file"], "auto"),
  },
  workspaceId: text,
  workspaceName: text,
  model: editableText,
  morvaneReasoning: flag(true),
  morvaneEffort: {
    default: "",
    read: (values, key) => (isEffortLevel(values[key]) ? String(values[key]) : ""),
    fromPage: (value) => (value === "" || isEffortLevel(value) ? value : undefined),
  },
  customModels: {
    guarded: true,
    default: [],
    read: (values, key) => normalizeCustomModels(values[key]),
    fromPage: pageList((value) => value),
    stored: normalizeCustomModels,
  },
  account: { default: null, read: (values, key) => normalizeAccount(values[key]) },
  role: text,
  installId: text,
  onboarded: ownFlag(false),

  // Voice
  deepgramApiKey: {
    ...text,
    // A blank key changes nothing; it isn't a way to remove one.
    fromPage: (value) => trimmed(value) || undefined,
  },
  voiceEnabled: flag(false),
  dictationAutoSend: flag(true),
  voiceReplies: flag(true),
  voiceSpeakRate: {
    shown: true,
    default: 1,
    read: (values, key) => clampSpeakRate(values[key]),
    fromPage: given(clampSpeakRate),
  },
  voiceSpeakVoice: {
    ...editableText,
    fromPage: (value) => (typeof value === "string" ? value.trim() : undefined),
  },
  liveAutoApproveReads: { ...flag(true, false), guarded: true },
  liveConsentAccepted: ownFlag(false),
  liveIdleTimeoutMins: {
    shown: true,
    default: 30,
    read: (values, key) => idleTimeoutMinutes(values[key]),
    fromPage: pageNumber((value) => (value >= 1 ? Math.round(value) : undefined)),
  },
  liveAnnounceExternalJobs: flag(false),
  liveAnnounceExternalAgents: flag(true),
  liveAnnounceExternalWatches: flag(true),

  // Shortcuts and captures
  hotkey: { ...editableText, whenEmpty: defaultHotkeys.hotkey },
  hotkeyText: { ...editableText, whenEmpty: defaultHotkeys.hotkeyText },
  hotkeyContext: { ...editableText, whenEmpty: defaultHotkeys.hotkeyContext },
  hotkeyWindow: { ...editableText, whenEmpty: defaultHotkeys.hotkeyWindow },
  hotkeyMini: { ...editableText, whenEmpty: defaultHotkeys.hotkeyMini },
  hotkeyInvestigate: { ...editableText, whenEmpty: defaultHotkeys.hotkeyInvestigate },
  hotkeySuggestions: { ...editableText, whenEmpty: defaultHotkeys.hotkeySuggestions },
  toolShortcuts: {
    shown: true,
    default: [],
    read: (values, key) => normalizeToolShortcuts(values[key]),
    fromPage: given(normalizeToolShortcuts),
  },
  captureContextLevel: choice(["minimal", "standard", "rich"], "standard"),

  // What the agent may do, and what it is told
  autoApproveReads: {
    ...flag(false),
    guarded: true,
    read: (values) => readAutoApproveReads(values),
  },
  allowContentReads: { ...flag(false), guarded: true },
  allowNetworkReads: { ...flag(true, false), guarded: true },
  confinePlacelessReads: ownFlag(true),
  commandSandboxEnabled: ownFlag(false),
  commandSandboxExcludedCommands: {
    default: ["docker:*", "make:*"],
    read: (values, key) => textList(values[key]) ?? ["docker:*", "make:*"],
    stored: uniqueTexts,
  },
  roundBudget: {
    shown: true,
    default: 16,
    read: (values, key) => clampRoundBudget(values[key]),
    fromPage: pageNumber((value) => clampRoundBudget(value)),
  },
  ignoreAgentsMd: flag(true),
  includeProjectAgentsMd: { ...flag(true), read: (values) => agentsMdInclusion(values).project },
  includeGlobalAgentsMd: { ...flag(false), read: (values) => agentsMdInclusion(values).global },
  customInstructions: {
    shown: true,
    default: "",
    read: (values, key) => clipCustomInstructions(values[key]),
    fromPage: (value) => (typeof value === "string" ? clipCustomInstructions(value) : undefined),
    stored: clipCustomInstructions,
  },
  lifecycleChecks: {
    shown: true,
    guarded: true,
    default: [],
    read: (values, key) => normalizeLifecycleChecks(values[key]),
    fromPage: pageList(normalizeLifecycleChecks),
  },
  allowlist: {
    shown: true,
    guarded: true,
    default: [],
    read: (values, key) => textList(values[key]) ?? [],
    fromPage: "above",
    stored: uniqueTexts,
  },

  // Tools and connectors
  toolsEnabled: flag(true),
  userTools: { default: [], read: rawList, fromPage: "above" },
  connectorConfig: {
    default: {},
    read: (values, key) => (isRecord(values[key]) ? (structuredClone(values[key]) as never) : {}),
    fromPage: "above",
    merged: true,
  },
  feedUpdates: {
    shown: true,
    default: {},
    read: (values, key) => normalizeFeedUpdates(values[key]),
    fromPage: pageEntries(normalizeFeedUpdates),
    merged: true,
  },
  awsProfile: {
    shown: true,
    default: "",
    read: (values, key) => awsValue(values[key], isAwsProfileName, ""),
    fromPage: (value) => (value === "" || isAwsProfileName(value) ? value : undefined),
  },
  awsRegion: {
    shown: true,
    default: "us-west-2",
    read: (values, key) => awsValue(values[key], isAwsRegion, "us-west-2"),
    fromPage: (value) => (isAwsRegion(value) ? value : undefined),
  },

  // Delegation
  frontier: { ...editableText, whenEmpty: "off" },
  frontierModelByHarness: {
    shown: true,
    default: defaultHarnessModels,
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
    default: "medium",
    read: (values, key) => trimmed(values[key]) || "medium",
    fromPage: (value) => frontierEfforts.find((effort) => effort === value),
  },
  delegationStrategy: choice(["fixed", "smart"], "fixed"),
  delegationModels: {
    shown: true,
    default: [],
    read: (values, key) => normalizeDelegationModels(values[key]),
    fromPage: pageList(normalizeDelegationModels),
    stored: normalizeDelegationModels,
  },

  // Automation and suggestions
  triggers: { default: [], read: rawList },
  triggerBarHidden: flag(false),
  speculation: flag(false),
  ambientOverlay: flag(false),
  useCommunityInstincts: flag(false),
  showHooksInHistory: flag(true),
  hookDeletionDisposition: choice(["ask", "keep", "archive", "delete"], "ask"),
  personalAgentEnabled: flag(false),
  personalSessionsEphemeral: flag(true),
  proactiveContentLogging: flag(false),
  personalSources: {
    shown: true,
    default: [],
    read: (values, key) => normalizePersonalSources(values[key]),
    fromPage: pageListOrText(normalizePersonalSources),
    stored: normalizePersonalSources,
  },

  // Privacy
  shareModelImprovement: {
    shown: true,
    default: false,
    read: (values) => sharingConsent(values).shareModelImprovement,
  },
  shareProductAnalytics: {
    shown: true,
    default: true,
    read: (values) => sharingConsent(values).shareProductAnalytics,
  },
  shareToolSafety: { shown: true, default: true, read: (values) => sharingConsent(values).shareToolSafety },
  shareScreenContext: ownFlag(false),
  telemetryPrompted: ownFlag(false),
  activityHistoryEnabled: { ...flag(false), stored: (value) => boolFromText(value) ?? false },
  activityHistoryApps: {
    shown: true,
    default: [],
    read: (values, key) => normalizeActivityApps(values[key]),
    fromPage: pageListOrText(normalizeActivityApps),
    stored: normalizeActivityApps,
  },
  sessionModelTrace: flag(false),
  sessionRetentionDays: {
    shown: true,
    guarded: true,
    default: 30,
    read: (values, key) => clampRetentionDays(values[key]),
    fromPage: pageNumber((value) => clampRetentionDays(value)),
    stored: (value) => clampRetentionDays(value),
  },

  // Windows
  chatBounds: { default: null, read: (values, key) => normalizeWindowBounds(values[key]) },

  // Outside agents and own devices
  mcpServer: flag(true),
  remoteEnabled: ownFlag(false),
  remoteRelayUrl: text,
  deviceId: text,
  deviceName: text,
};

const keys = Object.keys(settingsTable) as (keyof StoredSettings)[];

/** What holds where no scope sets a key. Never handed out itself. */
export const settingsStoreDefaults = Object.fromEntries(
  keys.map((key) => [key, settingsTable[key].default]),
) as unknown as Readonly<StoredSettings>;

/** A complete and valid record of whatever the scopes hold. */
export function normalizeSettings(values: UnknownRecord): StoredSettings {
  return Object.fromEntries(
    keys.map((key) => [key, settingsTable[key].read(values, key)]),
  ) as unknown as StoredSettings;
}

/** What pages see of the settings. */
export function shownSettings(settings: Readonly<StoredSettings>): ShownSettings {
  const seen = keys.filter((key) => settingsTable[key].shown);
  return Object.fromEntries(
    seen.map((key) => [key, settings[key] || (settingsTable[key].whenEmpty ?? settings[key])]),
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
