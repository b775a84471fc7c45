/** The settings as pages see them. */
import type { AccountProfile, CustomModel, SettingsRecovery, StoredSettings } from "./settings.ts";

export const shownSettingKeys = [
  "baseUrl",
  "hotkey",
  "hotkeyText",
  "hotkeyContext",
  "hotkeyWindow",
  "hotkeyMini",
  "hotkeyInvestigate",
  "hotkeySuggestions",
  "frontier",
  "model",
  "morvaneReasoning",
  "toolsEnabled",
  "toolShortcuts",
  "captureContextLevel",
  "autoApproveReads",
  "allowContentReads",
  "allowNetworkReads",
  "ignoreAgentsMd",
  "includeProjectAgentsMd",
  "includeGlobalAgentsMd",
  "customInstructions",
  "voiceEnabled",
  "delegationStrategy",
  "delegationModels",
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
  "speculation",
  "useCommunityInstincts",
  "mcpServer",
  "ambientOverlay",
  "showHooksInHistory",
  "hookDeletionDisposition",
  "lifecycleChecks",
  "frontierModelByHarness",
  "frontierEffort",
  "feedUpdates",
  "allowlist",
  "shareModelImprovement",
  "shareProductAnalytics",
  "shareToolSafety",
  "activityHistoryEnabled",
  "activityHistoryApps",
  "sessionModelTrace",
  "sessionRetentionDays",
  "personalAgentEnabled",
  "personalSessionsEphemeral",
  "proactiveContentLogging",
  "personalSources",
  "triggerBarHidden",
  "awsProfile",
  "awsRegion",
] as const satisfies readonly (keyof StoredSettings)[];

export type ShownSettings = Pick<StoredSettings, (typeof shownSettingKeys)[number]>;

/** Resolved values, with what else a page needs to show them. Never a secret. */
export interface SettingsSnapshot extends ShownSettings {
  settingsRecovery: SettingsRecovery | null;
  settingsSources: Record<string, unknown>;
  defaultBaseUrl: string;
  baseUrlSource: string;
  apiKeySet: boolean;
  apiKeySource: string;
  apiKeyEncrypted: boolean;
  credentialsPath: string;
  /** An address and a key are known. */
  configured: boolean;
  account: AccountProfile | null;
  resolvedModel: string;
  models: string[];
  frontierAvailable: string[];
  deviceName: string;
  version: string;
  /** The same values when nothing is stored. */
  defaults: Record<string, unknown>;
  customModels: CustomModel[];
  customModelsAvailable: boolean;
  userToolErrors?: string[];
  [field: string]: unknown;
}
