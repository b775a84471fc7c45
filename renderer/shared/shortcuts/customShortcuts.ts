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
  shortcuts: readonly ShortcutBinding[] | null;
  triggers: readonly Trigger[];
  /** By the setting of a chord, or the id of a binding. */
  hotkeyFailureMap: Readonly<Record<string, HotkeyFailure>>;
  /** Why a chord wasn't taken, by the binding's id. */
  refusals: Readonly<Record<string, string>>;
}

export interface CustomShortcuts {
  store: Store<CustomShortcutsState>;
  /** Empty for a tool that has none. */
  forTool(name: string): string;
  /** An empty chord takes the binding away. */
  bind(target: ShortcutTarget, chord: string): Promise<void>;
  follow(): () => void;
}

export function customShortcutModel(api: PageApi): CustomShortcuts {
  const store = createStore<CustomShortcutsState>({
    shortcuts: null,
    triggers: [],
    hotkeyFailureMap: {},
    refusals: {},
  });
  let toolShortcuts: readonly ToolShortcut[] | null = null;
  let triggers: readonly Trigger[] | null = null;
  let lastSave = Promise.resolve();

  function show(): void {
    const shortcuts = toolShortcuts && triggers && shortcutBindings(toolShortcuts, triggers);
    store.set({ shortcuts, triggers: triggers ?? [] });
  }
  function takeSettings(settings: SettingsSnapshot | null): void {
    toolShortcuts = settings?.toolShortcuts ?? toolShortcuts ?? [];
    if (settings) store.set({ hotkeyFailureMap: settings.hotkeyFailures });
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
      takeSettings(await api.saveSettings({ toolShortcuts: setToolShortcut(stored, target.tool, hotkey) }));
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
    forTool: (name) => toolShortcuts?.find(({ tool }) => tool === name)?.hotkey ?? "",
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

/** The list with this chord for the tool, or without the tool when the chord is empty. */
function setToolShortcut(
  shortcuts: readonly ToolShortcut[],
  tool: string,
  hotkey: string,
): readonly ToolShortcut[] {
  const others = shortcuts.filter((shortcut) => shortcut.tool !== tool);
  return hotkey ? [...others, { tool, hotkey }] : others;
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
