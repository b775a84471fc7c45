/*
 * Builds the account part of the program from one token refresher, the cloud account and the login
 * handlers, which all work on the same settings store. The handlers and the cloud account share
 * the refresher, so a sign-in or sign-out also outdates a renewal that the account has asked for.
 * Once the store is open, a user with saved keys has the profile synced, and the registered
 * followers run after that. The same followers are handed to the cloud account for its later
 * syncs.
 */
import { resolveConnection } from "../../core/settings/serviceConnection.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import { createCloudAccount } from "./cloudAccount.ts";
import { consoleUrl } from "./consoleRequests.ts";
import { registerLoginIpc } from "./loginHandlers.ts";
import { createManagementRefresher, createRefreshTokenSource } from "./managementRefresher.ts";

export interface AccountArea {
  consoleUrl(): string;
  /** For calls to the console; empty when nobody is signed in. */
  managementToken(): string;
  /** A new token in place of one that the console no longer takes. */
  renewManagementToken(): Promise<string>;
  /** Runs once the account was read, at the start and after each sign-in. */
  onSynced(run: () => void): void;
}

/** The user's account at the maker's console. */
export function startAccount(
  { shell, env, home, writeLog, pages, tell, atQuit }: Program,
  { settings, telemetry }: { settings: SettingsArea; telemetry: TelemetryArea },
): AccountArea {
  const { store, changes } = settings;
  // Both read anew at each call, so a token stored by a renewal or a sign-in is seen without any
  // rewiring.
  const area = {
    consoleUrl: () => consoleUrl(env),
    managementToken: () => resolveConnection({ saved: store.load(), env, home }).managementToken,
  };
  const refreshTokenSource = createRefreshTokenSource(store, env);
  const managementRefresher = createManagementRefresher({
    settings: changes,
    source: refreshTokenSource,
    consoleUrl: area.consoleUrl,
  });
  const followers: (() => void)[] = [];
  const tellSynced = () => followers.forEach((run) => void run());
  const account = createCloudAccount({
    ...area,
    settings,
    telemetry,
    refresher: managementRefresher,
    source: refreshTokenSource,
    onSynced: tellSynced,
  });
  const endLogin = registerLoginIpc({
    ...area,
    pages,
    tell,
    changes,
    telemetry,
    openExternal: (url) => shell.desktop.openInBrowser(url),
    invalidateCredentials: managementRefresher.invalidate,
    clientConfigured: () => settings.model.client().configured,
    settingsView: settings.currentSettingsView,
    resetCredit: account.resetCredit,
    syncCloudAccount: account.syncCloudAccount,
  });
  // Quitting aborts a sign-in that still polls the console.
  atQuit("sign-in", endLogin);
  // A balance that can't be read comes to the page as null, not as an error.
  pages.handle("getCredit", () => account.getCreditBalance().catch(() => null));

  // The saved keys are read only once the store reports that it is open.
  void store.opened().then(() => {
    const { apiKey, managementToken } = resolveConnection({ saved: store.load(), env, home });
    // With either key missing there is no account to read, and the followers aren't called at the
    // start.
    if (!apiKey || !managementToken) return;
    // The catch stands before the then, so the followers run even if the sync failed.
    account
      .syncAccountProfile(managementToken)
      .catch(() => writeLog("morvane-mivo: the account wasn't stored"))
      .then(tellSynced);
  });
  return {
    ...area,
    renewManagementToken: managementRefresher.refresh,
    // A follower added after a sync isn't called for it, only for later ones.
    onSynced: (run) => void followers.push(run),
  };
}
