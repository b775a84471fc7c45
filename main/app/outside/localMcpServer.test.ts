/*
 * Talks to the local MCP server through real sockets in a temporary folder, with made-up
 * operations behind it. The tests cover the answers to single messages, clients that are slow or
 * misbehave, the order of starts and stops, and what happens when something already lies at the
 * endpoint. Each test gets its own folder and server; those that move the endpoint must also make
 * a new server, because it is given the path when it is created.
 */
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { connect, createServer, Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createLocalMcpServer, type LocalMcpServer, type LocalMcpServerOptions } from "./localMcpServer.ts";
import type { McpOperations } from "./mcpOperations.ts";

let folder: string;
let endpoint: string;
let server: LocalMcpServer;
let log: string[];
/** Ends the call that lists jobs; the others answer at once with what they were asked. */
let finishJobs: (jobs: unknown[]) => void;
const clients: Socket[] = [];

/**
 * Echoes the name and arguments, so a test sees which operation a tool led to. `gitContext` fails
 * on purpose, and `listJobs` stays open until `finishJobs` is called.
 */
const ops = {
  async ask(name: string, ...args: unknown[]) {
    if (name === "gitContext") throw new Error("no git");
    return name === "listJobs" ? new Promise((resolve) => (finishJobs = resolve)) : { name, args };
  },
} as unknown as McpOperations;

const newServer = (options: Partial<LocalMcpServerOptions> = {}) =>
  createLocalMcpServer({ ops, endpoint, onLog: (line) => void log.push(line), ...options });

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-outside-"));
  // The folder `own` doesn't exist yet; the server has to make it.
  endpoint = join(folder, "own", "mcp.sock");
  server = newServer();
  log = [];
});
afterEach(async () => {
  // Empties the list while destroying, so that the next test begins without old sockets.
  for (const client of clients.splice(0)) client.destroy();
  await server.stop();
  rmSync(folder, { recursive: true });
});

function client({ allowHalfOpen = false } = {}): Socket {
  const socket = connect({ path: endpoint, allowHalfOpen });
  // Without a listener, a connection that the server cuts would throw and fail the test run.
  socket.on("error", () => {});
  clients.push(socket);
  return socket;
}

/**
 * Reads on and discards what comes, since a socket with unread data may not get as far as `close`.
 */
const gone = (socket: Socket) => new Promise((resolve) => socket.resume().on("close", resolve));

/** All that the server answers to somebody who sends this and no more. */
async function answers(sent: string): Promise<object[]> {
  const socket = client({ allowHalfOpen: true });
  // Closes only the sending side. The answers are complete when the server closes its own, so this
  // would hang if the server left the connection open.
  socket.end(sent);
  const lines = (await text(socket)).split("\n").filter(Boolean);
  return lines.map((line) => JSON.parse(line));
}

const call = (name: string, args?: object, id = 1) =>
  JSON.stringify({ id, method: "tools/call", params: { name, arguments: args } });
const failure = (code: number, message: string, id: number | null = 1) => ({
  jsonrpc: "2.0",
  id,
  error: { code, message },
});
const success = (result: object, id: number | string = 1) => ({ jsonrpc: "2.0", id, result });
const initialized = (protocolVersion: string) =>
  success({
    protocolVersion,
    capabilities: { tools: { listChanged: false } },
    serverInfo: { name: "mivo", title: "Morvane Mivo", version: "0.1.0" },
  });

// Messages without an id, or with null, get no answer, and blank lines are skipped. Where no id
// could be read, the error carries null. `constructor` and `toString` are names that every plain
// object inherits, so they show that tools and arguments aren't found by inheritance. A null
// argument counts as left out: an error if it is required, else the default. A failing operation
// is a result with `isError`, not a protocol error.
test.each<[sent: string, answered: object[]]>([
  ["\n  \r\n", []],
  ["{", [failure(-32700, "invalid JSON", null)]],
  ["[1]", [failure(-32600, "expected a JSON-RPC object", null)]],
  ['{"id":1}\n{"params":{}}', [failure(-32600, "missing method")]],
  ['{"id":null,"method":"ping"}\r{"id":"a","method":"ping"}\r\n', [success({}, "a")]],
  ['{"id":1,"method":"sing"}', [failure(-32601, 'unknown method "sing"')]],
  ['{"id":1,"method":"initialize"}', [initialized("2025-06-18")]],
  ['{"id":1,"method":"initialize","params":{"protocolVersion":"1999-01-01"}}', [initialized("1999-01-01")]],
  [call("constructor"), [failure(-32602, 'unknown tool "constructor"')]],
  [call("mivo_stats", { days: "7" }), [failure(-32602, 'argument "days" must be a number')]],
  [call("mivo_stats", { toString: 1 }), [failure(-32602, 'unknown argument "toString"')]],
  [
    call("mivo_configure_connector", { id: "x", values: [] }),
    [failure(-32602, 'argument "values" must be a object')],
  ],
  [call("mivo_get_session", { id: null }), [failure(-32602, 'missing required argument "id"')]],
  [
    call("mivo_session_model", { id: null }),
    [
      success({
        content: [{ type: "text", text: '{"name":"sessionModel","args":[""]}' }],
        isError: false,
        structuredContent: { name: "sessionModel", args: [""] },
      }),
    ],
  ],
  [
    call("mivo_git_context"),
    [success({ content: [{ type: "text", text: "mivo_git_context failed: no git" }], isError: true })],
  ],
])("%j is answered as the protocol says", async (sent, answered) => {
  await server.start();
  expect(await answers(sent)).toEqual(answered);
});

