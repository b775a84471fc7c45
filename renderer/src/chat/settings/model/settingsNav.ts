/** The pages of the settings, in the groups and the order in which they are listed. */

export const settingsNav = {
  Settings: {
    account: "Account",
    remote: "Remote",
    safety: "Safety",
    proactive: "Proactive",
    customization: "Customization",
    voice: "Voice",
    shortcuts: "Shortcuts",
    archive: "Archive",
    privacy: "Privacy",
  },
  Tools: {
    "tools:installed": "Installed",
    "tools:hooks": "Hooks",
    "tools:connectors": "Connectors",
    "tools:browse": "Add tools",
    "tools:catalogs": "Catalogs",
    triggers: "Triggers",
    routines: "Skills",
    delegation: "Delegation",
  },
  /** Missing from builds for users. */
  Developer: {
    "dev:models": "Models",
    "dev:data": "Local data",
  },
} as const;

export const settingsPageLabels = { ...settingsNav.Settings, ...settingsNav.Tools, ...settingsNav.Developer };

export type SettingsPageId = keyof typeof settingsPageLabels;

export const developerPages = Object.keys(settingsNav.Developer) as SettingsPageId[];

/** Where the settings are opened: at a page, or at that of one tool or hook. */
export interface SettingsOpening {
  page: SettingsPageId;
  /** The name of a tool, the id of a hook, or the personal agent's brief. */
  item?: string;
}

export const personalBriefItem = "brief";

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
