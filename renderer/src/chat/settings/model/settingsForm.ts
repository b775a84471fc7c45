/** The settings as their screen edits them: texts and switches, made from the resolved record of the main process. */
import { isRecord } from "../../../../../common/records.ts";
import { settingsStoreDefaults, shownWhenEmpty } from "../../../../../common/settings/settingDefaults.ts";
import type { ShownSettings } from "../../../../../common/settings/settings.ts";
import { stripClipMarker } from "./customInstructions.ts";

/** The settings that their screen edits. */
const formKeys = [
  "baseUrl",
  "model",
  "hotkey",
  "hotkeyText",
  "hotkeyContext",
  "hotkeyWindow",
  "hotkeyMini",
  "hotkeyInvestigate",
  "hotkeySuggestions",
  "captureContextLevel",
  "autoApproveReads",
  "allowContentReads",
  "allowNetworkReads",
  "customInstructions",
  "includeProjectAgentsMd",
  "includeGlobalAgentsMd",
  "voiceEnabled",
  "delegationStrategy",
  "morvaneReasoning",
  "toolsEnabled",
  "speculation",
  "ambientOverlay",
  "mcpServer",
  "frontier",
  "frontierEffort",
  "dictationAutoSend",
  "voiceReplies",
  "voiceSpeakRate",
  "voiceSpeakVoice",
  "liveAutoApproveReads",
  "liveIdleTimeoutMins",
  "roundBudget",
  "liveAnnounceExternalJobs",
  "liveAnnounceExternalAgents",
  "liveAnnounceExternalWatches",
  "allowlist",
  "shareModelImprovement",
  "shareProductAnalytics",
  "shareToolSafety",
  "useCommunityInstincts",
  "sessionRetentionDays",
  "sessionModelTrace",
  "personalAgentEnabled",
  "personalSessionsEphemeral",
  "proactiveContentLogging",
  "personalSources",
  "activityHistoryEnabled",
  "activityHistoryApps",
  "triggerBarHidden",
  "awsProfile",
  "awsRegion",
] as const satisfies readonly (keyof ShownSettings)[];

export type FieldKey = (typeof formKeys)[number];
/** Switches as they are, all else as text. */
export type SettingsForm = { [Key in FieldKey]: ShownSettings[Key] extends boolean ? boolean : string };
export type FieldOf<Kind> = { [Key in FieldKey]: SettingsForm[Key] extends Kind ? Key : never }[FieldKey];

/** Lists are edited as one text. */
const listSeparators: Partial<Record<FieldKey, string>> = {
  allowlist: "\n",
  activityHistoryApps: "\n",
  personalSources: ", ",
};

/** What a field shows before the settings have arrived, and for what they leave empty. */
export const settingsDefaults = formOf((key) => {
  // The chord for captures stays empty until it is known which one is bound.
  const usual = { ...settingsStoreDefaults, ...shownWhenEmpty, hotkey: "" }[key];
  if (typeof usual === "boolean") return usual;
  return Array.isArray(usual) ? "" : String(usual);
});

/** Of no use while work that was started elsewhere isn't spoken of at all. */
export const announcementSettingKeys = [
  "liveAnnounceExternalAgents",
  "liveAnnounceExternalWatches",
] as const satisfies readonly FieldKey[];

/** Not in force while voice is off. */
const voiceOnlySettingKeys: readonly FieldKey[] = [
  "dictationAutoSend",
  "voiceReplies",
  "voiceSpeakRate",
  "voiceSpeakVoice",
  "liveAutoApproveReads",
  "liveIdleTimeoutMins",
  "liveAnnounceExternalJobs",
  ...announcementSettingKeys,
];

/** Always saved together. */
export const privacySettingKeys = [
  "shareModelImprovement",
  "shareProductAnalytics",
  "shareToolSafety",
  "useCommunityInstincts",
] as const satisfies readonly FieldOf<boolean>[];

/** Where the value of a connection setting is from. */
export const settingsSourceLabels: Readonly<Record<string, string>> = {
  settings: "saved here",
  environment: "from MORVANE_* environment",
  file: "from credentials file",
  default: "default",
  none: "not set",
};

export function toSettingsForm(settings: { readonly [Key in FieldKey]?: unknown }): SettingsForm {
  return formOf((key) => fieldValue(key, settings[key], settingsDefaults[key]));
}

function formOf(fieldOf: (key: FieldKey) => string | boolean): SettingsForm {
  return Object.fromEntries(formKeys.map((key) => [key, fieldOf(key)])) as SettingsForm;
}

function fieldValue(key: FieldKey, value: unknown, fallback: string | boolean): string | boolean {
  const separator = listSeparators[key];
  if (separator) return formLines(value, separator);
  if (typeof fallback === "boolean") return formFlag(value, fallback);
  if (key === "delegationStrategy") return value === "smart" ? "smart" : "fixed";
  const text = formText(value, fallback);
  return key === "customInstructions" ? stripClipMarker(text) : text;
}

function formText(value: unknown, fallback: string): string {
  return String(value ?? "") || fallback;
}

function formFlag(value: unknown, fallback: boolean): boolean {
  return Boolean(value ?? fallback);
}

function formLines(value: unknown, separator: string): string {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === "string").join(separator) : "";
}

/** The form of the values that hold when nothing is stored. */
export function baselineForm(settings: { defaults?: unknown }): SettingsForm {
  return isRecord(settings.defaults) ? toSettingsForm(settings.defaults) : settingsDefaults;
}

export function isFieldModified(form: SettingsForm, baseline: SettingsForm, key: FieldKey): boolean {
  if (key === "allowlist") return normalizeLines(form.allowlist) !== normalizeLines(baseline.allowlist);
  return form[key] !== baseline[key];
}

/** Whether a setting is in force; all that aren't about voice always are. */
export function isVoiceSettingActive(form: SettingsForm, key: FieldKey): boolean {
  if (!voiceOnlySettingKeys.includes(key)) return true;
  const isAnnouncement = (announcementSettingKeys as readonly FieldKey[]).includes(key);
  return form.voiceEnabled && (!isAnnouncement || form.liveAnnounceExternalJobs);
}

/** Blank lines and blanks around a line change nothing. */
function normalizeLines(text: string): string {
  return linesOf(text).join("\n");
}

/** The lines of a text that say something. */
export function linesOf(text: string): string[] {
  return text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
}
