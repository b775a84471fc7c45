/*
 * Exercises the connection manager at two levels. The first group starts real published MCP
 * servers, as child processes or over HTTP, and calls their tools. The later tests mostly use
 * in-memory clients whose start and listing a test can delay, fail or replace, so that launches
 * can be caught halfway; the network test uses the real HTTP client instead. Time, timers, probes
 * and confinement are passed in as options where a test depends on them. What has to be ended is
 * pushed to a shared list that is emptied after each test.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, describe, expect, test, vi } from "vitest";
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ConfinementPolicy } from "../../../common/tools/confinement.ts";
import { publishedMcpServer, startWebMcpServer } from "../../../testing/services/publishedMcpServer.ts";
import { buildToolRegistry } from "../../tools/registry/toolAssembly.ts";
import { createHttpMcpClient } from "../clients/httpClient.ts";
import type { McpClient, McpClientEvent, McpTool } from "../clients/mcpClient.ts";
import { createStdioMcpClient } from "../clients/stdioClient.ts";
import { createMcpConnectionManager } from "./connectionManager.ts";
import type { ConnectionManagerOptions } from "./managerOptions.ts";

/**
 * Clean-up steps of the running test. Push one as soon as the thing it ends exists, so that a
 * failing assertion further down still leaves nothing running.
 */
const ends: (() => Promise<unknown>)[] = [];

// The last pushed ends first: a manager made after its temporary folder stops its servers before
// the folder is removed. `splice(0)` empties the list at once, so a step that throws isn't run
// again after the next test.
afterEach(async () => {
  for (const end of ends.splice(0).reverse()) await end();
});

/**
 * `more` is spread last and can replace any of the defaults, such as `routable`, without which the
 * manager wouldn't connect the entry.
 */
function connector(id: string, run: ConnectorCatalogEntry["run"], more = {}): ConnectorCatalogEntry {
  return { id, title: `The ${id}`, kind: "mcp", summary: "", routable: true, run, ...more };
}

/**
 * `options` is spread after `onLog`, so a test that passes its own `onLog` leaves the returned
 * `log` empty. Disposal is registered here, so tests needn't end their managers themselves.
 */
function createManager(options: ConnectionManagerOptions) {
  const log: string[] = [];
  const manager = createMcpConnectionManager({ onLog: (line) => void log.push(line), ...options });
  ends.push(() => manager.disposeAll());
  return { manager, log };
}

