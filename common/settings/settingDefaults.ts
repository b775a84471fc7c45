/** What holds for each setting while nothing else is stored, and between which limits it can be set. */
import type { ShownSettings, StoredSettings } from "./settings.ts";

/** Never handed out itself: whoever reads the settings gets copies of its lists and records. */
export const settingsStoreDefaults = {
  // The model service and the account
  baseUrl: "",
  apiKey: "",
  managementToken: "",
  managementRefreshToken: "",
  credentialsStore: "auto",
  workspaceId: "",
  workspaceName: "",
  model: "",
  morvaneReasoning: true,
  morvaneEffort: "",
  customModels: [],
  account: null,
  role: "",
  installId: "",
  onboarded: false,

  // Voice
  deepgramApiKey: "",
  voiceEnabled: false,
  dictationAutoSend: true,
  voiceReplies: true,
  voiceSpeakRate: 1,
  voiceSpeakVoice: "",
  liveAutoApproveReads: true,
  liveConsentAccepted: false,
  liveIdleTimeoutMins: 30,
  liveAnnounceExternalJobs: false,
  liveAnnounceExternalAgents: true,
  liveAnnounceExternalWatches: true,

  // Shortcuts and captures
  hotkey: "",
  hotkeyText: "",
  hotkeyContext: "",
  hotkeyWindow: "",
  hotkeyMini: "",
  hotkeyInvestigate: "",
  hotkeySuggestions: "",
  toolShortcuts: [],
  captureContextLevel: "standard",

  // What the agent may do, and what it is told
  autoApproveReads: false,
  allowContentReads: false,
  allowNetworkReads: true,
  confinePlacelessReads: true,
  commandSandboxEnabled: false,
  commandSandboxExcludedCommands: ["docker:*", "make:*"],
  roundBudget: 16,
  ignoreAgentsMd: true,
  includeProjectAgentsMd: true,
  includeGlobalAgentsMd: false,
  customInstructions: "",
  lifecycleChecks: [],
  allowlist: [],

  // Tools and connectors
  toolsEnabled: true,
  userTools: [],
  connectorConfig: {},
  feedUpdates: {},
  awsProfile: "",
  awsRegion: "us-west-2",

  // Delegation
  frontier: "",
  frontierModelByHarness: { claude: "claude-opus-5", codex: "gpt-5.6-sol" },
  frontierEffort: "medium",
  delegationStrategy: "fixed",
  delegationModels: [],

  // Automation and suggestions
  triggers: [],
  triggerBarHidden: false,
  speculation: false,
  ambientOverlay: false,
  useCommunityInstincts: false,
  showHooksInHistory: true,
  hookDeletionDisposition: "ask",
  personalAgentEnabled: false,
  personalSessionsEphemeral: true,
  proactiveContentLogging: false,
  personalSources: [],

  // Privacy
  shareModelImprovement: false,
  shareProductAnalytics: true,
  shareToolSafety: true,
  shareScreenContext: false,
  telemetryPrompted: false,
  activityHistoryEnabled: false,
  activityHistoryApps: [],
  sessionModelTrace: false,
  sessionRetentionDays: 30,

  // Windows
  chatBounds: null,

  // Outside agents and own devices
  mcpServer: true,
  remoteEnabled: false,
  remoteRelayUrl: "",
  deviceId: "",
  deviceName: "",
} satisfies StoredSettings;

/** What is bound while the setting is empty. */
export const defaultHotkeys = {
  hotkey: "Alt+Shift+D",
  hotkeyText: "Alt+Shift+T",
  hotkeyContext: "Alt+Shift+C",
  hotkeyWindow: "Alt+Shift+W",
  hotkeyMini: "Alt+Shift+M",
  hotkeyInvestigate: "Alt+Shift+I",
  hotkeySuggestions: "Alt+Shift+S",
} as const satisfies Partial<ShownSettings>;

/** What pages see in place of an empty value. */
export const shownWhenEmpty = {
  ...defaultHotkeys,
  frontier: "off",
} as const satisfies Partial<ShownSettings>;

export const settingLimits = {
  voiceSpeakRate: { min: 0.5, max: 3 },
  liveIdleTimeoutMins: { min: 1 },
  roundBudget: { min: 1, max: 100 },
  sessionRetentionDays: { min: 0, max: 3650 },
} as const satisfies Partial<Record<keyof StoredSettings, { min?: number; max?: number }>>;

/** In bytes of UTF-8. */
export const customInstructionsLimit = 8192;
