/** Signs the user in to hosted connectors through the browser, and keeps their tokens fresh. */
import { randomBytes } from "node:crypto";
import type { OAuthClientProvider } from "@modelcontextprotocol/sdk/client/auth.js";
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ConnectorAuthState } from "../../../common/connectors/connectorState.ts";
import { errorText, isRecord, textOf, trimmed, type UnknownRecord } from "../../../common/records.ts";
import type { McpAuthProvider } from "../clients/httpClient.ts";
import type { ConnectorAuthSource } from "./authSource.ts";
import { checkOAuthEndpoint, createCheckedFetch } from "./checkedFetch.ts";
import {
  ConnectorAuthError,
  type ConnectorCredentialRecord,
  type CredentialVault,
  secureStorageError,
} from "./credentialVault.ts";
import { createLoopbackCallback } from "./loopbackCallback.ts";
import { redirectBlockReason, type SchemeCallbackReceiver } from "./schemeCallback.ts";
import type { SignInCallback } from "./signInCallback.ts";
import { runSignInFlow, type SignInEntry, scopeOf, unreachable } from "./signInFlow.ts";

export interface ConnectorOAuthOptions {
  /** Only entries with a browser sign-in count. */
  catalog: readonly ConnectorCatalogEntry[] | (() => readonly ConnectorCatalogEntry[]);
  vault: CredentialVault;
  /** Shows an address in the user's browser. */
  openExternal(url: string): unknown;
  fetch?: typeof globalThis.fetch;
  callbackFactory?: () => SignInCallback;
  /**
   * Used only for entries with a redirect policy, and only when it is supported; other sign-ins go
   * through `callbackFactory`.
   */
  protocolCallback?: SchemeCallbackReceiver;
  /** After every change of a connector's state. */
  onChange?(connectorId: string): void;
  /**
   * Milliseconds, used both to stamp tokens when they are saved and to judge their age.
   */
  now?: () => number;
}

export interface ConnectorOAuth extends ConnectorAuthSource {
  state(connectorId: string): ConnectorAuthState | null;
  /** Stores a client of the user's own, which ends the present sign-in. */
  setClient(connectorId: string, clientId: string, clientSecret?: string): Promise<{ ok: true }>;
  /**
   * Calls during one attempt share its promise. It rejects when the sign-in fails, and the reason
   * also shows in `state`.
   */
  connect(connectorId: string): Promise<{ ok: true }>;
  /**
   * Removes the credentials here, then tries to revoke them at the service, whose failure is
   * ignored.
   */
  disconnect(connectorId: string): Promise<{ ok: true }>;
  /**
   * Throws for a connector without browser sign-in, where the base interface lets a source answer
   * null.
   */
  provider(connectorId: string): McpAuthProvider;
}

const expired = "Connector authorization has expired. Connect it again.";
/**
 * Tokens are renewed this long before they end, so that one handed out now doesn't expire on its
 * way. One that lives 3600 seconds is renewed from second 3540 on.
 */
const renewBeforeMs = 60_000;
/**
 * Applies to each request of a revocation, not to their sum; shorter than usual because
 * `disconnect` waits for it.
 */
const revocationTimeoutMs = 5000;

/**
 * The vault holds what lasts: tokens, clients, redirect address and what was discovered about the
 * service. The three maps hold what ends with the program: attempts under way, renewals under way
 * and the last error for each connector. `connect` runs `signIn`, and `provider` runs `refresh`;
 * both build a `flowProvider` through which the OAuth library reads and writes the vault. Methods
 * read the record anew after waiting, since another call may have changed it meanwhile.
 */
