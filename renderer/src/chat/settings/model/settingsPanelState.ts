/** What the settings screen shows, and how it follows from the settings. */
import { textOf } from "../../../../../common/records.ts";
import { isHeldByPolicy } from "../../../../../common/settings/heldByPolicy.ts";
import type { CustomModel, SettingsRecovery } from "../../../../../common/settings/settings.ts";
import type { SettingsSnapshot } from "../../../../../common/settings/settingsSnapshot.ts";
import {
  type FieldKey,
  isFieldModified,
  type SettingsForm,
  settingsDefaults,
  settingsSourceLabels,
} from "./settingsForm.ts";
import { developerPages, type SettingsPageId } from "./settingsNav.ts";

export interface SaveStatus {
  text: string;
  kind: "" | "ok" | "warn" | "error";
}

export interface RowMark {
  /** It differs from what holds when nothing is stored. */
  modified: boolean;
  saving: boolean;
  onReset(): void;
}

export interface SettingsPanelState {
  /** Nothing can be changed before the settings have arrived. */
  loaded: boolean;
  /** As they were when the form was last filled from them. */
  settings: SettingsSnapshot | null;
  form: SettingsForm;
  baseline: SettingsForm;
  status: SaveStatus;
  /** There is a key, from wherever. */
  connected: boolean;
  recovery: SettingsRecovery | null;
  /** Lines of the allowed commands that the last save didn't take as rules. */
  refusedRules: readonly string[];
  baseHint: string;
  keyHint: string;
  models: readonly string[];
  /** In days. Null while no period is stored: then nothing has been removed yet. */
  storedRetention: number | null;
  /** What "Automatic" comes to; empty while a model is chosen. */
  resolvedModel: string;
  /** What stands in the boxes of the page about other devices. */
  remote: { deviceName: string; relayUrl: string; usualRelay: string };
  voices: SettingsSnapshot["voices"];
  /** Null until the settings have arrived. */
  voiceKey: SettingsSnapshot["deepgramKeySource"] | null;
  customModels: readonly CustomModel[];
  /** What can't be read of the tools that the user wrote, as the last save found it. */
  userToolErrors: readonly string[];
  /** Pages that this build doesn't have. */
  missingPages: readonly SettingsPageId[];
  /** The last change of the instructions didn't fit. */
  clipped: boolean;
  /** Fields whose save takes long. */
  saving: readonly FieldKey[];
  page: SettingsPageId;
  /** On the tools pages: the tool or hook whose details they open with. */
  item: string;
  search: string;
}

export const emptySettingsPanel: SettingsPanelState = {
  loaded: false,
  settings: null,
  form: settingsDefaults,
  baseline: settingsDefaults,
  status: { text: "", kind: "" },
  connected: false,
  recovery: null,
  refusedRules: [],
  baseHint: "",
  keyHint: "",
  models: [],
  storedRetention: null,
  resolvedModel: "",
  remote: { deviceName: "", relayUrl: "", usualRelay: "" },
  voices: [],
  voiceKey: null,
  customModels: [],
  userToolErrors: [],
  missingPages: developerPages,
  clipped: false,
  saving: [],
  page: "account",
  item: "",
  search: "",
};

/** What the row of a field shows of its state. */
export function markFor(
  { form, baseline, saving, settings }: SettingsPanelState,
  key: FieldKey,
): Omit<RowMark, "onReset"> {
  const isHeld = settings !== null && isHeldByPolicy(settings, key);
  const modified = isFieldModified(form, baseline, key) && !isHeld;
  return { modified, saving: saving.includes(key) };
}

/** What the rows say about the values beside them. */
export function hintsOf(settings: SettingsSnapshot) {
  const { baseUrlSource, apiKeySet, apiKeySource, credentialsPath, apiKeyEncrypted } = settings;
  const label = (source: string) => settingsSourceLabels[source] ?? source;
  const origin =
    apiKeySource === "file" && credentialsPath ? `discovered in ${credentialsPath}` : label(apiKeySource);
  const sealed = apiKeyEncrypted ? ", stored in the keychain" : "";
  return {
    recovery: settings.settingsRecovery,
    baseHint:
      baseUrlSource === "default"
        ? "Using the default Morvane endpoint."
        : `Currently ${label(baseUrlSource)}.`,
    keyHint: apiKeySet
      ? `A key is set (${origin}${sealed}) — it stays set until you disconnect.`
      : "No API key — connect your Morvane account to get one.",
    models: settings.models.filter((model) => typeof model === "string" && model !== ""),
    resolvedModel: settings.model ? "" : textOf(settings.resolvedModel),
    storedRetention:
      "sessionRetentionDays" in settings.settingsSources ? settings.sessionRetentionDays : null,
    voices: settings.voices,
    voiceKey: settings.deepgramKeySource,
    customModels: settings.customModels,
    missingPages: developerPages.filter(
      (page) => !(page === "dev:data" ? settings.devDataViewerAvailable : settings.customModelsAvailable),
    ),
  } satisfies Partial<SettingsPanelState>;
}
