/** Saves each change on the settings screen by itself: a choice at once, typed text once a pause comes. */
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import { isOneOf, type UnknownRecord } from "../../../../../common/records.ts";
import { settingLimits } from "../../../../../common/settings/settingDefaults.ts";
import type { SettingsSnapshot } from "../../../../../common/settings/settingsSnapshot.ts";
import type { Store } from "../../../../shared/state/store.ts";
import { clipCustomInstructions } from "./customInstructions.ts";
import {
  type FieldKey,
  type FieldOf,
  privacySettingKeys,
  type SettingsForm,
  toSettingsForm,
} from "./settingsForm.ts";
import { hintsOf, type SaveStatus, type SettingsPanelState } from "./settingsPanelState.ts";
import { trackedRules } from "./trackedRules.ts";

export interface SettingSavesOptions {
  api: Pick<PageApi, "getSettings" | "saveSettings" | "setPrivacy">;
  store: Store<SettingsPanelState>;
  /** Returns the way to take it back. */
  schedule(action: () => void, ms: number): () => void;
  /** The record of front windows follows its settings by now. */
  onActivityHistorySaved?(): void;
}

export const savingStatus: SaveStatus = { text: "Saving…", kind: "" };
export const savedStatus: SaveStatus = { text: "Saved", kind: "ok" };
export const notSavedStatus: SaveStatus = { text: "Couldn't save — check your connection", kind: "error" };
const textPauseMs = 500;
const spinnerDelayMs = 500;

const activityHistoryKeys = ["activityHistoryEnabled", "activityHistoryApps"] as const;

const limits: Partial<Record<FieldKey, { min?: number }>> = settingLimits;

export function createSettingSaves({
  api,
  store,
  schedule,
  onActivityHistorySaved = () => {},
}: SettingSavesOptions) {
  /** Fields that were typed in and not yet saved, with what ends their pause and what stood there before. */
  const waiting = new Map<FieldKey, { cancel(): void; before: SettingsForm[FieldKey] }>();
  const spinners = new Map<FieldKey, () => void>();
  let privacySaves = 0;
  const rules = trackedRules();

  const setField = (key: FieldKey, value: unknown) =>
    store.set(({ form }) => ({ form: { ...form, [key]: value } }));

  /** What the form shows of new settings: what the user is typing is theirs. */
  function formOf(settings: SettingsSnapshot): SettingsForm {
    const { form } = store.get();
    const typed = [...waiting.keys()].map((key) => [key, form[key]]);
    return { ...toSettingsForm(settings), ...Object.fromEntries(typed) };
  }

  /** The applications stand there as they were understood; the switch tells what holds. */
  function showActivityHistory(settings: SettingsSnapshot): void {
    const now = formOf(settings);
    for (const key of activityHistoryKeys) setField(key, now[key]);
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
  async function savePatch(patch: UnknownRecord, key?: FieldKey): Promise<SettingsSnapshot | null> {
    const isPrivacy = isOneOf(key, privacySettingKeys);
    const isActivityHistory = isOneOf(key, activityHistoryKeys);
    const endSpinner = key && startSpinner(key);
    store.set({ status: savingStatus });
    if (isPrivacy) privacySaves++;
    try {
      const settings = await (isPrivacy ? api.setPrivacy(patch) : api.saveSettings(patch));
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
    const settings = await savePatch({ allowlist }, "allowlist");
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
      void savePatch(Object.fromEntries(privacySettingKeys.map((privacy) => [privacy, form[privacy]])), key);
      return;
    }
    const min = limits[key]?.min;
    if (min !== undefined) {
      const text = String(form[key]).trim();
      const number = Number(text);
      if (text !== "" && Number.isFinite(number) && number >= min) void savePatch({ [key]: number }, key);
      return;
    }
    void (key === "allowlist" ? saveAllowlist(form.allowlist) : savePatch({ [key]: form[key] }, key));
  }

  return {
    savePatch,
    formOf,
    trackRules: rules.read,
    /** While one is under way, the form knows better than the settings that arrive. */
    isSavingPrivacy: () => privacySaves > 0,

    setNow(key: FieldKey, value: unknown): void {
      setField(key, value);
      saveField(key);
    },

    setTogether(key: FieldKey, value: unknown, patch: UnknownRecord): void {
      setField(key, value);
      void savePatch(patch, key);
    },

    setText(key: FieldOf<string>, text: string): void {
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

    flushText(key: FieldKey): void {
      if (waiting.has(key)) saveField(key);
    },

    /** All but an address that may be half typed. */
    flushAll(): void {
      for (const key of [...waiting.keys()]) if (key !== "baseUrl") saveField(key);
    },

    revert(key: FieldKey): void {
      const typed = waiting.get(key);
      if (!typed) return;
      typed.cancel();
      waiting.delete(key);
      setField(key, typed.before);
    },

    endSpinners(): void {
      for (const endSpinner of spinners.values()) endSpinner();
    },
  };
}