export function createConnectorOAuth({
  catalog,
  vault,
  openExternal,
  fetch = globalThis.fetch,
  callbackFactory = createLoopbackCallback,
  protocolCallback = {
    supported: false,
    reason: "This build cannot receive a custom-scheme sign-in.",
  },
  onChange,
  now = Date.now,
}: ConnectorOAuthOptions): ConnectorOAuth {
  const connects = new Map<string, Promise<{ ok: true }>>();
  const refreshes = new Map<string, Promise<void>>();
  // Only failed sign-ins are noted here. A failed renewal is thrown to its caller instead.
  const errors = new Map<string, string>();
  const checkedFetch = createCheckedFetch(fetch);

  // Asks the catalog on every call, so a catalog given as a function may change while the program
  // runs. Entries with another kind of sign-in count as absent.
  function findEntry(id: string): SignInEntry | null {
    const entries = typeof catalog === "function" ? catalog() : catalog;
    const { auth, run } = entries.find((entry) => entry.id === id && entry.auth?.type === "oauth") ?? {};
    return auth ? { id, auth, serverUrl: run?.url ?? "" } : null;
  }

  function entryOf(id: string): SignInEntry {
    const entry = findEntry(id);
    if (entry) return entry;
    throw unsupportedError();
  }

  // A connector without a record reads as an empty one, so callers needn't tell the two apart.
  const read = (id: string): ConnectorCredentialRecord => vault.read(id) ?? {};
  function update(id: string, fields: ConnectorCredentialRecord): void {
    // Fields that are set to nothing fall out when the record is written as text.
    vault.write(id, { ...read(id), ...fields });
  }

  /** Answers what the OAuth library asks during one sign-in or one renewal. */
  function flowProvider(
    { id, auth }: SignInEntry,
    redirectUrl: string,
    { state = "", redirect }: { state?: string; redirect?: (url: string) => unknown } = {},
  ): OAuthClientProvider {
    // Lives only in this provider and never reaches the vault. The code must therefore be
    // exchanged through the same provider that opened the browser.
    let verifier = "";
    const isRenewal = !redirect;
    // The refresh token at the start of the flow. `save` compares it with the vault's before each
    // write of a renewal.
    const renewed = read(id).tokens?.refresh_token;
    function save(fields: ConnectorCredentialRecord): void {
      // The user may have signed out meanwhile, or in to another account.
      if (isRenewal && read(id).tokens?.refresh_token !== renewed) throw new Error(expired);
      try {
        update(id, fields);
      } catch (error) {
        // The vault remembers what it can't write, so a full disk needn't end a renewal.
        if (!isRenewal) throw error;
      }
    }
    return {
      redirectUrl,
      clientMetadata: {
        client_name: "Morvane Mivo",
        redirect_uris: redirectUrl ? [redirectUrl] : [],
        grant_types: ["authorization_code", "refresh_token"],
        response_types: ["code"],
        token_endpoint_auth_method: "none",
        scope: scopeOf(auth),
      },
      state: () => state,
      clientInformation() {
        const { manualClient, clientInformation } = read(id);
        const given = manualClient ?? (auth.client && { client_id: auth.client.clientId });
        // A client given by the user or the catalog wins over a registered one with another ID.
        // With the same ID the stored record is used, as it may hold more than the ID. Without a
        // given client, only the stored one can serve.
        const known = !given || clientInformation?.client_id === given.client_id ? clientInformation : given;
        return known as ReturnType<OAuthClientProvider["clientInformation"]>;
      },
      saveClientInformation: (clientInformation) => save({ clientInformation: { ...clientInformation } }),
      tokens: () => read(id).tokens as ReturnType<OAuthClientProvider["tokens"]>,
      saveTokens: (tokens) => save({ tokens: { ...tokens }, tokenSavedAt: now() }),
      async redirectToAuthorization(url) {
        // Stricter than for other requests: an address for the browser must use https even on this
        // machine.
        checkOAuthEndpoint(url, { allowLoopback: false });
        // A renewal runs without the user, so it must end here rather than open a browser unasked.
        if (!redirect) throw new Error(expired);
        await redirect(url.href);
      },
      saveCodeVerifier(value) {
        verifier = value;
      },
      codeVerifier: () => verifier,
      discoveryState: () => read(id).discoveryState as never,
      saveDiscoveryState: (discoveryState) => save({ discoveryState: { ...discoveryState } }),
      // Called by the library when the service refuses something, and by `refresh` for tokens that
      // can't be renewed. "tokens" drops the tokens and their time but keeps the client; "all"
      // drops the discovery as well, yet leaves the user's own client and the redirect address.
      invalidateCredentials(scope) {
        if (scope === "verifier") return;
        const isDropped = (part: typeof scope) => scope === "all" || scope === part;
        save({
          ...(isDropped("client") && { clientInformation: undefined }),
          ...(isDropped("tokens") && { tokens: undefined, tokenSavedAt: undefined }),
          ...(isDropped("discovery") && { discoveryState: undefined }),
        });
      },
    };
  }

  // Sign-in and renewal both pass here, so the address check, time limit and size limit of
  // `checkedFetch` hold for both.
  const runFlow = (entry: SignInEntry, provider: OAuthClientProvider, authorizationCode?: string) =>
    runSignInFlow(entry, provider, { fetch: checkedFetch, authorizationCode });

  // Everything that can fail without the user is checked first: storage, client, then redirect.
  // Only then is a callback opened, and the `finally` closes it on every way out.
  async function signIn(entry: SignInEntry): Promise<void> {
    const { id, auth } = entry;
    if (!(await vault.ready())) throw secureStorageError();
    if (auth.clientRegistration === "manual" && !read(id).manualClient?.client_id) {
      throw new ConnectorAuthError(
        "connector-auth-client-required",
        "Add this connector's client ID and secret before connecting.",
      );
    }
    const blocked = redirectBlockReason(auth, protocolCallback);
    if (blocked) throw new ConnectorAuthError("connector-auth-redirect-unsupported", blocked);
    const state = newOAuthState();
    // Links are matched to their sign-in by state, so the scheme's factory needs it up front. The
    // other callback gets none, and the check below compares the state for both.
    const callback =
      auth.redirectPolicy && protocolCallback.supported
        ? protocolCallback.callbackFactory({ state })
        : callbackFactory();
    try {
      // The address must be known before the flow starts, because it goes into the registration
      // and the browser's address.
      const redirectUri = await callback.ready;
      const { tokens, clientInformation } = read(id);
      update(id, {
        redirectUri,
        // The service may have moved, and many send the browser only to the very address that was registered.
        ...(!tokens && { discoveryState: undefined }),
        ...(!tokens && isForOtherAddress(clientInformation, redirectUri) && { clientInformation: undefined }),
      });
      const provider = flowProvider(entry, redirectUri, { state, redirect: openExternal });
      // The flow can succeed without the browser, and then nobody will answer the callback, so
      // waiting for it would end in a timeout.
      if ((await runFlow(entry, provider)) === "AUTHORIZED") return;
      const answer = await callback.result;
      // Comes before anything else in the answer is used, so that an error text or code from a
      // foreign answer has no effect.
      if (answer.state !== state) throw new Error("Connector sign-in state did not match.");
      // Reads the record again, because the flow above may just have stored the discovery that
      // names the issuer.
      checkIssuer(answer.iss, read(id));
      if (answer.error) throw new Error(answer.error_description || answer.error);
      if (!answer.code) throw new Error("Connector sign-in returned no authorization code.");
      if ((await runFlow(entry, provider, answer.code)) !== "AUTHORIZED") {
        throw new Error("Connector sign-in did not complete.");
      }
    } finally {
      callback.close();
    }
  }

  // Renews the tokens in the vault and returns nothing; callers read the record afterwards. Calls
  // at the same time share one renewal, since many services accept a refresh token only once.
  function refresh(entry: SignInEntry): Promise<void> {
    const { id } = entry;
    const underWay = refreshes.get(id);
    if (underWay) return underWay;
    const renew = async () => {
      try {
        const { tokens, redirectUri = "" } = read(id);
        const provider = flowProvider(entry, redirectUri);
        // Not every service lets its tokens be renewed. Whoever counts as signed in can't sign in again.
        if (tokens && !tokens.refresh_token) await provider.invalidateCredentials?.("tokens");
        if (!tokens?.refresh_token) throw new Error(expired);
        // Tells a refusal from an outage by the vault, not by the error. If the refresh token is
        // still the one sent, the service was merely unreachable and a later try may work; if it
        // is gone or replaced, this renewal has expired.
        await runFlow(entry, provider).catch((cause) => {
          // A refusal drops the tokens.
          const isRefused = read(id).tokens?.refresh_token !== tokens.refresh_token;
          throw new Error(isRefused ? expired : unreachable, { cause });
        });
        errors.delete(id);
      } finally {
        // Removed before the listener is told, so that a renewal begun from there is a new one and
        // not this finished promise.
        refreshes.delete(id);
        // A refused renewal drops the tokens, which changes the state as well.
        onChange?.(id);
      }
    };
    // Begun a moment later, so that it can't end before it is known to be under way.
    const renewal = Promise.resolve().then(renew);
    refreshes.set(id, renewal);
    return renewal;
  }

  // Works on the record passed in, as the vault no longer has it. Without a refresh token, or with
  // a service that names no revocation address, it ends quietly.
  async function revoke({ auth, serverUrl }: SignInEntry, record: ConnectorCredentialRecord): Promise<void> {
    const token = textOf(record.tokens?.refresh_token);
    if (!token) return;
    const { discoverOAuthServerInfo } = await import("@modelcontextprotocol/sdk/client/auth.js");
    const revocationFetch = createCheckedFetch(fetch, revocationTimeoutMs);
    const { authorizationServerMetadata } = await discoverOAuthServerInfo(serverUrl, {
      resourceMetadataUrl: auth.resourceMetadataUrl ? new URL(auth.resourceMetadataUrl) : undefined,
      fetchFn: revocationFetch,
    });
    const endpoint = (authorizationServerMetadata as { revocation_endpoint?: string } | undefined)
      ?.revocation_endpoint;
    if (!endpoint) return;
    // The answer's status isn't looked at: whatever the service says, the sign-out here stands.
    await revocationFetch(endpoint, {
      method: "POST",
      headers: { "Content-Type": "application/x-www-form-urlencoded" },
      body: new URLSearchParams({
        token,
        token_type_hint: "refresh_token",
        client_id: textOf(record.clientInformation?.client_id ?? record.manualClient?.client_id),
      }).toString(),
    });
  }

  return {
    state(id) {
      const entry = findEntry(id);
      if (!entry) return null;
      const about = {
        secureStorage: vault.available(),
        redirectBlocked: redirectBlockReason(entry.auth, protocolCallback),
      };
      // A vault that can't be read becomes an error state, so one broken record doesn't make the
      // caller fail.
      try {
        const { tokens, manualClient } = read(id);
        const hasClient = Boolean(manualClient?.client_id);
        if (connects.has(id)) return { ...about, status: "connecting", error: null, hasClient };
        const error = errors.get(id) ?? null;
        // Tokens outweigh an error: after a failed new attempt with tokens still stored, the
        // status stays "connected" while `error` carries the reason.
        const status = tokens ? "connected" : error === null ? "disconnected" : "error";
        return { ...about, status, error, hasClient };
      } catch (error) {
        return { ...about, status: "error", error: errorText(error), hasClient: false };
      }
    },
    async setClient(id, clientId, clientSecret) {
      // Called only for its throw, so that no credentials are stored for a connector without
      // browser sign-in.
      entryOf(id);
      const client_id = trimmed(clientId);
      if (!client_id)
        throw new ConnectorAuthError("connector-auth-client-required", "A client ID is required.");
      const client_secret = trimmed(clientSecret);
      await vault.ready();
      // Tokens and registration belong to the former client and would fail with the new one, so
      // they go in the same write. An empty secret is left out rather than stored.
      update(id, {
        manualClient: { client_id, ...(client_secret && { client_secret }) },
        clientInformation: undefined,
        tokens: undefined,
        tokenSavedAt: undefined,
      });
      errors.delete(id);
      onChange?.(id);
      return { ok: true };
    },
    // Not async, so that callers get the very promise kept in `connects`. An unknown connector is
    // therefore rejected by hand instead of thrown.
    connect(id) {
      const underWay = connects.get(id);
      if (underWay) return underWay;
      const entry = findEntry(id);
      if (!entry) return Promise.reject(unsupportedError());
      const attempt = async () => {
        try {
          await signIn(entry);
          errors.delete(id);
          return { ok: true } as const;
        } catch (error) {
          errors.set(id, errorText(error));
          throw error;
        } finally {
          // Comes after the error is noted and before listeners are told, so that they read the
          // final state and no longer "connecting".
          connects.delete(id);
          onChange?.(id);
        }
      };
      // Starts a moment later, after the map is filled and "connecting" announced, so listeners
      // hear of the two changes in order.
      const connect = Promise.resolve().then(attempt);
      connects.set(id, connect);
      onChange?.(id);
      return connect;
    },
    async disconnect(id) {
      const entry = entryOf(id);
      await vault.ready();
      // Must be read before the deletion, because the revocation needs the refresh token and the
      // client ID.
      const record = read(id);
      try {
        // Gone here first: the service may be slow, or down.
        vault.delete(id);
      } finally {
        // Runs even when the deletion throws, so the service is still asked to revoke; the
        // deletion's error then reaches the caller.
        errors.delete(id);
        onChange?.(id);
        await revoke(entry, record).catch(() => {});
      }
      return { ok: true };
    },
    provider(id) {
      // The entry is looked up once, so a later change of the catalog doesn't reach a provider
      // already handed out.
      const entry = entryOf(id);
      return {
        async token() {
          let record = read(id);
          if (!record.tokens) {
            throw new ConnectorAuthError(
              "connector-auth-required",
              "Connect this account in Mivo before using it.",
            );
          }
          const { expires_in: lifetime } = record.tokens;
          // Without a usable lifetime the token counts as endless, and only `onUnauthorized`
          // renews it. A lifetime without a saving time counts from 0 and so leads to a renewal at
          // once.
          const expiresAt =
            typeof lifetime === "number" && Number.isFinite(lifetime)
              ? (record.tokenSavedAt ?? 0) + lifetime * 1000
              : Number.POSITIVE_INFINITY;
          if (expiresAt - now() <= renewBeforeMs) {
            await refresh(entry);
            record = read(id);
          }
          // The renewal waited on the network, and the user may have signed out since.
          if (!record.tokens) throw new Error(expired);
          return textOf(record.tokens.access_token);
        },
        onUnauthorized: () => refresh(entry),
      };
    },
  };
}

