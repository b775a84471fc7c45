/** Reads and changes the settings for the pages, with all that a change sets off. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import type { SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import type { RetentionPolicy } from "../../core/sessions/retentionPolicy.ts";
import type { SessionStore } from "../../core/sessions/sessionStore.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import { sanitizeSettingsPatch } from "./settingsPatch.ts";

export interface SettingsHandlersOptions {
  settings: SettingsStore;
  retention: RetentionPolicy;
  sessions: SessionStore;
  view(): SettingsSnapshot;
  rebuildModelClient(): void;
  rebuildToolRegistry(): void;
  /** Tells the chat window. */
  announce(view: SettingsSnapshot): void;
}

export interface SettingsChanges {
  save(patch: unknown): SettingsSnapshot;
}

const toolKeys = ["frontier", "frontierModelByHarness", "frontierEffort", "userTools"];
const privacyKeys = [
  "shareModelImprovement",
  "shareProductAnalytics",
  "shareToolSafety",
  "useCommunityInstincts",
];

export function registerSettingsHandlers(
  pages: PageHandlers,
  options: SettingsHandlersOptions,
): SettingsChanges {
  const { settings, retention, sessions, view, announce } = options;

  function save(given: unknown): SettingsSnapshot {
    const patch = sanitizeSettingsPatch(given);
    const saved = settings.save(patch);
    if ("sessionRetentionDays" in patch) {
      retention.setRetentionDays(saved.sessionRetentionDays);
      sessions.cleanup();
    }
    options.rebuildModelClient();
    if (toolKeys.some((key) => key in patch)) options.rebuildToolRegistry();
    const snapshot = view();
    announce(snapshot);
    return snapshot;
  }

  pages.handle("getSettings", view);
  pages.handle("saveSettings", (_, patch) => save(patch));
  pages.handle("setPrivacy", (_, choice) => {
    const given: UnknownRecord = isRecord(choice) ? choice : {};
    const chosen = privacyKeys.filter((key) => typeof given[key] === "boolean");
    settings.save({
      telemetryPrompted: true,
      ...Object.fromEntries(chosen.map((key) => [key, given[key]])),
    });
    options.rebuildModelClient();
    return view();
  });
  return { save };
}
