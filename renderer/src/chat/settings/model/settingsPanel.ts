/** All that can be done on the settings screen. */
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import type { UnknownRecord } from "../../../../../common/records.ts";
import type { RemotePatch } from "../../../../../common/remote/remoteStatus.ts";
import type { CustomModel } from "../../../../../common/settings/settings.ts";
import type { SettingsSnapshot } from "../../../../../common/settings/settingsSnapshot.ts";
import { logOutQuestion } from "../../../../shared/account/signIn.ts";
import { createStore, type Store } from "../../../../shared/state/store.ts";
import {
  createSettingSaves,
  notSavedStatus,
  type SettingSavesOptions,
  savedStatus,
  savingStatus,
} from "./settingSaves.ts";
import {
  baselineForm,
  type FieldKey,
  type FieldOf,
  privacySettingKeys,
  type SettingsForm,
  toSettingsForm,
} from "./settingsForm.ts";
import type { SettingsPageId } from "./settingsNav.ts";
import { emptySettingsPanel, hintsOf, type SettingsPanelState } from "./settingsPanelState.ts";

export interface SettingsPanelOptions extends Omit<SettingSavesOptions, "store"> {
  api: PageApi;
  /** A yes/no question. */
  ask(question: string): Promise<boolean>;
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

export function createSettingsPanel({ api, ask, ...options }: SettingsPanelOptions): SettingsPanel {
  const store = createStore(emptySettingsPanel);
  const saves = createSettingSaves({ api, store, ...options });

  function hydrate(settings: SettingsSnapshot): void {
    const form = saves.formOf(settings);
    const hints = hintsOf(settings);
    if (hints.storedRetention === null) form.sessionRetentionDays = retentionNotChosen;
    saves.trackRules(settings.allowlist);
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
      ...hints,
    });
  }

  return {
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
        saves.flushAll();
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
            ...(!saves.isSavingPrivacy() && Object.fromEntries(shares)),
          },
        });
      });
      return () => {
        saves.flushAll();
        isOpen = false;
        end();
        endSignIn();
        saves.endSpinners();
      };
    },
    showPage: (page, item = "") => store.set({ page, item, search: "" }),
    setSearch: (search) => store.set({ search }),
    onSetNow: saves.setNow,
    setTogether: saves.setTogether,
    onSetText: saves.setText,
    flushText: saves.flushText,
    revert: saves.revert,
    reset: (key) => saves.setNow(key, store.get().baseline[key]),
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
      await saves.savePatch({ deepgramApiKey });
    },
    async onSaveCustomModels(customModels) {
      await saves.savePatch({ customModels });
    },
    async setRetention(days) {
      const { storedRetention } = store.get();
      if (storedRetention === null || Number(days) < storedRetention) {
        const question =
          days === "0"
            ? "Never keep sessions? All sessions stored on this computer are removed now. This cannot be undone."
            : `Keep sessions for only ${retentionLabel(days)}? Older ones are removed from this computer now. This cannot be undone.`;
        if (!(await ask(question))) return;
      }
      saves.setNow("sessionRetentionDays", days);
    },
    async onDisconnect() {
      if (!(await ask(logOutQuestion))) return;
      saves.flushAll();
      try {
        hydrate(await api.logout());
      } catch {
        store.set({ status: { text: "Couldn't log out — try again", kind: "error" } });
      }
    },
  };
}
