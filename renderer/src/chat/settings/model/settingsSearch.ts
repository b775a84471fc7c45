/** The pages of the settings, their sections and rows, and the words by which each is found. */

export const settingsPageLabels = {
  account: "Account",
  remote: "Remote",
  safety: "Safety",
  proactive: "Proactive",
  customization: "Customization",
  voice: "Voice",
  shortcuts: "Shortcuts",
  archive: "Archive",
  privacy: "Privacy",
  "tools:installed": "Installed",
  "tools:hooks": "Hooks",
  "tools:connectors": "Connectors",
  "tools:browse": "Add tools",
  "tools:catalogs": "Catalogs",
  triggers: "Triggers",
  routines: "Skills",
  delegation: "Delegation",
  "dev:models": "Models",
  "dev:data": "Local data",
} as const;

export type SettingsPageId = keyof typeof settingsPageLabels;

/** These are missing from builds for users. */
export const developerPages: readonly SettingsPageId[] = ["dev:models", "dev:data"];

/** Where the settings are opened: at a page, or at that of one tool or hook. */
export interface SettingsOpening {
  page: SettingsPageId;
  /** The name of a tool, or the id of a hook. */
  item?: string;
}

/** The pages about tools, whose lists the search of the settings doesn't look into. */
export const toolsPages = [
  ["tools:installed", "installed"],
  ["tools:hooks", "hooks"],
  ["tools:connectors", "connectors"],
  ["tools:browse", "browse"],
  ["tools:catalogs", "catalogs"],
] as const satisfies readonly (readonly [page: SettingsPageId, section: string])[];

export type ToolsSection = (typeof toolsPages)[number][1];

export function toolsSectionOf(page: SettingsPageId): ToolsSection | undefined {
  return toolsPages.find(([id]) => id === page)?.[1];
}

export interface SettingsSectionEntry {
  page: SettingsPageId;
  title: string;
  keywords: string;
  /** Words of its rows, by which they are found alone. */
  rows: Readonly<Record<string, string>>;
}

