/** Keeps what the program knows of the signed-in user in step with the console. */
import type { CreditBalance } from "../../../common/settings/consoleAccount.ts";
import type { HttpFetch } from "../../core/http/httpPool.ts";
import { audienceOf } from "../settings/audience.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import {
  accountProfileFromContext,
  type ConsoleProfile,
  type ConsoleQuestion,
  creditBalanceFrom,
  fetchAccountProfile,
  fetchAgentContext,
  fetchCredit,
  privacyFromContext,
} from "./agentContext.ts";
import type { RefreshTokenSource, TokenRefresher } from "./managementRefresher.ts";

const creditLifetimeMs = 30_000;

export interface CloudAccountOptions {
  settings: Pick<SettingsArea, "store" | "changes">;
  telemetry: Pick<TelemetryArea, "record" | "associateInternalUser">;
  consoleUrl(): string;
  /** The present token; empty when nobody is signed in. */
  managementToken(): string;
  refresher: Pick<TokenRefresher, "refresh">;
  source: RefreshTokenSource;
  /** The account was read after a sign-in: what else is kept there can be brought in step. */
  onSynced?(): void;
  fetch?: HttpFetch;
  now?: () => number;
}

export interface CloudAccount {
  /** At the start of the program: who the account belongs to. */
  syncAccountProfile(managementToken: string): Promise<void>;
  /** After a sign-in: all that the console tells. */
  syncCloudAccount(managementToken: string): Promise<void>;
  /** Null when it isn't known. */
  getCreditBalance(): Promise<CreditBalance | null>;
  resetCredit(): void;
}

export function createCloudAccount(options: CloudAccountOptions): CloudAccount {
  const { settings, telemetry, consoleUrl, managementToken, refresher, source, fetch } = options;
  const { onSynced, now = Date.now } = options;
  let creditCache: { at: number; value: CreditBalance | null } = { at: 0, value: null };

  const isCurrentManagementToken = (token: string) => token !== "" && managementToken() === token;

  /** Reads with the token, and once more with a new one where it has run out. `token` is the one used last. */
  async function read<Value>(
    token: string,
    fetchValue: (question: ConsoleQuestion) => Promise<Value | null>,
  ): Promise<{ value: Value; token: string } | null> {
    const ask = async (managementToken: string) => {
      const value = await fetchValue({ consoleUrl: consoleUrl(), managementToken, fetch });
      return value === null ? null : { value, token: managementToken };
    };
    const refreshToken = source.current();
    /** Whoever else asks the console may have renewed the token meanwhile. */
    const isSameUser = () => refreshToken !== "" && source.current() === refreshToken;
    let found = await ask(token);
    if (!found && isSameUser()) {
      const next = isCurrentManagementToken(token)
        ? await refresher.refresh().catch(() => "")
        : managementToken();
      found = next ? await ask(next) : null;
    }
    // Somebody signed in or out meanwhile: this is about another account.
    if (!found || !(isCurrentManagementToken(found.token) || isSameUser())) return null;
    return { ...found, token: managementToken() };
  }

  async function applyCloudPrivacy({ shareModelImprovement }: { shareModelImprovement?: boolean }) {
    if (shareModelImprovement === undefined) return;
    if (shareModelImprovement === settings.store.load().shareModelImprovement) return;
    await settings.changes.change({ shareModelImprovement }, ["model client", "notice"]);
    telemetry.record("cloud_privacy_synced", { modelImprovement: shareModelImprovement });
  }

  async function saveAccountProfile(profile: ConsoleProfile | null, token: string): Promise<void> {
    if (!profile || !isCurrentManagementToken(token)) return;
    const { name = "", email = "", workspace = "" } = profile;
    // The settings keep no account without either.
    if (!name && !email) return;
    const saved = settings.store.load().account;
    if (saved?.name === name && saved.email === email && saved.workspace === workspace) return;
    const account = { name, email, workspace, avatar: "" };
    if (email) telemetry.associateInternalUser(audienceOf(account) === "internal");
    // The makers' own people have more models and connectors.
    await settings.changes.change({ account }, ["model client", "connectors", "notice"]);
  }

  return {
    async syncAccountProfile(token) {
      const found = token ? await read(token, fetchAccountProfile) : null;
      if (found) await saveAccountProfile(found.value, found.token);
    },
    async syncCloudAccount(token) {
      const found = await read(token, fetchAgentContext);
      if (!found) return;
      await applyCloudPrivacy(privacyFromContext(found.value));
      await saveAccountProfile(accountProfileFromContext(found.value), found.token);
      if (!isCurrentManagementToken(found.token)) return;
      const value = creditBalanceFrom(found.value);
      if (value) creditCache = { at: now(), value };
      onSynced?.();
    },
    async getCreditBalance() {
      const token = managementToken();
      if (!token) {
        creditCache = { at: 0, value: null };
        return null;
      }
      if (creditCache.value && now() - creditCache.at < creditLifetimeMs) return creditCache.value;
      const found = await read(token, fetchCredit);
      if (!found) return null;
      creditCache = { at: now(), value: found.value };
      return found.value;
    },
    resetCredit() {
      creditCache = { at: 0, value: null };
    },
  };
}