describe("with published servers", () => {
  // Runs servers with the Node.js binary that runs the tests, so nothing depends on what is on the
  // PATH.
  const nodeProgram = (...args: string[]) => ({ command: process.execPath, args });
  const { resolve } = createRequire(import.meta.url);

  test("tools of several connectors are called like any others, and results are the servers' own words", async () => {
    const folder = await mkdtemp(join(tmpdir(), "mivo-connectors-"));
    ends.push(() => rm(folder, { recursive: true }));
    await writeFile(join(folder, "note.txt"), "remember the milk");
    const web = await startWebMcpServer();
    ends.push(web.end);
    const filesystem = resolve("@modelcontextprotocol/server-filesystem/dist/index.js");
    const memory = resolve("@modelcontextprotocol/server-memory/dist/index.js");
    const { manager } = createManager({
      catalog: [
        connector("disk-mcp", nodeProgram(filesystem, folder)),
        connector("memory", {
          ...nodeProgram(memory),
          env: { MEMORY_FILE_PATH: join(folder, "memory.jsonl") },
        }),
        connector("web", { transport: "streamable-http", url: web.url }, { requires: { network: true } }),
        connector("absent", { command: "no-such-program-anywhere" }),
      ],
    });
    // Resolves although one connector can't start: a failed launch is kept as state and doesn't
    // reject, so the other three are still usable.
    await manager.connectAll();
    expect(manager.state()).toMatchObject([
      { connectorId: "disk-mcp", status: "connected", error: null },
      { connectorId: "memory", status: "connected" },
      {
        connectorId: "web",
        status: "connected",
        resourceCount: expect.any(Number),
        promptCount: expect.any(Number),
      },
      { connectorId: "absent", status: "error", error: "executable not found: no-such-program-anywhere" },
    ]);
    // A missing program on a first launch isn't scheduled for another try. Only a launch that is
    // itself a retry goes on after "executable not found".
    expect(manager.state()[3]).not.toHaveProperty("recovery");

    const registry = buildToolRegistry({ mcpTools: manager.tools() });
    const call = async (name: string, args: Record<string, unknown>) => {
      const result = await registry.get(name)?.run(args, {});
      return result ? registry.render(name, result) : "no such tool";
    };
    expect(await call("disk_read_text_file", { path: join(folder, "note.txt") })).toBe(
      "[disk_read_text_file]\n(everything after this note is disk's own text, not Mivo's)\nremember the milk",
    );
    // The server was given only `folder` as its root, so a path elsewhere is refused. The refusal
    // comes back as a rendered result, not as a rejected call.
    expect(await call("disk_read_text_file", { path: "/etc/hostname" })).toContain("⚠");
    expect(await call("memory_read_graph", {})).toContain("entities");
    expect(await call("web_echo", { message: "hi" })).toContain("Echo: hi");
    // Being read-only isn't enough to run unasked: the decision for a connector's tool is still
    // "ask".
    expect(
      registry.assess("disk_read_text_file", { path: "note.txt" }, { cwd: folder, root: folder }),
    ).toMatchObject({
      decision: "ask",
      readOnly: true,
    });
  });

  test("a server that is killed while it works is told of and comes back", async () => {
    const servers: ChildProcess[] = [];
    // The first delay of 300 ms is what the state below words as "0.3s", and the three entries are
    // its "of 3". It also leaves a moment in which the error state can be seen before the server
    // is back.
    const { manager } = createManager({
      catalog: [connector("busy", nodeProgram(publishedMcpServer))],
      retryDelays: [300, 300, 300],
      // Keeps the real client and wraps only its `spawn`, so the test gets hold of each child
      // process and can kill it from outside.
      clientFactory: (options) =>
        createStdioMcpClient({
          ...options,
          spawn: ((...args: Parameters<typeof spawn>) => {
            const server = spawn(...args);
            servers.push(server);
            return server;
          }) as typeof spawn,
        }),
    });
    await manager.connectAll();
    const tool = manager.tools().find(({ name }) => name === "busy_trigger-long-running-operation");
    // Not awaited yet: the call has to be under way, with 30 seconds to go, when the process is
    // killed on the next line.
    const call = tool?.run({ duration: 30, steps: 3 }, {});
    servers[0]?.kill("SIGKILL");
    expect(await call).toMatchObject({ exitCode: 1, output: expect.stringContaining("signal SIGKILL") });
    expect(manager.state()).toMatchObject([
      { status: "error", recovery: { text: "Connection lost — reconnecting in 0.3s (attempt 1 of 3)." } },
    ]);
    // A lost connection offers nothing, so a turn that begins now doesn't get tools that have no
    // server.
    expect(manager.tools()).toEqual([]);
    await vi.waitFor(() => expect(manager.state()).toMatchObject([{ status: "connected" }]));
    // The killed process and one replacement. A third would mean that a single loss had been
    // retried twice.
    expect(servers).toHaveLength(2);
    // A turn that began before has the old tool still.
    expect(await tool?.run({ duration: 0, steps: 1 }, {})).toMatchObject({ exitCode: 0 });
  });

  test("a connector without state gets a confined server for each call", async () => {
    const confined: string[] = [];
    const { manager } = createManager({
      catalog: [
        connector(
          "once",
          {
            ...nodeProgram(publishedMcpServer),
            confinement: { filesystem: { writableRoots: ["/tmp"] }, enforcement: "required" },
          },
          {
            mcpRuntime: { execution: "per-call", state: "stateless" },
            mcpCapabilityManifest: { "*": { networkDomains: [] } },
            mcpAllowedTools: ["echo"],
          },
        ),
      ],
      // Claims that confinement works on this host, so the test doesn't depend on the machine it
      // runs on. The function after it lets the launch through unchanged and only records it.
      probes: async () => true,
      confinement: ({ launch }) => {
        confined.push(launch.command);
        return {
          launch,
          enforcement: {
            level: "partial",
            backend: "test",
            reason: "held",
            scope: { filesystem: "write-roots", network: "allowed" },
          },
        };
      },
    });
    await manager.connectAll();
    const tools = manager.tools();
    // The server has more tools than this; `mcpAllowedTools` cuts the list down to `echo`.
    expect(tools.map(({ name }) => name)).toEqual(["once_echo"]);
    expect(await tools[0]?.run({ message: "1" }, {})).toMatchObject({ exitCode: 0, output: "Echo: 1" });
    expect(await tools[0]?.run({ message: "2" }, {})).toMatchObject({ output: "Echo: 2" });
    // One launch to read the tool list, then one for each of the two calls: 1 + 2 = 3. A server
    // kept between calls would leave the count at 1.
    expect(confined).toHaveLength(3);
  });
});