/** In the order in which a search shows them. */
export const settingsSections = {
  connection: {
    page: "account",
    title: "Connection",
    keywords: "morvane account sign in login connection endpoint",
    rows: {
      account: "morvane account sign in log in connect disconnect browser keychain",
      baseUrl: "base url endpoint server address self-hosted advanced",
      apiKey: "api key credential secret token",
      model: "default model which model automatic",
      morvaneReasoning: "reasoning thinking think before answering chain of thought morvane model slow fast",
      toolsEnabled: "tools disable turn off no tools plain chat answer only model alone eval",
    },
  },
  remote: {
    page: "remote",
    title: "Remote sessions",
    keywords:
      "remote control device phone laptop desktop run tasks relay pair drive execute another device mobile",
    rows: {
      remoteEnabled: "allow other devices run tasks on this computer executor",
      deviceName: "device name rename this computer picker",
      relayUrl: "relay url rendezvous server",
      remoteRoster: "connected devices online roster",
    },
  },
  safety: {
    page: "safety",
    title: "Safety",
    keywords: "safety permissions approve ask",
    rows: {
      autoApproveReads:
        "auto approve read-only tools without asking run harmless steps allowed commands verified",
      allowContentReads:
        "let commands print file contents cat grep head tail git diff show read files privacy disclosure reveal contents to the model stop asking",
      allowNetworkReads:
        "commands that read remote services gh kubectl npm view network reads leave this machine offline",
      roundBudget:
        "round budget tool use rounds per message loop limit how many steps investigation long task iterations",
      allowlist: "always allowed commands allowlist always allow rules",
      feedUpdates:
        "data updates delivery feeds tool intelligence connector catalog automatic download version revision check for updates history auto update disable per item turn off inherit",
      mcpServer:
        "mcp server local agents claude code codex ask mivo about itself stats sessions expose api endpoint",
    },
  },
  proactive: {
    page: "proactive",
    title: "Proactive",
    keywords: "proactive suggestions predictions next actions anticipate ambient overlay float always on top",
    rows: {
      speculation: "suggest likely next actions predictions proactive suggestions",
      personalAgentEnabled:
        "personal agent assistant proactive scan email inbox triage propose tasks master switch opt in",
      personalSources: "personal agent event sources github poll watch opt in enable per source",
      ambientOverlay: "float suggestions over other apps overlay always on top",
    },
  },
  customization: {
    page: "customization",
    title: "Customization",
    keywords:
      "customization custom instructions standing instructions steer persona style agents.md agents md project global guidance",
    rows: {
      customInstructions:
        "custom instructions standing instructions system prompt steer style persona always never",
      includeProjectAgentsMd: "agents.md agents md project repository repo guidance instructions ingest",
      includeGlobalAgentsMd: "agents.md agents md global personal everywhere guidance instructions ingest",
    },
  },
  voice: {
    page: "voice",
    title: "Voice",
    keywords: "voice dictation microphone speech talk spoken utterance",
    rows: {
      voiceEnabled: "use voice master switch turn voice on off microphone enable disable",
      dictationAutoSend: "auto send dictated sentence run as you speak",
      voiceReplies: "speak result back spoken replies read aloud tts",
      voiceSpeakRate: "playback speed rate faster slower 2x double speed spoken replies tts",
      voiceSpeakVoice: "voice choice which voice speaks spoken replies tts speaker",
      liveAutoApproveReads:
        "live headless hands-free voice mode standing consent auto approve read-only lookups calendar mail files pull requests",
      liveIdleTimeoutMins:
        "live headless hands-free voice mode idle timeout silence end conversation minutes",
      liveAnnounceExternalJobs:
        "live speak announce jobs started elsewhere other windows devices external background agents proactive spoken announcements",
      liveAnnounceExternalAgents:
        "live announce external background agents tasks coding agent finished failed spoken",
      liveAnnounceExternalWatches: "live announce external watches watch met expired condition spoken",
    },
  },
  voiceProvider: {
    page: "voice",
    title: "Third-party configuration",
    keywords: "third party provider deepgram speech to text stt tts credentials api key",
    rows: { deepgramKey: "deepgram api key dictation speech to text third party provider" },
  },
  tools: {
    page: "tools:installed",
    title: "Tools",
    keywords: "tools connectors hooks catalogs installed add tools mcp registry manage configure",
    rows: {
      "tools:installed": "installed tools what mivo can do turn off remove user tools",
      "tools:hooks": "hooks events watch schedule automations",
      "tools:connectors": "connectors mcp servers accounts oauth sign in integrations",
      "tools:browse": "add tools install browse catalog try now",
      "tools:catalogs": "catalogs private registry generic registry sources sync mcpb",
    },
  },
  triggers: {
    page: "triggers",
    title: "Triggers",
    keywords:
      "triggers saved session opener pull prompt shortcut pinned trigger bar chip capture screenshot clipboard standing context working directory",
    rows: {
      triggerBarHidden: "trigger bar hide show chips above the composer dismiss bring back pinned",
    },
  },
  routines: {
    page: "routines",
    title: "Skills",
    keywords:
      "skills skill routines grow a tool repeatable make this repeatable attempt patch graduate plan over tools share export import roll up",
    rows: {},
  },
  delegation: {
    page: "delegation",
    title: "Intelligent delegation",
    keywords:
      "coding agents frontier delegate delegation claude code codex local agent large coding tasks hand off fixed model smart routing reasoning effort harness installed cli",
    rows: {
      delegationStrategy:
        "fixed model smart routing strategy how mivo picks a model per task predictable adaptive",
      delegationModels:
        "which models delegate claude code codex opus sonnet gpt reasoning effort low medium high installed detected harness",
    },
  },
  shortcut: {
    page: "shortcuts",
    title: "Shortcuts",
    keywords: "hotkey keyboard shortcut capture invoke accelerator",
    rows: {
      hotkey: "hotkey whole screen screenshot capture keyboard shortcut",
      hotkeyWindow: "hotkey active window screenshot keyboard shortcut",
      hotkeyContext: "hotkey context only no screenshot keyboard shortcut",
      hotkeyText: "hotkey text only private prompt keyboard shortcut",
      hotkeyMini: "hotkey mini mode compact window shrink keyboard shortcut built-in action",
      hotkeyInvestigate: "hotkey investigate incident root cause probes keyboard shortcut built-in action",
      hotkeySuggestions: "hotkey force suggestions proactive overlay keyboard shortcut built-in action",
    },
  },
  archive: {
    page: "archive",
    title: "Archive",
    keywords:
      "archive archived chats sessions restore restore chat deleted delete permanently put away hidden history",
    rows: {
      archivedChats: "archived chats restore a chat delete permanently remove conversation for good",
    },
  },
  privacy: {
    page: "privacy",
    title: "Privacy",
    keywords: "privacy data sharing telemetry cloud sync posthog analytics",
    rows: {
      activityHistoryEnabled:
        "activity history ambient context foreground app window title local macos opt in pause resume",
      activityHistoryApps: "activity history applications apps include only allowlist filter",
      shareModelImprovement: "help improve ai models training prompts responses opt in",
      shareProductAnalytics: "product analytics anonymous usage stats views clicks",
      shareToolSafety: "tool safety accept reject signals community",
      useCommunityInstincts: "community instincts tool routing shared reputation opt in",
      sessionRetentionDays:
        "session transcript retention days keep history screenshots metadata model traces never do not persist privacy delete local sessions",
      personalSessionsEphemeral:
        "personal agent sessions no logs ephemeral do not persist transcript private email retention",
      proactiveContentLogging:
        "include contents in proactive session logs morvane no-content header service body logging opt-in",
      sessionModelTrace: "local detailed model trace audit trajectory history provider envelopes",
    },
  },
  "dev:models": {
    page: "dev:models",
    title: "Models",
    keywords:
      "models custom model endpoint variant url label switcher route debug developer morvane variant header serving",
    rows: {},
  },
  "dev:data": {
    page: "dev:data",
    title: "Local data",
    keywords:
      "local data viewer developer debug episodes sessions traces observations collection health raw jsonl aws profile global feedback reputation rollups",
    rows: {},
  },
} as const satisfies Readonly<Record<string, SettingsSectionEntry>>;

