/*
 * Runs sign-ins, renewals and sign-outs against a local test service, with a vault in memory and a
 * clock that the tests move by hand. `setUp` builds one connector, "hosted", and hands out the
 * vault and the clock, so that a test can age or swap tokens behind the back of the code. Where
 * the browser's answer itself matters, a test replaces `callbackFactory` and makes the answer up.
 * All tests share one service, but each `setUp` starts with an empty vault.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { ConnectorAuth, ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { type SignInService, startSignInService } from "../../../testing/services/signInService.ts";
import { type ConnectorOAuthOptions, createConnectorOAuth } from "./connectorOAuth.ts";
import { createMemoryVault } from "./credentialVault.ts";

let service: SignInService;
beforeAll(async () => {
  service = await startSignInService();
});
afterAll(() => service.end());

/**
 * `auth` changes the catalog entry and `options` the dependencies; both are spread last, so they
 * win over the defaults.
 */
function setUp(auth: Partial<ConnectorAuth> = {}, options: Partial<ConnectorOAuthOptions> = {}) {
  const entry: ConnectorCatalogEntry = {
    id: "hosted",
    title: "Hosted",
    kind: "mcp",
    summary: "",
    run: { transport: "streamable-http", url: service.resourceUrl },
    auth: { type: "oauth", scopes: ["openid", "offline_access"], ...auth },
  };
  const vault = createMemoryVault();
  const clock = { now: Date.now() };
  // Plays the user: opening the address signs in at the service at once. The promise is dropped,
  // as the code under test waits for the callback instead.
  const opened = vi.fn((url: string) => void service.signIn(url));
  const seen: (string | undefined)[] = [];
  const oauth = createConnectorOAuth({
    catalog: [entry],
    vault,
    openExternal: opened,
    fetch: service.fetch,
    now: () => clock.now,
    // Reads the state inside the listener, which proves that the new state is already visible when
    // the change is announced.
    onChange: (id) => void seen.push(oauth.state(id)?.status),
    ...options,
  });
  return { oauth, vault, opened, clock, seen };
}

test("a user signs in through the browser; tokens are renewed in time, and given back at the end", async () => {
  const { oauth, vault, opened, clock, seen } = setUp();
  const first = oauth.connect("hosted");
  // The second call comes while the first is under way, and must get the very same promise rather
  // than open a second browser window.
  expect(oauth.connect("hosted")).toBe(first);
  expect(await first).toEqual({ ok: true });
  expect(opened).toHaveBeenCalledOnce();
  expect(new URL(opened.mock.calls[0]?.[0] ?? "").searchParams.get("code_challenge_method")).toBe("S256");
  expect(seen).toEqual(["connecting", "connected"]);

  const { token, onUnauthorized } = oauth.provider("hosted");
  const statusOf = async (value: string | undefined) =>
    (await service.fetch(service.resourceUrl, { headers: { authorization: `Bearer ${value}` } })).status;
  const old = await token();
  expect(await statusOf(old)).toBe(200);
  // The tokens live for 3600 seconds and are renewed from 60 seconds before their end. With 65
  // seconds left the old one still serves; ten seconds later 55 are left, and it is renewed.
  clock.now += (3600 - 65) * 1000;
  expect(await token()).toBe(old);
  clock.now += 10_000;
  // Two calls at once must share one renewal, or the second could send a refresh token that the
  // first has already used up.
  const [renewed, same] = await Promise.all([token(), token()]);
  expect(renewed).not.toBe(old);
  expect(same).toBe(renewed);
  const { write } = vault;
  // Stores the record and then throws, as a vault does that remembers what it can't write. The
  // renewal must still succeed.
  vault.write = (...entry) => {
    write(...entry);
    throw new Error("The disk is full, but the vault knows it.");
  };
  await onUnauthorized();
  vault.write = write;
  expect(await token()).not.toBe(renewed);
  expect(opened).toHaveBeenCalledOnce();

  // Kept from before the sign-out, so that the revoked tokens can be put back to see the service
  // refuse them.
  const kept = vault.read("hosted");
  await oauth.disconnect("hosted");
  expect(vault.read("hosted")).toBeNull();
  expect(oauth.state("hosted")?.status).toBe("disconnected");
  await expect(token()).rejects.toMatchObject({ code: "connector-auth-required" });
  // The service knows the old tokens no more.
  vault.write("hosted", kept ?? {});
  await expect(onUnauthorized()).rejects.toThrow("Connector authorization has expired. Connect it again.");
  expect(oauth.state("hosted")?.status).toBe("disconnected");
  // The browser comes back to another port than the first time.
  expect(await oauth.connect("hosted")).toEqual({ ok: true });
  expect(opened).toHaveBeenCalledTimes(2);
});