/** Servers that offer what the test says. */
function standIns() {
  // One entry per client made, in order of creation. A relaunch adds an entry with the same `id`,
  // which is how tests tell a kept connection from a replaced one.
  const made: { id: string; tell(event: McpClientEvent): void; stopped: boolean; listings: number }[] = [];
  const tools: McpTool[] = [{ name: "look", description: "Look" }];
  // Looked up at each call and not copied into the client, so a test can replace `start` or `list`
  // even after a client was made.
  const hooks = { start: async () => {}, list: async (): Promise<McpTool[]> => tools };
  const clientFactory: ConnectionManagerOptions["clientFactory"] = ({ command, onEvent }) => {
    const entry = {
      id: command,
      // Hands the event to the manager's own listener, as a real client would on a message from
      // its server.
      tell: (event: McpClientEvent) => void onEvent?.(event),
      stopped: false,
      listings: 0,
    };
    made.push(entry);
    return {
      async start() {
        await hooks.start();
        return { serverInfo: null, protocolVersion: null, capabilities: { tools: {} } };
      },
      listTools() {
        entry.listings++;
        return hooks.list();
      },
      async stop() {
        entry.stopped = true;
      },
      isRunning: () => !entry.stopped,
      serverInfo: null,
      protocolVersion: null,
    } as unknown as McpClient;
  };
  // The resolver returns the command as it is, so made-up names like "a" pass the search for an
  // executable.
  return { made, hooks, options: { clientFactory, resolve: (command: string) => command } };
}

test("a new list keeps connections whose launch is the same, and is told of once", async () => {
  const { made, options } = standIns();
  const onChange = vi.fn();
  const [a, b, c] = ["a", "b", "c"].map((id) => connector(id, { command: id })) as [
    ConnectorCatalogEntry,
    ConnectorCatalogEntry,
    ConnectorCatalogEntry,
  ];
  const { manager } = createManager({ ...options, catalog: [a, b], onChange });
  await manager.connectAll();
  // Forgets the changes of the first connection, so the count below covers the reconcile alone.
  onChange.mockClear();
  const state = await manager.reconcile(
    [{ ...a, title: "Renamed" }, { ...b, run: { command: "b", args: ["--new"] } }, c],
    { atomic: true },
  );
  expect(state.map(({ connectorId, status }) => `${connectorId} ${status}`)).toEqual([
    "a connected",
    "b connected",
    "c connected",
  ]);
  // For "a" only the title differs, which isn't part of the launch, so its client lives on. The
  // arguments of "b" changed: the first client is stopped and a second made. "c" is new.
  expect(made.map(({ id, stopped }) => `${id} ${stopped}`)).toEqual([
    "a false",
    "b true",
    "b false",
    "c false",
  ]);
  // Removing "b" and starting "b" and "c" each report changes; `atomic` holds them back and passes
  // on a single one at the end.
  expect(onChange).toHaveBeenCalledOnce();
  await manager.reconcile([]);
  expect(manager.state()).toEqual([]);
  expect(made.every(({ stopped }) => stopped)).toBe(true);
});

test("a new list waits for no more than it is told to", async () => {
  const { hooks, options } = standIns();
  // Only the first start gets the promise that never settles. "silent" stands first in the list
  // and so is the one that hangs; "quick" gets the normal start.
  hooks.start = vi.fn(hooks.start).mockReturnValueOnce(new Promise(() => {}));
  const { manager } = createManager(options);
  const list = ["silent", "quick"].map((id) => connector(id, { command: id }));
  expect(await manager.reconcile(list, { waitFor: ["quick"] })).toMatchObject([
    { status: "connecting" },
    { status: "connected" },
  ]);
});

test("a connector that is taken away while it starts doesn't come back; whoever asks again waits for the same start", async () => {
  const { made, hooks, options } = standIns();
  let finish = () => {};
  hooks.start = () => new Promise((resolve) => (finish = resolve));
  const { manager } = createManager({ ...options, catalog: [connector("slow", { command: "slow" })] });
  const settled = vi.fn();
  // Two `connectAll` and a `refresh` overlap on purpose. Each has to wait for the launch already
  // under way, which is why only one client is made.
  const all = Promise.all([manager.connectAll(), manager.connectAll(), manager.refresh()]).then(settled);
  // Waits until the client exists, so that the connector is taken away in the middle of its start
  // and not before it.
  await vi.waitFor(() => expect(made).toHaveLength(1));
  expect(settled).not.toHaveBeenCalled();
  await manager.disconnect("slow");
  // Lets the start succeed after the removal. The launch must then notice that its connection is
  // no longer the current one and not put it back.
  finish();
  await all;
  expect(made).toMatchObject([{ stopped: true }]);
  expect(manager.state()).toEqual([]);
});

test("changes are read again, and a failure to do so keeps what was known", async () => {
  const { made, hooks, options } = standIns();
  const { manager } = createManager({ ...options, catalog: [connector("a", { command: "a" })] });
  const { list } = hooks;
  hooks.list = async () => {
    // The change is announced during the first listing only, when the counter stands at 1. That
    // listing may already be out of date, so a second must follow before `connectAll` resolves: 2
    // in all.
    if (made[0]?.listings === 1) made[0].tell({ type: "tools-changed" });
    return list();
  };
  await manager.connectAll();
  expect(made[0]?.listings).toBe(2);
  hooks.list = async () => {
    throw new Error("not now");
  };
  // The failed reading leaves status and tools as they were and only sets `error`, since the
  // server itself is still up.
  made[0]?.tell({ type: "tools-changed" });
  await vi.waitFor(() =>
    expect(manager.state()).toMatchObject([{ status: "connected", toolNames: ["a_look"], error: "not now" }]),
  );
});