export type SettingsSectionId = keyof typeof settingsSections;
export type SettingsRowId = {
  [Id in SettingsSectionId]: keyof (typeof settingsSections)[Id]["rows"];
}[SettingsSectionId];

export interface ShownSettings {
  /** A search shows its hits from all pages. */
  searching: boolean;
  sections: ReadonlySet<SettingsSectionId>;
  rows: ReadonlySet<SettingsRowId>;
}

/** They are there only while work that was started elsewhere is spoken of at all. */
export const announcementRows = [
  "liveAnnounceExternalAgents",
  "liveAnnounceExternalWatches",
] as const satisfies readonly SettingsRowId[];

/** What can't be found, as it isn't there now. */
export interface MissingSettings {
  pages: readonly SettingsPageId[];
  rows: readonly SettingsRowId[];
}

/** What is drawn: one page whole, or the rows of all pages that hold the searched words as they stand. */
export function shownSettings(
  page: SettingsPageId,
  search: string,
  missing: MissingSettings = { pages: developerPages, rows: [] },
): ShownSettings {
  const query = search.trim().toLowerCase();
  const sections = new Set<SettingsSectionId>();
  const rows = new Set<SettingsRowId>();
  for (const [id, entry] of Object.entries<SettingsSectionEntry>(settingsSections)) {
    if (missing.pages.includes(entry.page)) continue;
    const text = `${entry.title} ${entry.keywords} ${settingsPageLabels[entry.page]}`.toLowerCase();
    const isWhole = query === "" ? entry.page === page : text.includes(query);
    const found = Object.entries(entry.rows).filter(
      ([row, keywords]) =>
        !missing.rows.includes(row as SettingsRowId) &&
        (isWhole || (query !== "" && keywords.includes(query))),
    );
    for (const [row] of found) rows.add(row as SettingsRowId);
    if (isWhole || found.length > 0) sections.add(id as SettingsSectionId);
  }
  return { searching: query !== "", sections, rows };
}
