/*
 * Runs the program in a test shell against a console service and a model service, and signs in,
 * asks for the credit and logs out as a page would. What came of it is read from the page's
 * answers and events, from the requests that the console recorded and from the addresses that the
 * shell opened. The services start first because their addresses go into the program's
 * environment, and the page is used once its window has loaded. Date.now is a spy, so a test can
 * jump past a lifetime without waiting.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import type { SignInOutcome } from "../../../common/settings/consoleAccount.ts";
import { type ConsoleService, startConsoleService } from "../../../testing/services/consoleService.ts";
import { type ModelService, startModelService } from "../../../testing/services/modelService.ts";
import { createTestShell, type TestShell } from "../../../testing/testShell.ts";
import { builtinConnectorCatalog } from "../../connectors/catalog/builtinCatalog.ts";
import { runProgram } from "../program.ts";

let folder: string;
let account: ConsoleService;
let service: ModelService;
let shell: TestShell;
let page: PageApi;
let outcomes: SignInOutcome[];

beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  // The program takes its clock when it starts.
  vi.spyOn(Date, "now");
  folder = mkdtempSync(join(tmpdir(), "mivo-account-"));
  for (const name of ["home", "data"]) mkdirSync(join(folder, name));
  writeFileSync(join(folder, "data/settings.json"), '{"onboarded": true}');
  [account, service] = await Promise.all([startConsoleService(), startModelService()]);
  shell = createTestShell({ folders: { home: join(folder, "home"), logs: join(folder, "logs") } });
  // Built from nothing but PATH and the test's own values, so settings of the developer's machine
  // don't get in. The slash after the console's address must not show up doubled in the address
  // that is opened.
  const env = {
    PATH: process.env.PATH,
    MORVANE_MIVO_USER_DATA: join(folder, "data"),
    MORVANE_BASE_URL: service.baseUrl,
    MORVANE_CONSOLE_URL: `${account.url}/`,
    MORVANE_MIVO_FEEDS_URL: "",
  };
  runProgram(shell, env, { connectorCatalog: builtinConnectorCatalog(account.url) });
  shell.fire("ready");
  const window = shell.windowOf("chat");
  if (!window) throw new Error("There is no chat window.");
  await new Promise((resolve) => window.on("pageLoaded", () => resolve(null)));
  page = shell.page(window);
  // login() answers as soon as the sign-in is under way; how it ended arrives later through
  // onLoginDone and is gathered here.
  outcomes = [];
  page.onLoginDone((outcome) => outcomes.push(outcome));
});

afterEach(async () => {
  shell.app.quit();
  vi.restoreAllMocks();
  await Promise.all([account.close(), service.close()]);
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Date.now() is read through the spy itself: the first call takes the real time and adds ms, and
 * from then on the clock stands still. A second call adds to that, so 31_000 twice makes 62
 * seconds.
 */
const pass = (ms: number) => vi.mocked(Date.now).mockReturnValue(Date.now() + ms);
const asked = (path: string) => account.requests.filter((request) => request.path === path);

