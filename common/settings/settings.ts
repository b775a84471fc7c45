/** The program's one flat record of preferences, credentials and small pieces of identity. Always complete. */

export type DelegationStrategy = "fixed" | "smart";
export type CaptureContextLevel = "minimal" | "standard" | "rich";
export type CredentialsStore = "auto" | "keyring" | "file";
export type HookDeletionDisposition = "ask" | "keep" | "archive" | "delete";
export type FeedPolicy = "auto" | "manual" | "off" | "inherit";
export type FrontierEffort = "low" | "medium" | "high";
export type SettingsScope = "user" | "project" | "local" | "flag" | "policy";

export interface DelegationModel {
  harness: string;
  model: string;
  effort: FrontierEffort;
}

export interface ToolShortcut {
  tool: string;
  hotkey: string;
}

export interface AccountProfile {
  name: string;
  email: string;
  workspace: string;
  /** A data URL, or empty. */
  avatar: string;
}

export interface CustomModel {
  /** Unique; what the user picks. */
  label: string;
  url: string;
  variant: string;
}

/** A model of a coding-agent program that work can be handed to. */
export interface FrontierModel {
  id: string;
  label: string;
  generation: number;
  /** Strength within the program's family. */
  power: number;
}

/** A command of the user's that runs before or after tool calls and may forbid them. */
export interface LifecycleCheck {
  id: string;
  name: string;
  event: "before_tool_call" | "after_tool_call";
  command: string;
  /** Empty or with "*": every tool. */
  tools: string[];
  enabled: boolean;
  timeoutMs: number;
}

export interface WindowBounds {
  x?: number;
  y?: number;
  width: number;
  height: number;
}

/** A problem with the settings file that the user should hear of. */
export interface SettingsRecovery {
  reason: "corrupt" | "unreadable";
  /** Where a corrupt file was moved; empty for an unreadable one, which stays. */
  backupPath: string;
  detail: string;
}

/** The settings that pages see as they are. */
export interface ShownSettings {
  baseUrl: string;
  model: string;
  dictationAutoSend: boolean;
  voiceReplies: boolean;
  voiceSpeakRate: number;
  voiceSpeakVoice: string;
  liveAutoApproveReads: boolean;
  liveIdleTimeoutMins: number;
  roundBudget: number;
  liveAnnounceExternalJobs: boolean;
  liveAnnounceExternalAgents: boolean;
  liveAnnounceExternalWatches: boolean;
  hotkey: string;
  hotkeyText: string;
  hotkeyContext: string;
  hotkeyWindow: string;
  hotkeyMini: string;
  hotkeyInvestigate: string;
  hotkeySuggestions: string;
  toolShortcuts: ToolShortcut[];
  captureContextLevel: CaptureContextLevel;
  autoApproveReads: boolean;
  allowContentReads: boolean;
  allowNetworkReads: boolean;
  ignoreAgentsMd: boolean;
  includeProjectAgentsMd: boolean;
  includeGlobalAgentsMd: boolean;
  customInstructions: string;
  voiceEnabled: boolean;
  delegationStrategy: DelegationStrategy;
  delegationModels: DelegationModel[];
  morvaneReasoning: boolean;
  toolsEnabled: boolean;
  speculation: boolean;
  useCommunityInstincts: boolean;
  mcpServer: boolean;
  ambientOverlay: boolean;
  showHooksInHistory: boolean;
  hookDeletionDisposition: HookDeletionDisposition;
  lifecycleChecks: LifecycleCheck[];
  frontier: string;
  frontierModelByHarness: Record<string, string>;
  frontierEffort: string;
  allowlist: string[];
  triggerBarHidden: boolean;
  shareModelImprovement: boolean;
  shareProductAnalytics: boolean;
  shareToolSafety: boolean;
  activityHistoryEnabled: boolean;
  activityHistoryApps: string[];
  sessionModelTrace: boolean;
  sessionRetentionDays: number;
  personalAgentEnabled: boolean;
  personalSessionsEphemeral: boolean;
  proactiveContentLogging: boolean;
  personalSources: string[];
  awsProfile: string;
  awsRegion: string;
  feedUpdates: Record<string, FeedPolicy>;
}

/** What is stored, each key with its value or default. How each is read and checked: `settingsTable`. */
export interface StoredSettings extends ShownSettings {
  apiKey: string;
  managementToken: string;
  managementRefreshToken: string;
  credentialsStore: CredentialsStore;
  workspaceId: string;
  workspaceName: string;
  deepgramApiKey: string;
  liveConsentAccepted: boolean;
  confinePlacelessReads: boolean;
  commandSandboxEnabled: boolean;
  commandSandboxExcludedCommands: string[];
  morvaneEffort: string;
  /** As stored; parsed where tools are built. */
  userTools: unknown[];
  /** As stored; parsed where triggers are used. */
  triggers: unknown[];
  shareScreenContext: boolean;
  customModels: CustomModel[];
  connectorConfig: Record<string, Record<string, string>>;
  telemetryPrompted: boolean;
  onboarded: boolean;
  role: string;
  installId: string;
  account: AccountProfile | null;
  /** Where the chat window stood; null until it has been moved. */
  chatBounds: WindowBounds | null;
  remoteEnabled: boolean;
  remoteRelayUrl: string;
  deviceId: string;
  deviceName: string;
}

export interface Settings extends StoredSettings {
  /** Credentials are stored that can't be opened here. */
  credentialsSealed: boolean;
  /** The keys of secrets that can't be read until the user has unlocked the keyring. */
  lockedSecrets: readonly string[];
  apiKeyEncrypted: boolean;
  managementTokenEncrypted: boolean;
  settingsRecovery: SettingsRecovery | null;
  /** Which scope set a key last. */
  settingsSources: Partial<Record<string, SettingsScope>>;
}
