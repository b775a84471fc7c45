/** Reads and changes the settings for the pages. */
import type { SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsChanges } from "./settingsChanges.ts";
import { privacyPatch, sanitizeSettingsPatch, type UpperChecks } from "./settingsPatch.ts";

export interface SettingsHandlersOptions extends Pick<Program, "pages" | "tell"> {
  changes: SettingsChanges;
  currentSettingsView(): SettingsSnapshot;
  checks: UpperChecks;
}

/** Saves what a page, or somebody else outside, wants changed, as far as they may. */
export type SaveSettingsPatch = (given: unknown) => Promise<SettingsSnapshot>;

export function registerSettingsHandlers({
  pages,
  tell,
  changes,
  currentSettingsView,
  checks,
}: SettingsHandlersOptions): SaveSettingsPatch {
  const saveSettingsPatch: SaveSettingsPatch = async (given) => {
    const { patch, userToolErrors } = sanitizeSettingsPatch(given, checks);
    await changes.change(patch, undefined, { userToolErrors });
    return { ...currentSettingsView(), userToolErrors };
  };

  pages.handle("getSettings", currentSettingsView);
  pages.handle("saveSettings", (_, given) => saveSettingsPatch(given));
  pages.handle("setPrivacy", async (_, choice) => {
    const patch = privacyPatch(choice, currentSettingsView().settingsSources);
    // No notice: the page that asks has the answer.
    await changes.change(patch, ["telemetry", "model client", "suggestions"]);
    return currentSettingsView();
  });
  pages.handle("setTriggerBarHidden", async (_, hidden) => {
    if (typeof hidden !== "boolean") return false;
    await changes.change({ triggerBarHidden: hidden }, []);
    tell("settingsChanged", currentSettingsView(), "all");
    return true;
  });
  return saveSettingsPatch;
}
