/** Gives every shortcut that works everywhere to the desktop, and notes which of them it can't have. */

import type { Settings } from "../../../common/settings/settings.ts";
import type { HotkeyFailure } from "../../../common/settings/settingsSnapshot.ts";
import { canonicalChord } from "../../../common/shortcuts/chords.ts";
import {
  boundModeHotkeys,
  captureHotkeyFields,
  type modeHotkeys,
  resolveShortcuts,
  type ShortcutBinding,
  type ShortcutTarget,
} from "../../../common/shortcuts/shortcutBindings.ts";
import type { CaptureMode } from "../../context/desktop/capturePlan.ts";
import type { ShellShortcuts } from "../../platform/desktopShell.ts";
import { captureHotkeys, reservedAccelerators } from "../settings/hotkeys.ts";

/** In the order in which they get a chord that several of them want. */
const captureModes = ["text", "context", "window", "screen"] as const;

/** For desktops that ask the user about each shortcut. */
const captureLabels: Record<CaptureMode, string> = {
  text: "Ask Mivo",
  context: "Ask Mivo about the program in front",
  window: "Ask Mivo about a picture of the window in front",
  screen: "Ask Mivo about a picture of the screen",
};

export type ModeHotkeyId = (typeof modeHotkeys)[number]["id"];

export interface GlobalShortcutsOptions {
  shortcuts: ShellShortcuts;
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  settings(): Settings;
  /** Those of tools and triggers. */
  bindings(): ShortcutBinding[];
  modes: Record<ModeHotkeyId, () => void>;
  capture(mode: CaptureMode): void;
  runToolShortcut(target: ShortcutTarget): void;
  /** What the user calls a tool or trigger. */
  labelOf(target: ShortcutTarget): string;
  /** By the setting of a shortcut, or the id of a tool's or trigger's. Told again when the desktop refuses one later. */
  onRegistered(failures: Record<string, HotkeyFailure>): void;
  /** Then none is registered. */
  isResting(): boolean;
  log(text: string): void;
}

interface WantedShortcut {
  /** As in the failures. */
  key: string;
  /** For the log. */
  name: string;
  accelerator: string;
  /** What it does, for the user. */
  label: string;
  action(): void;
}

/** Registers all anew. Several calls run one after the other. */
export function createGlobalShortcuts(options: GlobalShortcutsOptions): () => Promise<void> {
  const { shortcuts, platform, env, log } = options;
  let last = Promise.resolve();

  async function registerAll(): Promise<void> {
    const settings = options.settings();
    const failed: Record<string, HotkeyFailure> = {};
    const taken = new Set<string>();

    async function register({ key, name, accelerator, label, action }: WantedShortcut) {
      const refuse = () => {
        failed[key] = { accelerator, reason: "conflict" };
        log(`morvane-mivo: could not register ${name} ${accelerator}`);
      };
      const onRefused = () => {
        refuse();
        options.onRegistered({ ...failed });
      };
      if (!(await shortcuts.register(accelerator, action, { label, onRefused }))) refuse();
    }

    async function registerOwn(wanted: WantedShortcut) {
      const { key, name, accelerator } = wanted;
      const chord = canonicalChord(accelerator, platform);
      if (taken.has(chord)) {
        failed[key] = { accelerator, reason: "internal" };
        log(`morvane-mivo: ${name} ${accelerator} is already bound elsewhere in Mivo`);
        return;
      }
      taken.add(chord);
      await register(wanted);
    }

    shortcuts.unregisterAll();
    if (options.isResting()) return;
    for (const { id, field, bound, label } of boundModeHotkeys(settings)) {
      const action = options.modes[id];
      await registerOwn({ key: field, name: `${id} hotkey`, accelerator: bound, label, action });
    }
    const captures = captureHotkeys(settings, env);
    for (const mode of captureModes) {
      await registerOwn({
        key: captureHotkeyFields[mode],
        name: `${mode} hotkey`,
        accelerator: captures[mode],
        label: captureLabels[mode],
        action: () => options.capture(mode),
      });
    }

    const bindings = options.bindings();
    const reserved = reservedAccelerators(settings, env);
    const { direct, conflicts } = resolveShortcuts(bindings, { reserved, platform });
    for (const { id, hotkey, reason } of conflicts) {
      failed[id] = { accelerator: hotkey, reason: "internal" };
      log(`morvane-mivo: shortcut ${id} hotkey ${hotkey}: ${reason}`);
    }
    for (const { id, accelerator } of direct) {
      const target = bindings.find((binding) => binding.id === id)?.target;
      if (!target) continue;
      await register({
        key: id,
        name: `shortcut ${id} on`,
        accelerator,
        label: options.labelOf(target),
        action: () => options.runToolShortcut(target),
      });
    }
    options.onRegistered({ ...failed });
  }

  return () => {
    last = last.then(registerAll).catch((error) => log(`morvane-mivo: shortcuts not registered: ${error}`));
    return last;
  };
}