test("a slow call holds up only its own client, who gets the answers in order even after closing its side", async () => {
  await server.start();
  const slow = answers(`${call("mivo_list_jobs")}\n${call("mivo_get_settings", {}, 2)}\n`);
  // Set only when the operation has been called, so from here on the first call is known to be
  // pending.
  await vi.waitFor(() => expect(finishJobs).toBeDefined());
  // Another client is answered meanwhile, while the second request of the slow one waits its turn.
  expect(await answers('{"id":3,"method":"ping"}')).toEqual([success({}, 3)]);
  finishJobs([1]);
  expect(await slow).toMatchObject([
    { id: 1, result: { content: [{ type: "text", text: "[1]" }], isError: false } },
    { id: 2 },
  ]);
});

test("clients that say nothing, never stop or never listen harm nobody", async () => {
  await server.start();
  const silent = Array.from({ length: 150 }, () => client());
  await Promise.all(silent.map((socket) => once(socket, "connect")));
  const deaf = client();
  // About 3.1 million bytes, 31 for each request, from a client that never takes its answers. More
  // than 2 million must still wait on its side at the end, so the server stopped reading.
  deaf.write('{"id":1,"method":"tools/list"}\n'.repeat(100_000));
  const endless = client();
  // 17 MiB without a line break: the server must close the connection instead of collecting the
  // line for ever.
  endless.write("x".repeat(17 * 1024 * 1024));
  await gone(endless);
  expect(await answers('{"id":3,"method":"ping"}')).toEqual([success({}, 3)]);
  // Neither more was read than fits, nor were answers heaped up for it.
  expect(deaf.writableLength).toBeGreaterThan(2_000_000);
});

test("starts and stops take effect one after the other", async () => {
  // None is awaited before the next is called; the last one decides, so the server listens at the
  // end.
  const states = [server.start(), server.stop(), server.start()];
  await Promise.all(states);
  expect(server.listening()).toBe(true);
  // The mask leaves out the file type. Only the owner may use the socket or enter its folder.
  expect(statSync(endpoint).mode & 0o777).toBe(0o600);
  expect(statSync(join(folder, "own")).mode & 0o777).toBe(0o700);
  const waiting = client();
  await once(waiting, "connect");
  void server.start();
  const stopped = server.stop();
  // False as soon as the stop is asked for, before the waiting client is cut off and the socket
  // file is gone.
  expect(server.listening()).toBe(false);
  await Promise.all([gone(waiting), stopped]);
  expect(existsSync(endpoint)).toBe(false);
});

test("a socket that a killed program left makes room", async () => {
  endpoint = join(folder, "mcp.sock");
  // The child kills itself with signal 9 as soon as it listens, so it has no chance to remove its
  // socket file.
  const listen = `require("net").createServer().listen(${JSON.stringify(endpoint)}, () => process.kill(process.pid, 9))`;
  spawnSync(process.execPath, ["-e", listen]);
  expect(existsSync(endpoint)).toBe(true);
  server = newServer();
  await server.start();
  expect(await answers('{"id":1,"method":"ping"}')).toEqual([success({})]);
});

// Whatever isn't plainly a dead socket counts as in use. In the last case the probe is a socket
// that never connects or fails, so only the limit of 20 ms ends the wait.
test.each([
  ["a file", async () => writeFileSync(endpoint, "mine"), {}],
  ["another program's socket", async () => listenAt(endpoint), {}],
  [
    "a socket that doesn't answer",
    async () => listenAt(endpoint),
    { connectProbe: () => new Socket(), probeTimeoutMs: 20 },
  ],
])("%s stays where it is", async (_, prepare, options) => {
  endpoint = join(folder, "mcp.sock");
  // Runs after the endpoint has moved, because the cases read it when called. The plain file gives
  // nothing to close, hence the `?.` below.
  const other = await prepare();
  server = newServer(options);
  await expect(server.start()).rejects.toThrow(`mivo-mcp: ${endpoint} is in use`);
  // Stopping after a failed start must not remove what belongs to somebody else.
  await server.stop();
  expect(existsSync(endpoint)).toBe(true);
  other?.close();
});

async function listenAt(path: string) {
  const other = createServer().listen(path);
  // The socket file is there once this event has come, so the server under test is sure to meet
  // it.
  await once(other, "listening");
  return other;
}
