/** Reads and changes the settings for the pages. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import type { SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import { cleanAllowlistRules } from "../../safety/commands/allowlistRules.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import type { SettingsChanges } from "./settingsChanges.ts";
import { sanitizeSettingsPatch, type UpperChecks } from "./settingsPatch.ts";

export interface SettingsHandlersOptions {
  changes: SettingsChanges;
  view(): SettingsSnapshot;
  /** Of the connectors' fields, once there are connectors. */
  checks?: UpperChecks;
}

const privacyKeys = [
  "shareModelImprovement",
  "shareProductAnalytics",
  "shareToolSafety",
  "useCommunityInstincts",
] as const;

export function registerSettingsHandlers(
  pages: PageHandlers,
  { changes, view, checks = {} }: SettingsHandlersOptions,
): void {
  const allowlist = (value: unknown) =>
    Array.isArray(value) || typeof value === "string" ? cleanAllowlistRules(value) : undefined;

  pages.handle("getSettings", view);
  pages.handle("saveSettings", async (_, given) => {
    await changes.change(sanitizeSettingsPatch(given, { allowlist, ...checks }));
    return view();
  });
  pages.handle("setPrivacy", async (_, choice) => {
    const given: UnknownRecord = isRecord(choice) ? choice : {};
    const chosen = privacyKeys.filter((key) => typeof given[key] === "boolean");
    const patch = { telemetryPrompted: true, ...Object.fromEntries(chosen.map((key) => [key, given[key]])) };
    // No notice: the page that asks has the answer.
    await changes.change(patch, ["telemetry", "model client", "suggestions"]);
    return view();
  });
}
