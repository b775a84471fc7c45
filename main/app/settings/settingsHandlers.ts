/** Reads and changes the settings for the pages. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import type { SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsChanges } from "./settingsChanges.ts";
import { sanitizeSettingsPatch, type UpperChecks, withoutHeld } from "./settingsPatch.ts";

export interface SettingsHandlersOptions extends Pick<Program, "pages" | "tell"> {
  /**
   * Reading is enough here: whatever is written goes through `changes`, so that the effects
   * follow.
   */
  store: Pick<SettingsStore, "load">;
  changes: SettingsChanges;
  currentSettingsView(): SettingsSnapshot;
  checks: UpperChecks;
}

/** Saves what a page, or somebody else outside, wants changed, as far as they may. */
export type SaveSettingsPatch = (given: unknown) => Promise<SettingsSnapshot>;

const privacyKeys = [
  "shareModelImprovement",
  "shareProductAnalytics",
  "shareToolSafety",
  "useCommunityInstincts",
] as const;

/**
 * Wires the pages' requests to the settings and gives back the saver, so that callers other than
 * pages pass the same checks.
 */
export function registerSettingsHandlers({
  pages,
  tell,
  store,
  changes,
  currentSettingsView,
  checks,
}: SettingsHandlersOptions): SaveSettingsPatch {
  const saveSettingsPatch: SaveSettingsPatch = async (given) => {
    // The order matters: unknown or malformed values go first, then those that the policy holds.
    // With `undefined` for the effects, the keys that are left decide what runs.
    const { patch, userToolErrors } = sanitizeSettingsPatch(given, checks);
    await changes.change(withoutHeld(patch, store.load()), undefined, { userToolErrors });
    // The view is taken once the effects have ended; the errors are added because they belong to
    // this one answer.
    return { ...currentSettingsView(), userToolErrors };
  };

  pages.handle("getSettings", currentSettingsView);
  pages.handle("saveSettings", (_, given) => saveSettingsPatch(given));
  pages.handle("setPrivacy", async (_, choice) => {
    const given: UnknownRecord = isRecord(choice) ? choice : {};
    // Anything but a boolean counts as not answered. `{ shareToolSafety: false,
    // shareProductAnalytics: "no" }` passes on the first alone, yet `telemetryPrompted` is set
    // even when nothing was chosen.
    const chosen = privacyKeys.filter((key) => typeof given[key] === "boolean");
    const patch = { telemetryPrompted: true, ...Object.fromEntries(chosen.map((key) => [key, given[key]])) };
    // No notice: the page that asks has the answer.
    await changes.change(withoutHeld(patch, store.load()), ["telemetry", "model client", "suggestions"]);
    return currentSettingsView();
  });
  pages.handle("setTriggerBarHidden", async (_, hidden) => {
    if (typeof hidden !== "boolean") return false;
    // The empty list holds back even the effects that every change has, such as the notice, so the
    // windows are told by hand below, after the value is stored.
    await changes.change({ triggerBarHidden: hidden }, []);
    tell("settingsChanged", currentSettingsView(), "all");
    return true;
  });
  return saveSettingsPatch;
}
