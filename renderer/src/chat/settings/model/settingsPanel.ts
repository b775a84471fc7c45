/** The settings screen's state and all that can be done on it. Every change is saved by itself, a typed one once a pause comes. */
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import { isOneOf, textOf, type UnknownRecord } from "../../../../../common/records.ts";
import type { RemotePatch } from "../../../../../common/remote/remoteStatus.ts";
import { isHeldByPolicy } from "../../../../../common/settings/heldByPolicy.ts";
import { settingLimits } from "../../../../../common/settings/settingDefaults.ts";
import type { CustomModel, SettingsRecovery } from "../../../../../common/settings/settings.ts";
import type { SettingsSnapshot } from "../../../../../common/settings/settingsSnapshot.ts";
import { logOutQuestion } from "../../../../shared/account/signIn.ts";
import { createStore, type Store } from "../../../../shared/state/store.ts";
import { clipCustomInstructions } from "./customInstructions.ts";
import {
  baselineForm,
  type FieldKey,
  type FieldOf,
  isFieldModified,
  privacySettingKeys,
  type SettingsForm,
  settingsDefaults,
  settingsSourceLabels,
  toSettingsForm,
} from "./settingsForm.ts";
import { developerPages, type SettingsPageId } from "./settingsNav.ts";
import { trackedRules } from "./trackedRules.ts";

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

export interface SettingsPanelOptions {
  api: PageApi;
  /** Returns the way to take it back. */
  schedule(action: () => void, ms: number): () => void;
  /** A yes/no question. */
  ask(question: string): Promise<boolean>;
  /** The record of front windows follows its settings by now. */
  onActivityHistorySaved?(): void;
}

export interface SettingsPanel {
  store: Store<SettingsPanelState>;
  start(): () => void;
  showPage(page: SettingsPageId, item?: string): void;
  setSearch(text: string): void;
  /** For switches and choices: saved at once. */
  onSetNow<Key extends FieldKey>(key: Key, value: SettingsForm[Key]): void;
  /** Saves several settings as a change of this field. */
  setTogether<Key extends FieldKey>(key: Key, value: SettingsForm[Key], patch: UnknownRecord): void;
  /** For typed text: saved once the user pauses. */
  onSetText(key: FieldOf<string>, text: string): void;
  /** Saves at once what waits, for a box that is left. */
  flushText(key: FieldKey): void;
  /** Takes back what was typed into a box and not yet saved. */
  revert(key: FieldKey): void;
  reset(key: FieldKey): void;
  /** The boxes about other devices are saved once they are left. */
  onDeviceNameChange(deviceName: string): void;
  onRelayUrlChange(relayUrl: string): void;
  /** Saves what concerns the user's other devices. */
  onSetRemoteField(patch: RemotePatch): Promise<void>;
  /** No page ever learns what the key is. */
  onCommitDeepgramKey(key: string): Promise<void>;
  /** Only usable ones are kept. */
  onSaveCustomModels(models: readonly CustomModel[]): Promise<void>;
  setRetention(days: string): Promise<void>;
  /** Logs out, once the user has said so. */
  onDisconnect(): Promise<void>;
}

const savingStatus: SaveStatus = { text: "Saving…", kind: "" };
const savedStatus: SaveStatus = { text: "Saved", kind: "ok" };
const notSavedStatus: SaveStatus = { text: "Couldn't save — check your connection", kind: "error" };
const textPauseMs = 500;
const spinnerDelayMs = 500;

const activityHistoryKeys = ["activityHistoryEnabled", "activityHistoryApps"] as const;

const limits: Partial<Record<FieldKey, { min?: number }>> = settingLimits;

/** While no period is stored, and nothing removed. Never to pass for a number: 0 would remove all. */
const retentionNotChosen = "not chosen";

export const retentionChoices: readonly (readonly [days: string, label: string])[] = [
  ["0", "Never — do not persist sessions"],
  ["7", "7 days"],
  ["30", "30 days"],
  ["90", "90 days"],
  ["365", "1 year"],
];

export function retentionLabel(days: string): string {
  if (days === retentionNotChosen) return "Not chosen: everything is kept";
  return retentionChoices.find(([value]) => value === days)?.[1] ?? `${days} days`;
}

