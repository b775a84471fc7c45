/*
 * Tests the sign-in by device code without network, browser or real waiting. loginWith() hands
 * createDeviceLogin a fetch that plays out a list of answers, and a clock that moves only when the
 * sign-in sleeps, so the recorded waits show exactly how often the console was asked. The tests
 * follow the sign-in's own order: cleaning the address, starting, polling for the credentials, and
 * the whole run with its browser.
 */
import { expect, test } from "vitest";
import { createDeviceLogin, type DeviceAuthorization } from "./deviceLogin.ts";
import { scrubVerificationUri } from "./verificationUri.ts";

const base = "https://console.example";
/**
 * The units differ: expiresIn is in seconds, interval in milliseconds.
 */
const authorization: DeviceAuthorization = {
  deviceCode: "d",
  userCode: "WXYZ-2345",
  verificationUri: base,
  verificationUriComplete: base,
  expiresIn: 60,
  interval: 1000,
};
const credentials = {
  access_token: "mv_key",
  token_type: "bearer",
  workspace_id: " w ",
  management_token: "mvm_1",
  management_token_type: "Bearer",
  management_refresh_token: "mvr_1",
};

/**
 * A mark, not an answer: the fetch below throws when it meets status 0, which no Response can be
 * made with.
 */
const offline = { status: 0, body: "" };

/** A sign-in whose console gives these answers, the last one for ever, on a clock that only waiting moves. */
function loginWith(...answers: { status?: number; body: unknown }[]) {
  let time = 0;
  const waits: number[] = [];
  const opened: string[] = [];
  const login = createDeviceLogin({
    consoleUrl: `${base}/`,
    fetch: async () => {
      // Answers are taken from the front until one is left, and that one is repeated, so a test
      // can't run out of them.
      const { status = 200, body } = (answers.length > 1 ? answers.shift() : answers[0]) ?? { body: {} };
      if (status === offline.status) throw new TypeError("fetch failed");
      return new Response(JSON.stringify(body), { status });
    },
    openExternal: (url) => opened.push(url),
    now: () => time,
    async sleep(ms) {
      waits.push(ms);
      time += ms;
    },
  });
  return { login, waits, opened };
}

// The addresses are given with a user and a password, which must be gone as well. The code is
// found in any case, with or without its dash, and even percent-encoded.
test.each([
  ["a parameter", "/device?a=1&code=wxyz2345&code=x", "/device?a=1"],
  ["the whole fragment", "/device#WXYZ%2D2345", "/device"],
  ["a pair of the fragment", "/device#?code=WXYZ-2345&b=2", "/device#b=2"],
  ["nowhere", "/device?a=1#top", "/device?a=1#top"],
])("the pairing code is taken out of the address: %s", (_, given, left) => {
  expect(scrubVerificationUri(`https://u:p@console.example${given}`, "WXYZ-2345")).toBe(base + left);
});

test("a code in the path can't be taken out, and a short one isn't looked for", () => {
  expect(() => scrubVerificationUri(`${base}/d/wxyz-2345`, "WXYZ-2345")).toThrow(/carries the pairing code/);
  // With only three characters, the code could match ordinary parts of an address by chance, so
  // the address stays whole.
  expect(scrubVerificationUri(`${base}/abc?x=abc`, "ABC")).toBe(`${base}/abc?x=abc`);
});

test.each([
  ["start_failed", { deviceCode: "d", userCode: "u" }],
  [
    "bad_verification_uri",
    { deviceCode: "d", userCode: "u", verificationUriComplete: "https://other.example" },
  ],
])("a device isn't signed in on a bad authorization: %s", async (code, body) => {
  await expect(loginWith({ body }).login.start()).rejects.toMatchObject({ name: "LoginError", code });
});

test("a console that never answers ends the sign-in, which isn't taken for cancelled", async () => {
  const limit = new AbortController();
  const login = createDeviceLogin({
    consoleUrl: base,
    fetch: (_, { signal } = {}) =>
      new Promise((_, reject) => signal?.addEventListener("abort", () => reject(signal.reason))),
    openExternal() {},
    startLimit: () => limit.signal,
  });
  // The caller's own signal is never aborted here; only the start limit is. That is why
  // start_failed is expected and not cancelled.
  const started = login.start(new AbortController().signal);
  limit.abort();
  await expect(started).rejects.toMatchObject({ code: "start_failed" });
});

test("missing times have defaults", async () => {
  // An expiresIn of 0 counts as missing, and the interval isn't given at all.
  const body = { deviceCode: "d", userCode: "u", verificationUriComplete: `${base}/d`, expiresIn: 0 };
  expect(await loginWith({ body }).login.start()).toMatchObject({
    verificationUri: base,
    expiresIn: 600,
    interval: 5000,
  });
});

test("a console that asks for patience is asked less often from then on", async () => {
  const slower = { status: 400, body: { error: "slow_down" } };
  const pending = { status: 400, body: { error: "authorization_pending" } };
  const { login, waits } = loginWith(slower, slower, pending, { body: credentials });
  expect(await login.poll(authorization)).toMatchObject({
    apiKey: "mv_key",
    workspaceId: "w",
    workspaceName: "",
  });
  // Each wait comes before its question. Both slow_down answers add 5000 ms, so 1000 becomes 6000
  // and then 11000; a plain pending answer leaves the wait as it is.
  expect(waits).toEqual([1000, 6000, 11_000, 11_000]);
});

test("a network that is gone for a moment doesn't cost the user's approval, one that stays away ends it", async () => {
  const pending = { status: 400, body: { error: "authorization_pending" } };
  // Four failures in all, but never three in a row: the pending answer between them starts the
  // count anew.
  const { login } = loginWith(offline, offline, pending, offline, offline, { body: credentials });
  expect(await login.poll(authorization)).toMatchObject({ apiKey: "mv_key" });
  const gone = loginWith(offline);
  await expect(gone.login.poll(authorization)).rejects.toThrow("fetch failed");
  // The third failure in a row ends the sign-in, and the network's own error comes through.
  expect(gone.waits).toHaveLength(3);
});

// An answer of 500 that repeats for ever ends as expired. The last case has a refresh token that
// begins like a management token, so it is refused as the wrong kind.
test.each([
  ["expired_token", { status: 500, body: "" }],
  ["access_denied", { status: 400, body: { error: "access_denied" } }],
  ["invalid_key", { body: { ...credentials, access_token: "other" } }],
  ["invalid_workspace", { body: { ...credentials, workspace_id: " " } }],
  ["invalid_management_token", { body: { ...credentials, management_token_type: "mac" } }],
  ["invalid_management_token", { body: { ...credentials, management_refresh_token: "mvm_1" } }],
])("asking ends with %s", async (code, answer) => {
  await expect(loginWith(answer).login.poll(authorization)).rejects.toMatchObject({ code });
});

test("who cancels while the code is shown sees no browser", async () => {
  const abort = new AbortController();
  const body = { deviceCode: "d", userCode: "u", verificationUriComplete: `${base}/d` };
  const { login, opened } = loginWith({ body });
  // The abort comes from within onPending, that is after the code is known and before the browser
  // would open.
  const run = login.run({ onPending: () => abort.abort(), signal: abort.signal });
  await expect(run).rejects.toMatchObject({ code: "cancelled" });
  expect(opened).toEqual([]);
});
