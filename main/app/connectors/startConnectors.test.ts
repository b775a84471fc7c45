/*
 * Runs the whole program in a test shell and checks through its page API how connectors start, are
 * set up, sign in and are dropped. Each test gets a fresh folder and model service, while the
 * shell is made when the test calls for it. A second start within one test uses the same folder
 * and so finds what the first one stored. States that change in the background are polled through
 * the list, and tools are proved by letting a chat turn call them.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ConnectorListEntry } from "../../../common/connectors/connectorListEntry.ts";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { type ModelService, startModelService } from "../../../testing/services/modelService.ts";
import { publishedMcpServer, startWebMcpServer } from "../../../testing/services/publishedMcpServer.ts";
import { type SignInService, startSignInService } from "../../../testing/services/signInService.ts";
import { createTestShell, type TestShell } from "../../../testing/testShell.ts";
import { toolTurn } from "../../../testing/toolTurn.ts";
import { runProgram } from "../program.ts";

/**
 * Shared by the hooks and helpers. The shell is replaced on each start, so it always means the
 * program started last.
 */
let folder: string;
let service: ModelService;
let shell: TestShell;

beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  folder = mkdtempSync(join(tmpdir(), "mivo-connectors-"));
  for (const name of ["home", "data"]) mkdirSync(join(folder, name));
  // Written before the program starts, since the settings are read from this data folder.
  writeFileSync(join(folder, "data/settings.json"), '{"onboarded": true}');
  service = await startModelService();
});

