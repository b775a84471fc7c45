/** The chords that the program itself uses, as they are set now. */
import type { Settings } from "../../../common/settings/settings.ts";
import {
  boundModeHotkeys,
  type captureHotkeyFields,
  inWindowShortcuts,
} from "../../../common/shortcuts/shortcutBindings.ts";
import { shownSettings } from "../../core/settings/settingsTable.ts";

export function captureHotkeys(
  settings: Settings,
  env: NodeJS.ProcessEnv,
): Record<keyof typeof captureHotkeyFields, string> {
  const shown = shownSettings(settings);
  return {
    text: shown.hotkeyText,
    context: shown.hotkeyContext,
    window: shown.hotkeyWindow,
    screen: screenCaptureHotkey(settings, env),
  };
}

/** It may be set for one start of the program, while the user has set none. */
export function screenCaptureHotkey(settings: Settings, env: NodeJS.ProcessEnv): string {
  return settings.hotkey || env.MORVANE_MIVO_HOTKEY || shownSettings(settings).hotkey;
}

/** What no tool's and no trigger's shortcut may take. */
export function reservedAccelerators(settings: Settings, env: NodeJS.ProcessEnv): string[] {
  return [
    ...boundModeHotkeys(settings).map(({ bound }) => bound),
    ...inWindowShortcuts.map(({ accelerator }) => accelerator),
    ...Object.values(captureHotkeys(settings, env)),
  ];
}