export function createSettingsPanel({
  api,
  schedule,
  ask,
  onActivityHistorySaved = () => {},
}: SettingsPanelOptions): SettingsPanel {
  const store = createStore<SettingsPanelState>({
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
  });
  /** Fields that were typed in and not yet saved, with what ends their pause and what stood there before. */
  const waiting = new Map<FieldKey, { cancel(): void; before: SettingsForm[FieldKey] }>();
  const spinners = new Map<FieldKey, () => void>();
  let privacySaves = 0;
  const rules = trackedRules();
  /** Null while none is stored: then nothing has been removed yet. */
  let storedRetention: number | null = null;

  const setField = (key: FieldKey, value: unknown) =>
    store.set(({ form }) => ({ form: { ...form, [key]: value } }));

  function hydrate(settings: SettingsSnapshot): void {
    const form = toSettingsForm(settings);
    // What the user is typing is theirs.
    for (const key of waiting.keys()) Object.assign(form, { [key]: store.get().form[key] });
    storedRetention =
      "sessionRetentionDays" in settings.settingsSources ? settings.sessionRetentionDays : null;
    if (storedRetention === null) form.sessionRetentionDays = retentionNotChosen;
    rules.read(settings.allowlist);
    store.set({
      loaded: true,
      settings,
      form,
      baseline: baselineForm(settings),
      // Signing in or out changes none of it, and mustn't undo what is being typed.
      ...(!store.get().loaded && {
        remote: {
          deviceName: settings.deviceName,
          relayUrl: settings.remoteRelayUrl,
          usualRelay: settings.defaultRelayUrl,
        },
      }),
      connected: settings.configured || (settings.apiKeySource || "none") !== "none",
      status: settings.configured
        ? { text: "Configured ✓", kind: "ok" }
        : { text: "Not configured", kind: "warn" },
      ...hintsOf(settings),
    });
  }

  /** The applications stand there as they were understood; the switch tells what holds. */
  function showActivityHistory(settings: SettingsSnapshot): void {
    const now = toSettingsForm(settings);
    for (const key of activityHistoryKeys) if (!waiting.has(key)) setField(key, now[key]);
  }

  /** Shows that a save of this field takes long; answers its end. */
  function startSpinner(key: FieldKey): () => void {
    spinners.get(key)?.();
    const cancel = schedule(
      () => store.set(({ saving }) => ({ saving: [...saving.filter((other) => other !== key), key] })),
      spinnerDelayMs,
    );
    spinners.set(key, cancel);
    return () => {
      cancel();
      if (spinners.get(key) !== cancel) return;
      spinners.delete(key);
      store.set(({ saving }) => ({ saving: saving.filter((other) => other !== key) }));
    };
  }

  /** The key is that of the row that was changed, if the form has one. Answers null when the save failed. */
  async function saveKey(patch: UnknownRecord, key?: FieldKey): Promise<SettingsSnapshot | null> {
    const isPrivacy = isOneOf(key, privacySettingKeys);
    const isActivityHistory = isOneOf(key, activityHistoryKeys);
    const endSpinner = key && startSpinner(key);
    store.set({ status: savingStatus });
    if (isPrivacy) privacySaves++;
    try {
      const settings = await (isPrivacy ? api.setPrivacy(patch) : api.saveSettings(patch));
      if (key === "sessionRetentionDays") storedRetention = settings.sessionRetentionDays;
      if (isActivityHistory) showActivityHistory(settings);
      store.set({ ...hintsOf(settings), status: savedStatus });
      return settings;
    } catch {
      store.set({ status: notSavedStatus });
      if (isActivityHistory) await api.getSettings().then(showActivityHistory, () => {});
      return null;
    } finally {
      if (isPrivacy) privacySaves--;
      if (isActivityHistory) onActivityHistorySaved();
      endSpinner?.();
    }
  }

  async function saveAllowlist(text: string): Promise<void> {
    const allowlist = rules.changes(text);
    const settings = await saveKey({ allowlist }, "allowlist");
    if (settings) {
      store.set({ refusedRules: allowlist.added.filter((rule) => !settings.allowlist.includes(rule)) });
    }
  }

  /** Saves what the form holds now. */
  function saveField(key: FieldKey): void {
    waiting.get(key)?.cancel();
    waiting.delete(key);
    const { form, loaded } = store.get();
    if (!loaded) return;
    if (isOneOf(key, privacySettingKeys)) {
      void saveKey(Object.fromEntries(privacySettingKeys.map((privacy) => [privacy, form[privacy]])), key);
      return;
    }
    const min = limits[key]?.min;
    if (min !== undefined) {
      const text = String(form[key]).trim();
      const number = Number(text);
      if (text !== "" && Number.isFinite(number) && number >= min) void saveKey({ [key]: number }, key);
      return;
    }
    void (key === "allowlist" ? saveAllowlist(form.allowlist) : saveKey({ [key]: form[key] }, key));
  }

  /** All but an address that may be half typed. */
  const saveWaiting = () => {
    for (const key of [...waiting.keys()]) if (key !== "baseUrl") saveField(key);
  };

  const panel: SettingsPanel = {
    store,
    start() {
      let isOpen = true;
      void api
        .getSettings()
        .then((settings) => isOpen && hydrate(settings))
        .catch(() => {
          store.set({
            status: {
              text: "Couldn't read your settings — close this page and open it again",
              kind: "error",
            },
          });
        });
      const endSignIn = api.onLoginDone((outcome) => {
        if (!outcome.ok) return;
        // What was typed meanwhile isn't lost to the new settings.
        saveWaiting();
        void api.getSettings().then(
          (settings) => isOpen && hydrate(settings),
          () => {},
        );
      });
      const end = api.onSettingsChanged((settings) => {
        const { form, loaded } = store.get();
        if (!loaded) return;
        const now = toSettingsForm(settings);
        const shares = privacySettingKeys.map((key) => [key, now[key]]);
        store.set({
          ...(settings.userToolErrors && { userToolErrors: settings.userToolErrors }),
          form: {
            ...form,
            triggerBarHidden: now.triggerBarHidden,
            ...(privacySaves === 0 && Object.fromEntries(shares)),
          },
        });
      });
      return () => {
        saveWaiting();
        isOpen = false;
        end();
        endSignIn();
        for (const endSpinner of spinners.values()) endSpinner();
      };
    },
    showPage: (page, item = "") => store.set({ page, item, search: "" }),
    setSearch: (search) => store.set({ search }),
    onSetNow(key, value) {
      setField(key, value);
      saveField(key);
    },
    setTogether(key, value, patch) {
      setField(key, value);
      void saveKey(patch, key);
    },
    onSetText(key, text) {
      const before = waiting.get(key)?.before ?? store.get().form[key];
      waiting.get(key)?.cancel();
      const { text: kept, clipped } =
        key === "customInstructions" ? clipCustomInstructions(text) : { text, clipped: false };
      setField(key, kept);
      if (key === "customInstructions") store.set({ clipped });
      // Each save sends the key to the address that stands there: never to a half-typed one.
      const cancel = key === "baseUrl" ? () => {} : schedule(() => saveField(key), textPauseMs);
      waiting.set(key, { cancel, before });
    },
    flushText(key) {
      if (waiting.has(key)) saveField(key);
    },
    revert(key) {
      const typed = waiting.get(key);
      if (!typed) return;
      typed.cancel();
      waiting.delete(key);
      setField(key, typed.before);
    },
    reset(key) {
      setField(key, store.get().baseline[key]);
      saveField(key);
    },
    onDeviceNameChange: (deviceName) => store.set(({ remote }) => ({ remote: { ...remote, deviceName } })),
    onRelayUrlChange: (relayUrl) => store.set(({ remote }) => ({ remote: { ...remote, relayUrl } })),
    async onSetRemoteField(patch) {
      store.set({ status: savingStatus });
      try {
        const { error } = await api.setRemote(patch);
        store.set({ status: error ? { text: error, kind: "error" } : savedStatus });
      } catch {
        store.set({ status: notSavedStatus });
      }
    },
    async onCommitDeepgramKey(deepgramApiKey) {
      await saveKey({ deepgramApiKey });
    },
    async onSaveCustomModels(customModels) {
      await saveKey({ customModels });
    },
    async setRetention(days) {
      if (storedRetention === null || Number(days) < storedRetention) {
        const question =
          days === "0"
            ? "Never keep sessions? All sessions stored on this computer are removed now. This cannot be undone."
            : `Keep sessions for only ${retentionLabel(days)}? Older ones are removed from this computer now. This cannot be undone.`;
        if (!(await ask(question))) return;
      }
      panel.onSetNow("sessionRetentionDays", days);
    },
    async onDisconnect() {
      if (!(await ask(logOutQuestion))) return;
      saveWaiting();
      try {
        hydrate(await api.logout());
      } catch {
        store.set({ status: { text: "Couldn't log out — try again", kind: "error" } });
      }
    },
  };
  return panel;
}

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
function hintsOf(settings: SettingsSnapshot): Partial<SettingsPanelState> {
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
    voices: settings.voices,
    voiceKey: settings.deepgramKeySource,
    customModels: settings.customModels,
    missingPages: developerPages.filter(
      (page) => !(page === "dev:data" ? settings.devDataViewerAvailable : settings.customModelsAvailable),
    ),
  };
}