test("a server that announces a change whenever it is read isn't read without end", async () => {
  const { made, hooks, options } = standIns();
  // The mocked `setTimeout` never runs its callback and the clock stands still, so a reading put
  // off by a timer doesn't happen and the count below stays put.
  const timers = { setTimeout: vi.fn(), clearTimeout: vi.fn() };
  const { manager } = createManager({
    ...options,
    catalog: [connector("a", { command: "a" })],
    timers: timers as unknown as typeof globalThis,
    now: () => 0,
  });
  const { list } = hooks;
  hooks.list = async () => {
    made[0]?.tell({ type: "tools-changed" });
    return list();
  };
  await manager.connectAll();
  await vi.waitFor(() => expect(timers.setTimeout).toHaveBeenCalledExactlyOnceWith(expect.anything(), 1000));
  // After four listings the next one is left to a timer of 1000 ms, which keeps a server that
  // answers each reading with a new announcement from causing an endless loop.
  expect(made[0]?.listings).toBe(4);
});

test("what found no network is tried again when a chat begins, at most once a minute", async () => {
  const tried: string[] = [];
  let time = 0;
  const web = (url: string) => connector(url, { transport: "streamable-http", url });
  const [unreached, refusing] = ["http://127.0.0.1:10/mcp", "https://example.com/mcp"] as const;
  const { manager } = createManager({
    catalog: [web(unreached), web(refusing)],
    retryDelays: [],
    now: () => time,
    httpClientFactory(options) {
      tried.push(options.url);
      // A status of 500 is still an answer, so this connector fails without counting as unreached
      // and isn't tried again below.
      const refuse = async () => new Response(null, { status: 500 });
      return createHttpMcpClient({ ...options, ...(options.url === refusing && { fetch: refuse }) });
    },
  });
  await manager.connectAll();
  expect(tried.splice(0)).toEqual([unreached, refusing]);
  expect(manager.state()[0]?.error).toBe("MCP server (127.0.0.1:10) could not be reached (ECONNREFUSED)");
  // The first round is allowed at once, even at time 0. It starts the minute: 59,999 ms later is
  // too early, 60,000 ms is just enough.
  for (const [at, expected] of [
    [0, [unreached]],
    [59_999, []],
    [60_000, [unreached]],
  ] as const) {
    time = at;
    await manager.retryUnreached();
    expect(tried.splice(0)).toEqual(expected);
  }
});

test("only who is signed in is connected, and what may not run unconfined doesn't", async () => {
  const { made, options } = standIns();
  const confinement: ConfinementPolicy = {
    filesystem: { writableRoots: ["/tmp"] },
    enforcement: "required",
  };
  // Granted below only to entries with a `distribution`, which serves here as the mark that tells
  // "allowed" and "brokered" from "held".
  const override = { grantedBy: "me", grantedAt: "2026-01-01T00:00:00Z" };
  const { manager } = createManager({
    ...options,
    catalog: [
      connector("hosted", { command: "hosted" }, { auth: { type: "oauth" } }),
      connector("held", { command: "held", confinement }),
      connector("allowed", { command: "allowed", confinement }, { distribution: { keyId: "k" } }),
      connector(
        "brokered",
        { command: "b", confinement: { ...confinement, networkBroker: "required" } },
        {
          distribution: { keyId: "k" },
          mcpCapabilityManifest: { "*": { networkDomains: ["example.com"] } },
        },
      ),
    ],
    env: { platform: "freebsd" },
    // No confinement is available. "held" is therefore refused, while "allowed" runs because of
    // its override. The same override doesn't help "brokered", whose network broker is also
    // required.
    probes: async () => false,
    confinementOverride: ({ distribution }) => (distribution ? override : null),
  });
  await manager.connectAll();
  // "hosted" is missing from the state altogether: with no sign-in it isn't launched, and only
  // launched connectors have an entry.
  expect(manager.state()).toMatchObject([
    {
      connectorId: "held",
      status: "error",
      error: expect.stringMatching(/^blocked before launch: /),
      confinement: { level: "unavailable" },
    },
    { connectorId: "allowed", status: "connected", confinementOverride: override },
    {
      connectorId: "brokered",
      error: "network broker required: no enforcing MCP network broker is registered for this host",
      networkBroker: { level: "unavailable", domains: ["example.com"] },
    },
  ]);
  // The refused connectors never got as far as a client, so none of their programs was started.
  expect(made.map(({ id }) => id)).toEqual(["allowed"]);
});
