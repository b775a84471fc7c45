/*
 * Builds a settings view from the store defaults plus a few changes and checks what comes out. The
 * empty environment and home folder keep the machine's own settings out of the result.
 */
import { expect, test } from "vitest";
import { settingsStoreDefaults } from "../../../common/settings/settingDefaults.ts";
import type { Settings } from "../../../common/settings/settings.ts";
import { buildSettingsView } from "./settingsView.ts";

const viewOf = (changes: Partial<Settings>) =>
  buildSettingsView({
    settings: {
      ...settingsStoreDefaults,
      credentialsSealed: false,
      lockedSecrets: [],
      apiKeyEncrypted: false,
      managementTokenEncrypted: false,
      settingsRecovery: null,
      settingsSources: {},
      ...changes,
    },
    client: { servedModels: () => ["morvane-2", "own"] },
    env: {},
    home: "",
    version: "1",
    isPackaged: true,
  });

test("pages see what holds, also where nothing is stored, and no secret", () => {
  const secrets = { apiKey: "SECRET1", managementToken: "SECRET2", managementRefreshToken: "SECRET3" };
  // The stored 0 must survive: a fallback by truthiness would show the default 16 instead.
  const view = viewOf({ ...secrets, deepgramApiKey: "SECRET4", hotkeyText: "Alt+1", roundBudget: 0 });
  expect(view).toMatchObject({
    hotkey: "Alt+Shift+D",
    hotkeyText: "Alt+1",
    frontier: "off",
    model: "",
    roundBudget: 0,
    configured: true,
    models: ["morvane-1", "morvane-2", "own"],
    defaults: { hotkeyText: "Alt+Shift+T", baseUrl: view.defaultBaseUrl, roundBudget: 16 },
  });
  // toMatchObject ignores extra fields, so the whole view is searched as text to catch a secret
  // under whatever name.
  expect(JSON.stringify(view)).not.toContain("SECRET");
});

test("an account without a key isn't shown", () => {
  const account = { name: "A", email: "", workspace: "", avatar: "" };
  expect(viewOf({ account }).account).toBeNull();
  // The same account appears as soon as a key exists.
  expect(viewOf({ account, apiKey: "k" }).account).toEqual(account);
});
