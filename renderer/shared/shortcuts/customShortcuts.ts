/** The chords that users gave to tools and triggers, and which of all chords aren't bound. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import type { ToolShortcut } from "../../../common/settings/settings.ts";
import type { HotkeyFailure, SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import {
  type ShortcutBinding,
  type ShortcutTarget,
  shortcutBindingId,
  shortcutBindings,
} from "../../../common/shortcuts/shortcutBindings.ts";
import type { Trigger } from "../../../common/triggers/trigger.ts";
import { createStore, type Store } from "../state/store.ts";
import { displayAccelerator } from "./chordDisplay.ts";

export interface CustomShortcutsState {
  /** Null until they are known. */
  bindings: readonly ShortcutBinding[] | null;
  triggers: readonly Trigger[];
  /** By the setting of a chord, or the id of a binding. */
  failures: Readonly<Record<string, HotkeyFailure>>;
  /** Why a chord wasn't taken, by the binding's id. */
  refusals: Readonly<Record<string, string>>;
}

export interface CustomShortcuts {
  store: Store<CustomShortcutsState>;
  /** An empty chord takes the binding away. */
  bind(target: ShortcutTarget, chord: string): Promise<void>;
  follow(): () => void;
}

export function customShortcutModel(api: PageApi): CustomShortcuts {
  const store = createStore<CustomShortcutsState>({
    bindings: null,
    triggers: [],
    failures: {},
    refusals: {},
  });
  let toolShortcuts: readonly ToolShortcut[] | null = null;
  let triggers: readonly Trigger[] | null = null;
  let lastSave = Promise.resolve();

  function show(): void {
    const bindings = toolShortcuts && triggers && shortcutBindings(toolShortcuts, triggers);
    store.set({ bindings, triggers: triggers ?? [] });
  }
  function takeSettings(settings: SettingsSnapshot | null): void {
    toolShortcuts = settings?.toolShortcuts ?? toolShortcuts ?? [];
    if (settings) store.set({ failures: settings.hotkeyFailures });
    show();
  }
  function takeTriggers(answer: { triggers: readonly Trigger[] } | null): void {
    triggers = answer?.triggers ?? triggers ?? [];
    show();
  }

  async function save(target: ShortcutTarget, hotkey: string): Promise<string> {
    if (target.kind === "tool") {
      // Another window may have bound something meanwhile.
      const { toolShortcuts: stored } = await api.getSettings();
      const others = stored.filter(({ tool }) => tool !== target.tool);
      const added = hotkey ? [{ tool: target.tool, hotkey }] : [];
      takeSettings(await api.saveSettings({ toolShortcuts: [...others, ...added] }));
      return "";
    }
    const { triggers: stored } = await api.listTriggers();
    const trigger = stored.find(({ id }) => id === target.id);
    if (!trigger) return "";
    const answer = await api.saveTrigger({ ...trigger, hotkey });
    takeTriggers(answer);
    return answer.ok ? "" : answer.errors.join(" ");
  }

  return {
    store,
    bind(target, chord) {
      const id = shortcutBindingId(target);
      lastSave = lastSave
        .then(() => save(target, chord))
        .catch(() => "Mivo could not save this shortcut. Try again.")
        .then((refusal) => store.set(({ refusals }) => ({ refusals: { ...refusals, [id]: refusal } })));
      return lastSave;
    },
    follow() {
      const ends = [api.onSettingsChanged(takeSettings), api.onTriggersChanged(takeTriggers)];
      api.getSettings().then(takeSettings, () => takeSettings(null));
      api.listTriggers().then(takeTriggers, () => takeTriggers(null));
      return () => {
        for (const end of ends) end();
      };
    },
  };
}

/** Nothing is told of a chord that has been replaced since. */
export function registrationFailureText(
  failure: HotkeyFailure | undefined,
  chord: string,
  platform: string,
): string | null {
  if (!failure || failure.accelerator !== chord) return null;
  const by =
    failure.reason === "internal" ? "used by another Mivo shortcut" : "taken by the system or another app";
  return `${displayAccelerator(chord, platform)} is already ${by} — Mivo couldn't register it. Record a different chord.`;
}