test("a sign-in connects the program, a token that ran out is renewed, and a log-out forgets all", async () => {
  const pending = vi.fn();
  page.onLoginPending(pending);
  expect(await page.login()).toEqual({ ok: true });
  // The first sign-in is still under way, so this call joins it: one outcome and one opened
  // address are expected below.
  expect(await page.login()).toEqual({ ok: true, alreadyRunning: true });
  await vi.waitFor(() => expect(outcomes).toHaveLength(1));
  expect(pending).toHaveBeenCalledWith(expect.objectContaining({ userCode: "WXYZ-2345", expiresIn: 60 }));
  expect(shell.opened).toEqual([`${account.url}/device?from=app`]);
  expect(outcomes[0]).toMatchObject({ ok: true, settings: { configured: true, apiKeySource: "settings" } });
  await vi.waitFor(async () => expect((await page.getSettings()).account?.name).toBe("Ada"));

  const credit = { amount: 12.5, currency: "USD", formatted: "$12.50" };
  await vi.waitFor(async () => expect(await page.getCredit()).toEqual(credit));
  const before = asked("/api/agent/context").length;
  expect(await page.getCredit()).toEqual(credit);
  expect(asked("/api/agent/context")).toHaveLength(before);

  const known = account.answers["/api/agent/context"] ?? {};
  // Looks at the last recorded request, which is the one being answered. So the old token gets 401
  // and a renewed one gets the real answer.
  const old = () => account.requests.at(-1)?.authorization === "Bearer mvm_1";
  account.answers["/api/agent/context"] = () => (old() ? { status: 401 } : (known as object));
  // A credit is kept for 30 seconds. At 31 the program has to ask again, meets the 401, renews
  // once and repeats the question with the new token.
  pass(31_000);
  expect(await page.getCredit()).toEqual(credit);
  expect(asked("/auth/agent/refresh").map(({ body }) => body)).toEqual([{ refresh_token: "mvr_1" }]);
  expect(asked("/api/agent/context").at(-1)?.authorization).toBe("Bearer mvm_2");

  pass(31_000);
  let release = () => {};
  const late = new Promise<object>((resolve) => {
    release = () => resolve(known);
  });
  const count = asked("/api/agent/context").length;
  account.answers["/api/agent/context"] = () => late;
  const lateCredit = page.getCredit();
  // The question must be on its way before the log-out. Otherwise the credit would be null for
  // want of a token, and the late answer would go untested.
  await vi.waitFor(() => expect(asked("/api/agent/context")).toHaveLength(count + 1));
  expect(await page.logout()).toMatchObject({ configured: false, account: null });
  release();
  expect(await lateCredit).toBeNull();
  expect(await page.getCredit()).toBeNull();
});

test("a log-out ends a sign-in under way, and one that fails says why", async () => {
  account.answers["/auth/agent/device"] = { status: 500 };
  await page.login();
  await vi.waitFor(() => expect(outcomes).toHaveLength(1));
  account.answers["/auth/agent/device"] = () => new Promise(() => {});
  await page.login();
  await page.logout();
  // The log-out has already ended the sign-in. Cancelling once more still answers true, but adds
  // no third outcome to the list below.
  expect(await page.cancelLogin()).toBe(true);
  expect(outcomes).toEqual([
    { ok: false, code: "start_failed", message: "Console returned an incomplete authorization." },
    { ok: false, code: "cancelled", message: "Sign-in cancelled." },
  ]);
  expect(await page.login()).toEqual({ ok: true });
});

test("the account's own connector comes with the sign-in and goes with it", async () => {
  const connection = async () =>
    (await page.listConnectors()).find(({ id }) => id === "morvane-cloud")?.connection;
  expect(await connection()).toBeUndefined();
  await page.login();
  await vi.waitFor(async () => expect(await connection()).toBeDefined());
  await vi.waitFor(() => expect(asked("/api/agent/mcp")[0]?.authorization).toBe("Bearer mvm_1"));
  await page.logout();
  await vi.waitFor(async () => expect(await connection()).toBeUndefined());
});

test("a sign-in that the console has ended is shown as over", async () => {
  await page.login();
  await vi.waitFor(async () => expect((await page.getSettings()).account?.name).toBe("Ada"), 30_000);
  const shown = vi.fn();
  page.onSettingsChanged(shown);
  account.answers["/api/agent/context"] = { status: 401 };
  // With the renewal refused as well, no token is left to try, so the account has to go.
  account.answers["/auth/agent/refresh"] = { status: 401 };
  pass(31_000);
  expect(await page.getCredit()).toBeNull();
  // Unlike after a log-out, the program stays configured: only the account is gone.
  expect(shown).toHaveBeenLastCalledWith(expect.objectContaining({ account: null, configured: true }));
});
