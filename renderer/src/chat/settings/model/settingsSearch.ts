/** The sections of the settings and their rows, and the words by which each is found. */
import type { ReactNode } from "react";
import { modeHotkeys } from "../../../../../common/shortcuts/shortcutBindings.ts";
import { labelText, otherLabels, settingLabels } from "./settingLabels.tsx";
import { type SettingsPageId, settingsPageLabels } from "./settingsNav.ts";

/**
 * Decides which sections and rows of the settings are drawn, for the open page or for a search
 * over all pages. settingsSearchIndex gives a section its page and words, and
 * settingsFieldKeywords gives the words of its rows. settingsInView walks the first table, takes
 * the rows of the same id from the second, and collects hits in two sets that the returned
 * functions read. rowText adds labels to a row's words, so that the text on screen finds it too.
 * Nothing is kept between calls: another page, search or list of missing settings needs a new
 * call.
 */
interface SettingsSectionEntry {
  /**
   * Sections may share a page: "voice" and "voiceProvider" both name "voice", so opening that page
   * draws both.
   */
  page: SettingsPageId;
  title: string;
  /**
   * A hit in these words brings up all rows of the section, not just one. Words that fit a single
   * row belong in settingsFieldKeywords, or a search for them shows the row's neighbours as well.
   */
  keywords: string;
}

/** In the order in which a search shows them. */
export const settingsSearchIndex = {
  connection: {
    page: "account",
    title: "Connection",
    keywords: "morvane account sign in login connection endpoint",
  },
  remote: {
    page: "remote",
    title: "Remote sessions",
    keywords:
      "remote control device phone laptop desktop run tasks relay pair drive execute another device mobile",
  },
  safety: { page: "safety", title: "Safety", keywords: "safety permissions approve ask" },
  proactive: {
    page: "proactive",
    title: "Proactive",
    keywords: "proactive suggestions predictions next actions anticipate ambient overlay float always on top",
  },
  customization: {
    page: "customization",
    title: "Customization",
    keywords:
      "customization custom instructions standing instructions steer persona style agents.md agents md project global guidance",
  },
  voice: {
    page: "voice",
    title: "Voice",
    keywords: "voice dictation microphone speech talk spoken utterance",
  },
  voiceProvider: {
    page: "voice",
    title: "Third-party configuration",
    keywords: "third party provider deepgram speech to text stt tts credentials api key",
  },
  tools: {
    page: "tools:installed",
    title: "Tools",
    keywords: "tools connectors hooks catalogs installed add tools mcp registry manage configure",
  },
  triggers: {
    page: "triggers",
    title: "Triggers",
    keywords:
      "triggers saved session opener pull prompt shortcut pinned trigger bar chip capture screenshot clipboard standing context working directory",
  },
  routines: {
    page: "routines",
    title: "Skills",
    keywords:
      "skills skill routines grow a tool repeatable make this repeatable attempt patch graduate plan over tools share export import roll up",
  },
  delegation: {
    page: "delegation",
    title: "Intelligent delegation",
    keywords:
      "coding agents frontier delegate delegation claude code codex local agent large coding tasks hand off fixed model smart routing reasoning effort harness installed cli",
  },
  shortcut: {
    page: "shortcuts",
    title: "Shortcuts",
    keywords: "hotkey keyboard shortcut capture invoke accelerator",
  },
  archive: {
    page: "archive",
    title: "Archive",
    keywords:
      "archive archived chats sessions restore restore chat deleted delete permanently put away hidden history",
  },
  privacy: {
    page: "privacy",
    title: "Privacy",
    keywords: "privacy data sharing telemetry cloud sync posthog analytics",
  },
  "dev:models": {
    page: "dev:models",
    title: "Models",
    keywords:
      "models custom model endpoint variant url label switcher route debug developer morvane variant header serving",
  },
  "dev:data": {
    page: "dev:data",
    title: "Local data",
    keywords:
      "local data viewer developer debug episodes sessions traces observations collection health raw jsonl aws profile global feedback reputation rollups",
  },
} as const satisfies Readonly<Record<string, SettingsSectionEntry>>;

/**
 * Taken from the keys of the index, so the index is the one place where a section is added.
 * settingsFieldKeywords must then have an entry for it to compile; an empty object will do, as for
 * "routines".
 */
export type SettingsSectionId = keyof typeof settingsSearchIndex;