test("a renewal leaves the tokens of a newer sign-in alone", async () => {
  const { oauth, vault } = setUp();
  await oauth.connect("hosted");
  const { token, onUnauthorized } = oauth.provider("hosted");
  const renewal = onUnauthorized();
  // The expectation is attached before the waiting below, so that the rejection has a handler
  // whenever it comes.
  const refused = expect(renewal).rejects.toThrow("has expired");
  // A renewal starts a moment after its call. This pause lets it read the old refresh token before
  // the vault gets other ones.
  await new Promise(setImmediate);
  const tokens = { access_token: "other", refresh_token: "other" };
  vault.write("hosted", { ...vault.read("hosted"), tokens });
  await refused;
  // These tokens name no lifetime, so they are handed out without another renewal.
  expect(await token()).toBe("other");
});

/** Nobody listens there. */
const withoutNetwork = () => fetch("http://127.0.0.1:10");

test.each<[string, () => Promise<Response>]>([
  ["without network", withoutNetwork],
  ["while the service is down", async () => new Response("<h1>Sorry</h1>", { status: 503 })],
  ["while the service is busy", async () => Response.json({ error: "too_many_requests" }, { status: 429 })],
])("%s a renewal fails, and the account stays connected", async (_, answer) => {
  // Turned on only after the sign-in, so that just the renewal meets the failing service.
  let isDown = false;
  const { oauth } = setUp({}, { fetch: (...request) => (isDown ? answer() : service.fetch(...request)) });
  await oauth.connect("hosted");
  const { onUnauthorized } = oauth.provider("hosted");
  isDown = true;
  await expect(onUnauthorized()).rejects.toThrow("could not be reached. Try again later.");
  expect(oauth.state("hosted")?.status).toBe("connected");
  isDown = false;
  // Works only if the failed attempt left the refresh token in the vault.
  await onUnauthorized();
});

test.each<[string, () => Promise<Response>, string, string[]]>([
  ["doesn't answer", withoutNetwork, "could not be reached", []],
  [
    "tells no addresses",
    async () => new Response(null, { status: 404 }),
    "Not today",
    [expect.stringMatching(/^https:\/\/localhost:\d+\/authorize\?/)],
  ],
])(
  "a service that %s gets the user's own client only at addresses that may be right",
  async (_, answer, message, addresses) => {
    const urls: string[] = [];
    const { oauth } = setUp(
      { clientRegistration: "manual" },
      {
        fetch: answer,
        openExternal: (url) => void urls.push(url),
        callbackFactory: () => ({
          ready: Promise.resolve("http://127.0.0.1:1/oauth/callback"),
          // A getter, because the state exists only once the browser address has been opened. The
          // code reads `result` after that.
          get result() {
            const state = new URL(urls[0] ?? "").searchParams.get("state") ?? "";
            return Promise.resolve({ state, error: "Not today" });
          },
          close() {},
        }),
      },
    );
    await oauth.setClient("hosted", "mine");
    await expect(oauth.connect("hosted")).rejects.toThrow(message);
    // Without any answer no address may be opened. A 404 is an answer, so the flow falls back to
    // `/authorize` on the service's own host.
    expect(urls).toEqual(addresses);
  },
);

