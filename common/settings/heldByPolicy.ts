import type { Settings } from "./settings.ts";

/** Whether the organisation's policy decides a setting. Its lists are only added to those of the user. */
export function isHeldByPolicy(settings: Pick<Settings, "settingsSources">, key: string): boolean {
  const isList = Array.isArray((settings as Partial<Record<string, unknown>>)[key]);
  return settings.settingsSources[key] === "policy" && !isList;
}