/** The words of the rows of each section, by which they are found alone. */
export const settingsFieldKeywords = {
  connection: {
    account: "morvane account sign in log in connect disconnect browser keychain",
    baseUrl: "base url endpoint server address self-hosted advanced",
    apiKey: "api key credential secret token",
    model: "default model which model automatic",
    morvaneReasoning: "reasoning thinking think before answering chain of thought morvane model slow fast",
    toolsEnabled: "tools disable turn off no tools plain chat answer only model alone eval",
  },
  remote: {
    remoteEnabled: "allow other devices run tasks on this computer executor",
    deviceName: "device name rename this computer picker",
    relayUrl: "relay url rendezvous server",
    remoteRoster: "connected devices online roster",
  },
  safety: {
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
  proactive: {
    speculation: "suggest likely next actions predictions proactive suggestions",
    personalAgentEnabled:
      "personal agent assistant proactive scan email inbox triage propose tasks master switch opt in",
    personalSources: "personal agent event sources github poll watch opt in enable per source",
    personalBrief: "personal agent last brief events useful not now rules adopt remove",
    ambientOverlay: "float suggestions over other apps overlay always on top",
  },
  customization: {
    customInstructions:
      "custom instructions standing instructions system prompt steer style persona always never",
    includeProjectAgentsMd: "agents.md agents md project repository repo guidance instructions ingest",
    includeGlobalAgentsMd: "agents.md agents md global personal everywhere guidance instructions ingest",
  },
  voice: {
    voiceEnabled: "use voice master switch turn voice on off microphone enable disable",
    dictationAutoSend: "auto send dictated sentence run as you speak",
    voiceReplies: "speak result back spoken replies read aloud tts",
    voiceSpeakRate: "playback speed rate faster slower 2x double speed spoken replies tts",
    voiceSpeakVoice: "voice choice which voice speaks spoken replies tts speaker",
    liveAutoApproveReads:
      "live headless hands-free voice mode standing consent auto approve read-only lookups calendar mail files pull requests",
    liveIdleTimeoutMins: "live headless hands-free voice mode idle timeout silence end conversation minutes",
    liveAnnounceExternalJobs:
      "live speak announce jobs started elsewhere other windows devices external background agents proactive spoken announcements",
    liveAnnounceExternalAgents:
      "live announce external background agents tasks coding agent finished failed spoken",
    liveAnnounceExternalWatches: "live announce external watches watch met expired condition spoken",
  },
  voiceProvider: { deepgramKey: "deepgram api key dictation speech to text third party provider" },
  tools: {
    "tools:installed": "installed tools what mivo can do turn off remove user tools",
    "tools:hooks": "hooks events watch schedule automations",
    "tools:connectors": "connectors mcp servers accounts oauth sign in integrations",
    "tools:browse": "add tools install browse catalog try now",
    "tools:catalogs": "catalogs private registry generic registry sources sync mcpb",
  },
  triggers: {
    triggerBarHidden: "trigger bar hide show chips above the composer dismiss bring back pinned",
  },
  delegation: {
    delegationStrategy:
      "fixed model smart routing strategy how mivo picks a model per task predictable adaptive",
    delegationModels:
      "which models delegate claude code codex opus sonnet gpt reasoning effort low medium high installed detected harness",
  },
  shortcut: {
    hotkey: "hotkey whole screen screenshot capture keyboard shortcut",
    hotkeyWindow: "hotkey active window screenshot keyboard shortcut",
    hotkeyContext: "hotkey context only no screenshot keyboard shortcut",
    hotkeyText: "hotkey text only private prompt keyboard shortcut",
    hotkeyMini: "hotkey mini mode compact window shrink keyboard shortcut built-in action",
    hotkeyInvestigate: "hotkey investigate incident root cause probes keyboard shortcut built-in action",
    hotkeySuggestions: "hotkey force suggestions proactive overlay keyboard shortcut built-in action",
  },
  archive: {
    archivedChats: "archived chats restore a chat delete permanently remove conversation for good",
  },
  privacy: {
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
  routines: {},
  "dev:models": {},
  "dev:data": {},
} as const satisfies Readonly<Record<SettingsSectionId, Readonly<Record<string, string>>>>;

/** A setting, or what else a row is about. */
export type SettingsRowId = {
  /**
   * Takes the keys section by section and then joins them into one union. A plain keyof over the
   * union of all sections would leave only the keys they have in common, which is none. Sections
   * with an empty object add nothing.
   */
  [Id in SettingsSectionId]: keyof (typeof settingsFieldKeywords)[Id];
}[SettingsSectionId];

/** Rows without one show something else, such as a button. */
export const rowLabels: Readonly<Partial<Record<SettingsRowId, ReactNode>>> = {
  ...settingLabels,
  ...Object.fromEntries(modeHotkeys.map(({ field, label }) => [field, label])),
};

/**
 * The answers for one page and one search, fixed at the time of the call. A row that is in view
 * always has its section in view, but a section can be in view without any row.
 */
export interface SettingsInView {
  /** A search shows its hits from all pages. */
  searching: boolean;
  /** Whether a section is drawn now. */
  shown(section: SettingsSectionId): boolean;
  /** Whether a row is drawn now, if its section is. */
  row(row: SettingsRowId): boolean;
  /**
   * False when a search hits nothing, and also without a search when the sections of the open page
   * are all missing.
   */
  anyShown: boolean;
}

/** What can't be found, as it isn't there now. */
export interface MissingSettings {
  /**
   * Sections on these pages are left out altogether, even if such a page is the open one.
   */
  pages: readonly SettingsPageId[];
  /**
   * These rows are left out one by one. Their section still shows if it is drawn whole or another
   * of its rows is found.
   */
  rows: readonly SettingsRowId[];
}

/** What is drawn: one page whole, or the rows of all pages that hold the searched words as they stand. */
export function settingsInView(
  page: SettingsPageId,
  search: string,
  missing: MissingSettings,
): SettingsInView {
  // Only the outer spaces go, so a search of nothing but spaces counts as no search. Spaces inside
  // stay and must match: "api  key" with two spaces doesn't find "api key". The texts searched are
  // put in lower case as well, which makes case irrelevant.
  const query = search.trim().toLowerCase();
  const sections = new Set<SettingsSectionId>();
  const rows = new Set<SettingsRowId>();
  for (const id of Object.keys(settingsSearchIndex) as SettingsSectionId[]) {
    const entry = settingsSearchIndex[id];
    // Comes before both ways of choosing a section, so a missing page can neither be opened nor
    // turn up in a search.
    if (missing.pages.includes(entry.page)) continue;
    // The label of the page is part of the text, so typing a page's name brings up all its
    // sections whole. The parts are joined by spaces, and a search may run across the seam:
    // "connection morvane" matches the end of a title and the start of its keywords.
    const text = `${entry.title} ${entry.keywords} ${settingsPageLabels[entry.page]}`.toLowerCase();
    // Whole means that the rows needn't match by themselves. Without a search the page decides.
    // The empty query needs its own branch, because every text includes the empty string and all
    // pages would be drawn at once.
    const isWhole = query === "" ? entry.page === page : text.includes(query);
    // In a whole section all rows that aren't missing pass; otherwise each must hold the query
    // itself. For "opus", the keywords of "delegation" have no match but those of its row
    // delegationModels do, so the section can appear with that row alone. The check for an empty
    // query keeps rows of other pages out when nothing is searched, since rowText would include ""
    // every time.
    const found = (Object.entries(settingsFieldKeywords[id]) as [SettingsRowId, string][]).filter(
      ([row, words]) =>
        !missing.rows.includes(row) && (isWhole || (query !== "" && rowText(row, words).includes(query))),
    );
    // Rows of all sections go into one set without their section, so a row id must be used in one
    // section only. If two shared it, a hit in one would also draw the row in the other.
    for (const [row] of found) rows.add(row);
    // A whole section counts even with no rows. Without that, "routines" and the two developer
    // sections, which list none, could never be drawn.
    if (isWhole || found.length > 0) sections.add(id);
  }
  return {
    searching: query !== "",
    shown: (section) => sections.has(section),
    row: (row) => rows.has(row),
    anyShown: sections.size > 0,
  };
}

/** What a row is found by: its words and its labels. */
function rowText(row: SettingsRowId, words: string): string {
  // Widens the type so that any row id can be looked up; the result is undefined for rows that
  // have no such label.
  const others: Partial<Record<SettingsRowId, string>> = otherLabels;
  // Line breaks keep the parts apart, so a search typed on one line can't match the end of one and
  // the start of the next. join turns an undefined entry into an empty string, so a row without
  // another label isn't found by the word "undefined".
  return [words, labelText(rowLabels[row]), others[row]].join("\n").toLowerCase();
}