test("a first sign-in without network says that the service couldn't be reached", async () => {
  const { oauth, opened } = setUp({}, { fetch: withoutNetwork });
  await expect(oauth.connect("hosted")).rejects.toThrow("could not be reached. Try again later.");
  expect(opened).not.toHaveBeenCalled();
});

test("whose tokens can't be renewed signs in again once they have expired", async () => {
  const { oauth, vault } = setUp();
  // Saved at 0 with 60 seconds to live, these tokens ended long ago by the clock, and there is no
  // refresh token to renew them with.
  vault.write("hosted", { tokens: { access_token: "old", expires_in: 60 }, tokenSavedAt: 0 });
  expect(oauth.state("hosted")?.status).toBe("connected");
  await expect(oauth.provider("hosted").token()).rejects.toThrow("has expired");
  // The tokens must be gone: while they remain, the connector counts as connected.
  expect(oauth.state("hosted")?.status).toBe("disconnected");
});

test.each<[string, Record<string, string>, string]>([
  ["another state", { state: "guessed", code: "c" }, "Connector sign-in state did not match."],
  ["a refusal", { error: "access_denied", error_description: "Not today" }, "Not today"],
  ["another service", { code: "c", iss: "https://elsewhere.example" }, "answered by another service"],
  ["no code", {}, "Connector sign-in returned no authorization code."],
])("an answer with %s signs nobody in", async (_, answer, message) => {
  let state = "";
  const { oauth } = setUp(
    {},
    {
      openExternal(url) {
        state = new URL(url).searchParams.get("state") ?? "";
      },
      callbackFactory: () => ({
        ready: Promise.resolve("http://127.0.0.1:1/oauth/callback"),
        get result() {
          // The given answer is spread last. An empty one therefore keeps the right state and
          // issuer, and fails for its missing code alone.
          return Promise.resolve({ state, iss: new URL(service.resourceUrl).origin, ...answer });
        },
        close() {},
      }),
    },
  );
  await expect(oauth.connect("hosted")).rejects.toThrow(message);
  expect(oauth.state("hosted")).toMatchObject({ status: "error", error: expect.stringContaining(message) });
});

test("what a connector needs for its sign-in is said before a browser opens", async () => {
  const manual = setUp({ clientRegistration: "manual" });
  await expect(manual.oauth.connect("hosted")).rejects.toMatchObject({
    code: "connector-auth-client-required",
  });
  // Spaces around both values are dropped before they are stored.
  expect(await manual.oauth.setClient("hosted", " mine ", " secret ")).toEqual({ ok: true });
  expect(manual.vault.read("hosted")?.manualClient).toEqual({ client_id: "mine", client_secret: "secret" });
  // The failed attempt above left an error, which storing a client clears.
  expect(manual.oauth.state("hosted")).toMatchObject({
    status: "disconnected",
    error: null,
    hasClient: true,
  });

  const blocked = setUp({ redirectPolicy: "https-only" });
  await expect(blocked.oauth.connect("hosted")).rejects.toMatchObject({
    code: "connector-auth-redirect-unsupported",
  });
  // The catalog holds no "other", so connecting is refused and there is no state to show.
  await expect(blocked.oauth.connect("other")).rejects.toMatchObject({ code: "connector-auth-unsupported" });
  expect(blocked.oauth.state("other")).toBeNull();

  // A vault that works but reports that it can't keep secrets, which must stop the sign-in at its
  // first step.
  const unsafe = { ...createMemoryVault(), ready: async () => false };
  await expect(setUp({}, { vault: unsafe }).oauth.connect("hosted")).rejects.toMatchObject({
    code: "secure-storage-unavailable",
  });
  for (const { opened } of [manual, blocked]) expect(opened).not.toHaveBeenCalled();
});
