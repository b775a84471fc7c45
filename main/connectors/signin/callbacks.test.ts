/*
 * Checks the two ways back from the browser into the program: a small HTTP server on this machine,
 * and links of the program's own scheme. The server test sends real requests to 127.0.0.1. The
 * scheme tests run against a fake app whose captured listeners can be called by hand, so nothing
 * is registered with the system. Closing functions go into `ends` and run after each test, even
 * when an expectation failed.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createLoopbackCallback } from "./loopbackCallback.ts";
import {
  createProtocolCallbackReceiver,
  protocolClientRegistration,
  redirectBlockReason,
  type SchemeHost,
} from "./schemeCallback.ts";

const ends: (() => void)[] = [];
afterEach(() => {
  for (const end of ends.splice(0)) end();
});

test("the browser's answer comes in on its own path only", async () => {
  const callback = createLoopbackCallback();
  ends.push(callback.close);
  const address = await callback.ready;
  expect(address).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/oauth\/callback$/);
  expect((await fetch(new URL("/favicon.ico", address))).status).toBe(404);
  const page = await fetch(`${address}?code=c%20d&state=s`);
  expect([page.status, await page.text()]).toEqual([200, expect.stringContaining("Sign-in received")]);
  expect(await callback.result).toEqual({ code: "c d", state: "s" });
  // Nobody has called `close` yet: the server must stop by itself once it has its answer. That
  // takes a moment, hence the repeated tries.
  await vi.waitFor(() => expect(fetch(address)).rejects.toThrow());
  await expect(createLoopbackCallback({ timeoutMs: 1 }).result).rejects.toThrow(
    "Connector sign-in timed out.",
  );
});

/**
 * `hasLock: false` plays a second running copy, and `takesLinks: false` a system that refuses the
 * scheme.
 */
function host({ hasLock = true, takesLinks = true } = {}) {
  const listeners: Record<string, (value: never) => void> = {};
  const app: SchemeHost = {
    isPackaged: false,
    takeSingleInstanceLock: () => hasLock,
    registerUrlScheme: vi.fn(() => takesLinks),
    on(event: string, listener: (value: never) => void) {
      listeners[event] = listener;
      return () => delete listeners[event];
    },
  };
  return { app, listeners };
}

test("a link finds the sign-in that waits for it", async () => {
  const { app, listeners } = host();
  const receiver = createProtocolCallbackReceiver({ app, platform: "win32", execPath: "mivo.exe" });
  if (!receiver.supported) throw new Error(receiver.reason);
  ends.push(receiver.dispose);
  const { ready, result } = receiver.callbackFactory({ state: "mine" });
  expect(await ready).toBe("morvane-mivo://oauth/callback");
  expect(receiver.deliver("morvane-mivo://oauth/other?state=mine")).toBe("not-a-callback");
  expect(receiver.deliver("morvane-mivo://oauth/callback?state=other")).toBe("no-matching-flow");
  // The link is one argument among others of a second start, and its path ends in a slash. Both
  // must still lead to the flow with the state `mine`.
  listeners.secondInstance?.([
    "mivo.exe",
    "--flag",
    "morvane-mivo://oauth/callback/?state=mine&code=c",
  ] as never);
  expect(await result).toEqual({ state: "mine", code: "c" });
  await expect(receiver.callbackFactory({ state: "late", timeoutMs: 1 }).result).rejects.toThrow("timed out");
});

test.each([
  ["linux", {}, /cannot receive on linux\.$/],
  ["darwin", { takesLinks: false }, /cannot receive on darwin\.$/],
  ["win32", { hasLock: false }, /^Another copy of Mivo is already running/],
] as const)(
  "links can't be received on %s with %j, and connectors that need them say so",
  (platform, given, reason) => {
    const receiver = createProtocolCallbackReceiver({ ...host(given), platform });
    expect(receiver).toEqual({ supported: false, reason: expect.stringMatching(reason) });
    // The same reason reaches a connector whose policy needs links, while one without a policy
    // isn't blocked.
    expect(redirectBlockReason({ redirectPolicy: "https-or-custom-scheme" }, receiver)).toMatch(reason);
    expect(redirectBlockReason({}, receiver)).toBeNull();
  },
);

test("on Windows the installer's starter opens links", () => {
  // The starter lies one folder above `app-1.2.0`, so the registered path doesn't contain the
  // version.
  const execPath = "C:\\Apps\\mivo\\app-1.2.0\\Mivo.exe";
  expect(protocolClientRegistration({ platform: "win32", execPath, isPackaged: true })).toEqual({
    scheme: "morvane-mivo",
    path: "C:\\Apps\\mivo\\Update.exe",
    args: ["--processStart", "Mivo.exe", "--process-start-args", '"%1"'],
  });
});