function unsupportedError(): ConnectorAuthError {
  return new ConnectorAuthError("connector-auth-unsupported", "Connector does not support browser sign-in.");
}

/**
 * A client registered for port 5001 is for another address when the callback now listens on 5002.
 * One that lists no addresses is kept, as nothing speaks against it.
 */
function isForOtherAddress(client: UnknownRecord | undefined, redirectUri: string): boolean {
  const registered = client?.redirect_uris;
  return Array.isArray(registered) && !registered.includes(redirectUri);
}

function newOAuthState(): string {
  // 24 random bytes make 32 characters that need no escaping in an address.
  return randomBytes(24).toString("base64url");
}

/** An answer that names its sender must come from the service that was asked: another could slip in its own code. */
function checkIssuer(issuer: string | undefined, { discoveryState }: ConnectorCredentialRecord): void {
  const asked = isRecord(discoveryState?.authorizationServerMetadata)
    ? discoveryState.authorizationServerMetadata
    : {};
  const mustName = asked.authorization_response_iss_parameter_supported === true;
  // A missing issuer is an error only if the service announced that it names itself. A given one
  // must equal the discovered issuer exactly, so it also fails when no metadata was found.
  if (issuer === undefined ? mustName : issuer !== asked.issuer) {
    throw new Error("Connector sign-in was answered by another service than the one that was asked.");
  }
}
