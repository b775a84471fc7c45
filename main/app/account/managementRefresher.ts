/** Renews the token for calls to the console, once for all who need it at the same time. */
import { trimmed } from "../../../common/records.ts";
import { type HttpFetch, pooledFetch } from "../../core/http/httpPool.ts";
import { clearedManagementCredentials } from "../../core/settings/serviceConnection.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import type { SettingsChanges } from "../settings/settingsChanges.ts";
import {
  bearerToken,
  LoginError,
  postToConsole,
  tokenOfKind,
  withoutTrailingSlashes,
} from "./consoleRequests.ts";

/** All wait for the one renewal, so it must end. */
const renewalTimeoutMs = 30_000;

/** The user signed in or out meanwhile, so the new token is nobody's. */
export class StaleManagementRefreshError extends Error {
  override readonly name = "StaleManagementRefreshError";

  constructor() {
    super("Management credentials changed while the token was refreshing.");
  }
}

/**
 * Trades the refresh token for a new management token. The error's code matters to the caller:
 * invalid_refresh_token gets the stored credentials cleared, while refresh_unavailable leaves them
 * for a later try.
 */
export async function refreshManagementToken({
  consoleUrl,
  refreshToken,
  fetch = pooledFetch,
}: {
  consoleUrl: string;
  refreshToken: string;
  fetch?: HttpFetch;
}): Promise<string> {
  const base = withoutTrailingSlashes(consoleUrl);
  // A token of the wrong kind is turned down without a request, with the same code as one that the
  // console refuses.
  if (!base || !tokenOfKind(refreshToken, "managementRefresh")) {
    throw new LoginError("invalid_refresh_token", "Sign in again.");
  }
  const { status, ok, answer } = await postToConsole(
    `${base}/auth/agent/refresh`,
    { refresh_token: refreshToken },
    { fetch, signal: AbortSignal.timeout(renewalTimeoutMs) },
  );
  if (status === 401 || status === 403) {
    throw new LoginError("invalid_refresh_token", "Your Morvane Cloud session expired. Sign in again.");
  }
  const token = bearerToken(answer.management_token_type, answer.management_token, "management");
  // A good status without a usable token isn't a success and ends as refresh_unavailable.
  if (ok && token) return token;
  throw new LoginError("refresh_unavailable", "Morvane Cloud could not refresh this session yet.");
}

export interface TokenRefresherHooks {
  /** Empty when there is none. */
  currentRefreshToken(): string;
  exchange(refreshToken: string): Promise<string>;
  accept(token: string): unknown;
  isInvalidCredentialError(error: unknown): boolean;
  clearInvalidCredentials(): unknown;
}

export interface TokenRefresher {
  refresh(): Promise<string>;
  /** The credentials have changed: no renewal under way may store its token. */
  invalidate(): void;
}

/**
 * Keeps one renewal in flight and a generation number. Each invalidate raises the number, and a
 * renewal that began under a lower one may neither store its token nor clear anything.
 */
export function createTokenRefresher(hooks: TokenRefresherHooks): TokenRefresher {
  let generation = 0;
  let inFlight: Promise<string> | null = null;

  async function renew(): Promise<string> {
    // Without a refresh token it fails before the exchange, and nothing is cleared.
    const refreshToken = hooks.currentRefreshToken();
    if (!refreshToken) throw new Error("no management refresh token");
    const begun = generation;
    // Two checks, as either may change alone: the generation catches an invalidate that leaves the
    // refresh token as it was, the comparison a token that was replaced without one.
    const isCurrent = () => generation === begun && hooks.currentRefreshToken() === refreshToken;
    let token: string;
    try {
      token = await hooks.exchange(refreshToken);
    } catch (error) {
      // A refusal of the old refresh token says nothing about the new one, so only a current
      // renewal may clear. The callers get the error in either case.
      if (hooks.isInvalidCredentialError(error) && isCurrent()) await hooks.clearInvalidCredentials();
      throw error;
    }
    // Checked after the exchange and before accept, or the token of an earlier sign-in would be
    // stored among the new credentials.
    if (!isCurrent()) throw new StaleManagementRefreshError();
    // Awaited, so callers get the token only once it is accepted; if that fails, they get the
    // failure.
    await hooks.accept(token);
    return token;
  }

  return {
    refresh() {
      if (inFlight) return inFlight;
      const renewal = renew().finally(() => {
        // After an invalidate another renewal may already stand here, and the end of the old one
        // mustn't remove it.
        if (inFlight === renewal) inFlight = null;
      });
      inFlight = renewal;
      return renewal;
    },
    invalidate() {
      generation++;
      // The next caller starts afresh instead of joining a renewal that is bound to be stale.
      inFlight = null;
    },
  };
}

export interface RefreshTokenSource {
  current(): string;
}

/**
 * The environment's token goes before the saved one. Both are read at each call, so a renewal sees
 * what was stored last.
 */
export function createRefreshTokenSource(
  store: Pick<SettingsStore, "load">,
  env: NodeJS.ProcessEnv,
): RefreshTokenSource {
  return {
    current: () =>
      trimmed(env.MORVANE_MANAGEMENT_REFRESH_TOKEN) || trimmed(store.load().managementRefreshToken),
  };
}

export function createManagementRefresher({
  settings,
  source,
  consoleUrl,
  fetch,
}: {
  settings: Pick<SettingsChanges, "change">;
  source: RefreshTokenSource;
  consoleUrl(): string;
  fetch?: HttpFetch;
}): TokenRefresher {
  return createTokenRefresher({
    currentRefreshToken: source.current,
    exchange: (refreshToken) => refreshManagementToken({ consoleUrl: consoleUrl(), refreshToken, fetch }),
    // No notice: pages that hear one ask the console again, which could renew the token for ever.
    accept: (managementToken) => settings.change({ managementToken }, ["remote devices"]),
    // Timeouts, network errors and refresh_unavailable don't count, so a console that is briefly
    // out of reach signs nobody out.
    isInvalidCredentialError: (error) =>
      error instanceof LoginError && error.code === "invalid_refresh_token",
    // Unlike accept, this asks for a notice: the user is no longer signed in for these calls,
    // which pages have to learn.
    clearInvalidCredentials: () =>
      settings.change(clearedManagementCredentials, ["remote devices", "connectors", "notice"]),
  });
}
