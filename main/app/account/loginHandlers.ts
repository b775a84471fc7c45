/** Signs the user in and out for the pages; one attempt at a time. */
import type { SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import { signedOutCredentials } from "../../core/settings/serviceConnection.ts";
import { describeTurnError } from "../../turn/state/turnErrorText.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsChanges } from "../settings/settingsChanges.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import { LoginError } from "./consoleRequests.ts";
import { createDeviceLogin, type DeviceLoginOptions, type LoginResult } from "./deviceLogin.ts";

/**
 * The functions are called when they are needed, so each attempt sees the console address and the
 * settings of that moment.
 */
export interface LoginIpcOptions extends Pick<Program, "pages" | "tell"> {
  consoleUrl(): string;
  openExternal(url: string): unknown;
  changes: Pick<SettingsChanges, "change">;
  telemetry: Pick<TelemetryArea, "record" | "associateApiKey">;
  invalidateCredentials(): void;
  clientConfigured(): boolean;
  settingsView(): SettingsSnapshot;
  resetCredit(): void;
  syncCloudAccount(managementToken: string): Promise<void>;
  loginFactory?: (options: DeviceLoginOptions) => Pick<ReturnType<typeof createDeviceLogin>, "run">;
}

/** Gives the way to end an attempt that still runs. */
export function registerLoginIpc(options: LoginIpcOptions): () => void {
  const { pages, tell, changes, telemetry, loginFactory = createDeviceLogin } = options;
  // The running attempt, compared by identity. An attempt that no longer finds itself here has
  // been replaced or cancelled and must keep quiet.
  let current: { abort: AbortController; hasCredentials: boolean } | null = null;

  // The slot is emptied before the abort, so the attempt finds itself outdated when its request
  // fails and doesn't send a second loginDone after this one.
  function cancel(): void {
    if (!current) return;
    const { abort } = current;
    current = null;
    abort.abort();
    tell("loginDone", { ok: false, code: "cancelled", message: "Sign-in cancelled." });
  }

  async function signIn(result: LoginResult, isCurrent: () => boolean): Promise<void> {
    // Must come before the new credentials are stored: a renewal begun with the old ones could
    // otherwise write its token over them.
    options.invalidateCredentials();
    // The null drops the profile of whoever was signed in before, which doesn't belong to the new
    // keys.
    await changes.change({ ...result, account: null }, ["model client", "remote devices", "connectors"]);
    // A logout may have come while the settings were being written; the pages mustn't then hear of
    // a successful sign-in.
    if (!isCurrent()) return;
    telemetry.associateApiKey(result.apiKey);
    telemetry.record("login_success", { configured: options.clientConfigured() });
    const settings = options.settingsView();
    tell("loginDone", { ok: true, settings });
    tell("settingsChanged", settings);
    options.resetCredit();
    // Not awaited, and its failure is ignored: the user is signed in whether or not the account
    // can be read now.
    void options.syncCloudAccount(result.managementToken).catch(() => {});
  }

  async function attempt(): Promise<void> {
    const own = { abort: new AbortController(), hasCredentials: false };
    const { signal } = own.abort;
    const isCurrent = () => current === own && !signal.aborted;
    // Set before the first await, so a second "login" call already finds this attempt.
    current = own;
    try {
      const { consoleUrl, openExternal } = options;
      const login = loginFactory({ consoleUrl: consoleUrl(), openExternal });
      telemetry.record("login_started");
      const result = await login.run({
        signal,
        onPending({ userCode, verificationUri, expiresIn, handoffDelayMs }) {
          // The full address for the browser is left out here; pages get only the plain one.
          if (isCurrent()) tell("loginPending", { userCode, verificationUri, expiresIn, handoffDelayMs });
        },
      });
      if (!isCurrent()) return;
      // From here on cancelLogin has no effect, though a logout still ends the attempt.
      own.hasCredentials = true;
      await signIn(result, isCurrent);
    } catch (error) {
      if (!isCurrent()) return;
      const code = error instanceof LoginError ? error.code : "error";
      if (code !== "cancelled") telemetry.record("login_failed", { code });
      tell("loginDone", { ok: false, code, message: describeTurnError(error) });
    } finally {
      // A cancelled attempt may finish after the user has started another, whose place it mustn't
      // clear.
      if (current === own) current = null;
    }
  }

  pages.handle("login", () => {
    // A second click joins the running attempt instead of asking for another code.
    if (current) return { ok: true as const, alreadyRunning: true as const };
    void attempt();
    return { ok: true as const };
  });
  pages.handle("cancelLogin", () => {
    // With the credentials stored it is too late: the page hears that the user is signed in.
    if (!current?.hasCredentials) cancel();
    return true as const;
  });
  // Ends a running sign-in first, credentials or not, then outdates any token renewal, and only
  // then stores the signed-out state, so that a late renewal can't put a token back.
  pages.handle("logout", async () => {
    cancel();
    options.invalidateCredentials();
    await changes.change(signedOutCredentials, [
      "model client",
      "remote devices",
      "suggestions",
      "connectors",
    ]);
    options.resetCredit();
    telemetry.record("logout", { configured: options.clientConfigured() });
    const settings = options.settingsView();
    tell("settingsChanged", settings, "all");
    return settings;
  });
  // On this way out no page is told anything. The aborted signal makes isCurrent false, so the
  // attempt ends without a message or telemetry.
  return () => current?.abort.abort();
}