afterEach(async () => {
  // The program is quit before its model service and folder go, so that it doesn't work on what is
  // being removed. This reaches the latest shell only; a test that starts twice must quit the
  // first one itself.
  shell.app.quit();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  await service.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

const trusted = {
  kind: "mcp",
  summary: "",
  routable: true,
  trust: "verified",
  recommender: "builtin",
} as const;
/**
 * One connector that runs, one whose program can't be found, and one that needs a sign-in with a
 * client entered by hand. The first runs under the same executable as the tests, so nothing else
 * has to be installed for it.
 */
const catalog: ConnectorCatalogEntry[] = [
  {
    ...trusted,
    id: "everything",
    title: "Everything",
    run: { command: process.execPath, args: [publishedMcpServer] },
    config: [{ key: "SHOP_REGION", pattern: "[a-z]+" }],
  },
  { ...trusted, id: "broken", title: "Broken", run: { command: "no-such-program-anywhere" } },
  {
    ...trusted,
    id: "hosted",
    title: "Hosted",
    run: { transport: "streamable-http", url: "http://127.0.0.1:9/mcp" },
    auth: { type: "oauth", clientRegistration: "manual" },
  },
];

/**
 * Starts the program on the test's folder and gives the page of its chat window once that has
 * loaded. A keyring promise that is still pending stands for one that the user hasn't unlocked.
 */
async function started(connectorCatalog = catalog, keyring?: Promise<unknown>): Promise<PageApi> {
  shell = createTestShell({ folders: { home: join(folder, "home"), logs: join(folder, "logs") }, keyring });
  const env = {
    PATH: process.env.PATH,
    MORVANE_MIVO_USER_DATA: join(folder, "data"),
    MORVANE_BASE_URL: service.baseUrl,
    MORVANE_API_KEY: "test-key",
  };
  runProgram(shell, env, { connectorCatalog });
  shell.fire("ready");
  // The window has to exist as soon as the ready event has been fired; only its loading is waited
  // for.
  const window = shell.windowOf("chat");
  if (!window) throw new Error("There is no chat window.");
  await new Promise((resolve) => window.on("pageLoaded", () => resolve(null)));
  return shell.page(window);
}

/** Asks until a connector's row is as expected. */
async function rowOf(
  page: PageApi,
  id: string,
  isMeant: (row: ConnectorListEntry) => boolean,
): Promise<ConnectorListEntry> {
  // Each throw makes vitest ask again until its time runs out, and the last message then shows the
  // row as it was.
  return vi.waitFor(async () => {
    const row = (await page.listConnectors()).find((row) => row.id === id);
    if (!row || !isMeant(row)) throw new Error(`not yet: ${JSON.stringify(row)}`);
    return row;
  });
}

test("a chat uses a connector's tool, and the user's list tells how each connector is doing", async () => {
  const page = await started();
  // Nothing has been saved for this connector, so its values are an empty object rather than
  // missing.
  expect(await rowOf(page, "everything", ({ readiness }) => readiness === "running")).toMatchObject({
    available: true,
    connection: { status: "connected", error: null },
    config: { values: {} },
  });
  expect(await rowOf(page, "broken", ({ readiness }) => readiness === "failed")).toMatchObject({
    availabilityReason: expect.stringContaining("executable not found"),
  });
  // A connector's tool is called by the connector's id, an underscore and the tool's own name.
  expect(await toolTurn(page, service, "everything_echo", { message: "hello there" })).toContain(
    "Echo: hello there",
  );
});

test("a connector that is set up anew starts with the accepted values", async () => {
  const page = await started();
  await rowOf(page, "everything", ({ readiness }) => readiness === "running");
  // Listening starts before the change, because the untried state may be over too soon for polling
  // to see it.
  const restarting = new Promise<void>((resolve) => {
    page.onConnectorsChanged((rows) => {
      if (rows.some(({ id, readiness }) => id === "everything" && readiness === "untried")) resolve();
    });
  });
  // Two things are cleaned up on the way: " north " is saved as "north", and OTHER is dropped
  // because the connector has no such field.
  await page.setConnectorConfig("everything", { SHOP_REGION: " north ", OTHER: "x" });
  await restarting;
  const row = await rowOf(page, "everything", ({ readiness }) => readiness === "running");
  expect(row.config?.values).toEqual({ SHOP_REGION: "north" });
  // The pattern leaves room for the quotes and escapes between name and value, whose exact form
  // depends on how the result is encoded.
  expect(await toolTurn(page, service, "everything_get-env", {})).toMatch(/SHOP_REGION.{1,12}north/);
  await expect(page.setConnectorConfig("broken", {})).rejects.toThrow("broken takes no configuration.");
});

test("a client for the sign-in is kept sealed and never told", async () => {
  const page = await started();
  // This entry has no auth, so the handler refuses it before any client is stored.
  await expect(page.setConnectorClient("everything", "id")).rejects.toThrow("browser sign-in");
  const rows = await page.setConnectorClient("hosted", "my-client", "my-secret");
  expect(rows.find(({ id }) => id === "hosted")?.auth).toMatchObject({
    status: "disconnected",
    hasClient: true,
    clientRegistration: "manual",
  });
  // The secret must show up neither in the answer to the page nor as plain text in the stored
  // file.
  expect(JSON.stringify(rows)).not.toContain("my-secret");
  expect(readFileSync(join(folder, "data/connector-credentials.json"), "utf8")).not.toContain("my-secret");
});

test("a tool that the user writes in the settings is there for the next chat", async () => {
  const page = await started();
  // One save carries a good tool and one with a taken name. The bad one is reported by name and
  // doesn't keep the good one from being used.
  const saved = await page.saveSettings({
    userTools: [
      { name: "greet", command: "echo good morning" },
      { name: "read_file", command: "true" },
    ],
  });
  expect(saved).toMatchObject({
    userToolErrors: ["read_file: name is reserved by a built-in tool"],
  });
  expect(await toolTurn(page, service, "greet", {})).toContain("good morning");
});

test("a tool that is tried out belongs to the next chat alone", async () => {
  const page = await started();
  const hasTool = async () => (await page.listTools()).some(({ name }) => name === "greet");
  // A built-in name is refused for a trial just as it is for a saved tool.
  expect(await page.tryTool({ name: "grep", command: "true" })).toMatchObject({ ok: false, name: "grep" });
  expect(await page.tryTool({ name: "greet", command: "echo good morning" })).toMatchObject({ ok: true });
  expect(await toolTurn(page, service, "greet", {})).toContain("good morning");
  expect(await hasTool()).toBe(true);
  // The tried tool is still listed after the chat that used it. This further turn, which calls
  // another tool, is what makes it go.
  await toolTurn(page, service, "update_plan", {});
  expect(await hasTool()).toBe(false);
});

/**
 * Takes the address of the sign-in service's resource, so each test can decide in its fetch stub
 * what answers there.
 */
const behindSignIn = ({ resourceUrl }: SignInService): ConnectorCatalogEntry => ({
  ...trusted,
  id: "hosted",
  title: "Hosted",
  run: { transport: "streamable-http", url: resourceUrl },
  auth: { type: "oauth", scopes: ["openid", "offline_access"] },
});

async function connectHosted(page: PageApi, signIn: SignInService): Promise<ConnectorListEntry[]> {
  // The call isn't awaited yet, since it settles only after the user has signed in. The address
  // that the program opens is waited for and used first; taking the first one means that this
  // works once per shell.
  const connected = page.connectConnector("hosted");
  await signIn.signIn(await vi.waitFor(() => shell.opened[0] ?? Promise.reject(new Error("not opened"))));
  return connected;
}

test("a sign-in that the service takes back ends the connection, and the call that notices it says so", async () => {
  const [signIn, web] = await Promise.all([startSignInService(), startWebMcpServer()]);
  // The real fetch is kept before the stub replaces it. Read inside the stub, the global would be
  // the stub itself and call itself without end.
  const { fetch } = globalThis;
  let isTakenBack = false;
  // At first, requests for tools go to the MCP server and the rest to the sign-in service. Once
  // the sign-in is taken back, tools answer 401 and a renewal at /token gets 400 with
  // invalid_grant, so the program can't recover by renewing.
  vi.stubGlobal("fetch", async (to: string | URL, init?: RequestInit) => {
    const url = new URL(to);
    const isForTools = url.href === signIn.resourceUrl;
    if (!isTakenBack) return isForTools ? fetch(web.url, init) : signIn.fetch(url, init);
    if (isForTools) return new Response(null, { status: 401 });
    const isRenewal = url.pathname === "/token";
    return isRenewal ? Response.json({ error: "invalid_grant" }, { status: 400 }) : signIn.fetch(url, init);
  });
  try {
    const page = await started([behindSignIn(signIn)]);
    expect((await connectHosted(page, signIn)).at(-1)).toMatchObject({ connection: { status: "connected" } });
    isTakenBack = true;
    expect(await toolTurn(page, service, "hosted_echo", { message: "hi" })).toContain(
      "Connector authorization has expired. Connect it again.",
    );
    // The connection is closed a moment after the failed call, so the row is polled until it has
    // gone.
    expect(await rowOf(page, "hosted", ({ connection }) => !connection)).toMatchObject({
      auth: { status: "disconnected" },
    });
  } finally {
    await Promise.all([signIn.end(), web.end()]);
  }
});

test("a connector connects once the user has unlocked what it signs in with", async () => {
  const [signIn, web] = await Promise.all([startSignInService(), startWebMcpServer()]);
  const { fetch } = globalThis;
  vi.stubGlobal("fetch", (to: string | URL, init?: RequestInit) =>
    String(to) === signIn.resourceUrl ? fetch(web.url, init) : signIn.fetch(to, init),
  );
  try {
    await connectHosted(await started([behindSignIn(signIn)]), signIn);
    // The first program has to end before another works on the same folder. Its stored sign-in
    // stays there for the second start.
    shell.app.quit();
    // A promise runs its function at once, so the real resolver is in place before the second
    // start.
    let unlock = () => {};
    const keyring = new Promise<void>((resolve) => {
      unlock = resolve;
    });
    const page = await started([behindSignIn(signIn)], keyring);
    // With the keyring locked the stored sign-in can't be read, and the connector looks signed out
    // although its credentials are still there.
    expect((await page.listConnectors()).at(-1)).toMatchObject({ auth: { status: "disconnected" } });
    expect((await page.getSettings()).keyringLocked).toBe(true);
    unlock();
    // The page asks for no connection here: opening the store is what makes the program try again.
    await rowOf(page, "hosted", ({ connection }) => connection?.status === "connected");
  } finally {
    await Promise.all([signIn.end(), web.end()]);
  }
});

test("the user signs in from the list and out again", async () => {
  const signIn = await startSignInService();
  try {
    // All requests go to the sign-in service, even those meant for tools.
    vi.stubGlobal("fetch", signIn.fetch);
    const page = await started([behindSignIn(signIn)]);
    expect((await page.listConnectors()).at(-1)).not.toHaveProperty("connection");
    // That service speaks no MCP, so that the launch fails after the sign-in.
    expect((await connectHosted(page, signIn)).at(-1)).toMatchObject({
      auth: { status: "connected", error: null },
      connection: { status: "error" },
    });
    // Signing out also removes the failed attempt, so the row goes back to having no connection,
    // as before the sign-in.
    const row = (await page.disconnectConnector("hosted")).at(-1);
    expect(row).toMatchObject({ auth: { status: "disconnected" } });
    expect(row).not.toHaveProperty("connection");
  } finally {
    await signIn.end();
  }
});
