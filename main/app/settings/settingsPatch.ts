/** What a window may change of the settings, each value as it may be stored. Everything else is dropped. */
import { isRecord } from "../../../common/records.ts";
import type { StoredSettings } from "../../../common/settings/settings.ts";
import type { SettingsPatch } from "../../core/settings/settingsStore.ts";
import { type PageCheck, settingRow } from "../../core/settings/settingsTable.ts";

/** The checks of values that only the layers above the settings understand. */
export type UpperChecks = Partial<
  Record<keyof Pick<StoredSettings, "allowlist" | "userTools" | "connectorConfig">, PageCheck>
>;

export function sanitizeSettingsPatch(patch: unknown, upperChecks: UpperChecks): SettingsPatch {
  const checked = Object.entries(isRecord(patch) ? patch : {}).flatMap(([key, value]) => {
    const check = settingRow(key)?.fromPage;
    const kept = check === "above" ? upperChecks[key as keyof UpperChecks]?.(value) : check?.(value);
    return kept === undefined ? [] : [[key, kept]];
  });
  return Object.fromEntries(checked);
}
