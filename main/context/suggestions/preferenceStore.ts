/** The learned preferences of this machine, kept in their file and in step with the account. */
import { readJsonFile, writeJsonFile } from "../../core/files/jsonFile.ts";
import type { HttpFetch } from "../../core/http/httpPool.ts";
import {
  type LearnedPreferences,
  learnedPreferenceLabels,
  mergeLearnedPreferences,
  normalizeLearnedPreferences,
  recordLearnedPreference,
} from "./learnedPreferences.ts";
import { type PreferenceSyncResult, syncLearnedPreferences } from "./preferenceSync.ts";

export interface PreferenceStoreOptions {
  path: string;
  now?: () => number;
  /** Empty: there is no console to keep in step with. */
  consoleUrl(): string;
  /** The present token; empty when nobody is signed in. */
  managementToken(): string;
  /** Left out when the token can't be renewed. */
  renewToken?(): Promise<string>;
  fetchFn?: HttpFetch;
}

export interface PreferenceStore {
  labels(): string[];
  /** The user took a suggestion. */
  learnPreference(intent: string): void;
  syncPreferencesWithConsole(): Promise<PreferenceSyncResult>;
}

export function createPreferenceStore(options: PreferenceStoreOptions): PreferenceStore {
  const { path, now = Date.now, consoleUrl, managementToken, renewToken, fetchFn } = options;
  let document = normalizeLearnedPreferences(readJsonFile(path));

  function keep(changed: LearnedPreferences): void {
    document = changed;
    try {
      writeJsonFile(path, document);
    } catch {
      // It counts until the program ends, and after the next change that can be written.
    }
  }

  const syncWith = (token: string) =>
    syncLearnedPreferences({
      consoleUrl: consoleUrl(),
      managementToken: token,
      load: () => document,
      // The user may have taken another suggestion since the document was loaded.
      save: (merged) => keep(mergeLearnedPreferences(document, merged)),
      fetchFn,
    });

  async function syncPreferencesWithConsole(): Promise<PreferenceSyncResult> {
    const token = managementToken();
    const result = await syncWith(token);
    if (result.status !== "unavailable" || !token || !renewToken || token !== managementToken())
      return result;
    const renewed = await renewToken().catch(() => "");
    return renewed ? syncWith(renewed) : result;
  }

  return {
    labels: () => learnedPreferenceLabels(document),
    learnPreference(intent) {
      keep(recordLearnedPreference(document, intent, now()));
      if (managementToken()) void syncPreferencesWithConsole();
    },
    syncPreferencesWithConsole,
  };
}
