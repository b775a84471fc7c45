/*
 * Runs the stdio client against real child processes: a published server for the ordinary course,
 * and small scripts or shell commands for servers that misbehave. `connect` makes a client and
 * collects its events and log lines, which the tests compare with what the calls return or throw.
 * Clients are registered there, so that they are stopped after each test even if it fails halfway.
 */
import { createRequire } from "node:module";
import { afterEach, describe, expect, test, vi } from "vitest";
import type { McpClient, McpClientEvent, McpProgress } from "./mcpClient.ts";
import { createStdioMcpClient, type StdioMcpClientOptions } from "./stdioClient.ts";

/**
 * Resolved to a path, so that the installed package can be run directly with the current Node.
 */
const publishedServer = createRequire(import.meta.url).resolve(
  "@modelcontextprotocol/server-everything/dist/index.js",
);
const clients: McpClient[] = [];

afterEach(async () => {
  await Promise.all(clients.splice(0).map((client) => client.stop()));
});

function connect(args: string[], options: Partial<StdioMcpClientOptions> = {}) {
  const events: McpClientEvent[] = [];
  const log: string[] = [];
  const client = createStdioMcpClient({
    command: process.execPath,
    args,
    onEvent: (event) => void events.push(event),
    onLog: (line) => void log.push(line),
    ...options,
  });
  // The given options are spread last above, so a test can replace the command too, as those with
  // a shell do.
  clients.push(client);
  // Asks again until the event has come, since a process may end some time after the call that
  // failed because of it.
  const closed = () =>
    vi.waitFor(() => {
      const event = events.find((event) => event.type === "status" && event.status === "closed");
      if (!event) throw new Error("still open");
      return event;
    });
  return { client, events, log, closed };
}

/** A server of a few lines: `answer` gets each message and `send`. */
function scripted(answer: string, before = ""): string[] {
  // `before` runs once, ahead of the first message. The script answers `initialize` itself;
  // `answer` sees the rest, including notifications and replies, which lack an `id` or a `method`.
  return [
    "-e",
    `const send = (message) => console.log(JSON.stringify({ jsonrpc: "2.0", ...message }));
     ${before};
     require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
       const message = JSON.parse(line);
       const { id, method, params } = message;
       if (method === "initialize") send({ id, result: { protocolVersion: "1999-01-01" } });
       else { ${answer} }
     });`,
  ];
}

test("a published server is started, listed, called and ended", async () => {
  const { client, events, closed } = connect([publishedServer]);
  const { serverInfo, capabilities } = await client.start();
  expect(serverInfo).toMatchObject({ name: expect.stringContaining("everything") });
  expect(capabilities).toHaveProperty("tools");
  expect((await client.listTools()).map(({ name }) => name)).toContain("echo");
  expect((await client.listPrompts()).length).toBeGreaterThan(0);
  const [resource] = await client.listResources();
  expect(await client.readResource(resource?.uri ?? "")).toHaveProperty("contents");
  expect(await client.callTool("echo", { message: "hello" })).toEqual({
    content: [{ type: "text", text: "Echo: hello" }],
  });

  const progress: McpProgress[] = [];
  await client.callTool(
    "trigger-long-running-operation",
    { duration: 0.2, steps: 2 },
    { onProgress: (step) => void progress.push(step) },
  );
  // Both steps must have been told, in order, by the time the call is answered.
  expect(progress).toEqual([
    { progress: 1, total: 2 },
    { progress: 2, total: 2 },
  ]);

  await client.stop();
  expect(client.isRunning()).toBe(false);
  expect(await closed()).toEqual({ type: "status", status: "closed", expected: true, error: null });
  // One each for starting, running and closed: stopping tells of the end once, not twice.
  expect(events.filter((event) => event.type === "status")).toHaveLength(3);
});

// Before its real answer the server sends a line that isn't JSON, a request of its own under the
// same id, and two malformed reports of progress: one with its token as text, one with its number
// as text. None of them may settle the call or reach `onProgress`.
test("only answers count as answers", async () => {
  const { client, log } = connect(
    scripted(`
      // What it gets for its question.
      if (!method) return;
      console.log("ready!");
      send({ id, method: "ping" });
      send({ method: "notifications/progress", params: { progressToken: String(id), progress: 9 } });
      send({ method: "notifications/progress", params: { progressToken: id, progress: "9" } });
      if (params?.name === "fails") send({ id, error: { message: "no such row", code: -32000 } });
      else send({ id, result: { meta: params?._meta } });
    `),
  );
  // The script's handshake names nothing but a version, so the rest is null.
  expect(await client.start()).toEqual({
    serverInfo: null,
    protocolVersion: "1999-01-01",
    capabilities: null,
  });
  const onProgress = vi.fn();
  // The handshake took id 1, so the first call has 2, which also serves as its progress token.
  expect(await client.callTool("works", {}, { onProgress })).toEqual({ meta: { progressToken: 2 } });
  expect(onProgress).not.toHaveBeenCalled();
  await expect(client.callTool("fails")).rejects.toThrow("no such row (code -32000)");
  expect(log).toContainEqual(expect.stringContaining("non-JSON line: ready!"));
});

// The script holds back the answer to the call until it has heard two replies, then returns them
// as the result. A client that waited for its own answer before replying would hang here. The ping
// reuses the id of the open call, so ids of the two directions must be kept apart.
test("a server that asks something itself gets an answer", async () => {
  const { client } = connect(
    scripted(
      `if (method === "tools/call") {
         call = id;
         send({ id, method: "ping" });
         send({ id: "a", method: "roots/list" });
       } else if (!method) heard.push(message);
       if (heard.length === 2) send({ id: call, result: heard });`,
      "const heard = []; let call",
    ),
  );
  await client.start();
  expect(await client.callTool("curious")).toEqual([
    { jsonrpc: "2.0", id: 2, result: {} },
    { jsonrpc: "2.0", id: "a", error: { code: -32601, message: expect.any(String) } },
  ]);
});

// The script notes each message as its method and id, or the id it cancels, and returns the notes
// when asked for `seen`.
test("a cancelled call is called off at the server, one that takes too long isn't", async () => {
  const { client } = connect(
    scripted(`
      globalThis.seen = [...(globalThis.seen ?? []), method + ":" + (params?.requestId ?? id)];
      if (params?.name === "seen") send({ id, result: seen });
    `),
    // It also holds for the server's start, which takes a while on a busy machine.
    { timeoutMs: 4000 },
  );
  await client.start();
  const stop = new AbortController();
  const call = client.callTool("hangs", {}, { signal: stop.signal });
  stop.abort(new Error("the user changed their mind"));
  await expect(call).rejects.toThrow("the user changed their mind");
  // The signal is aborted already, so this call must fail without a message to the server.
  await expect(client.callTool("never sent", {}, { signal: stop.signal })).rejects.toThrow();
  await expect(client.callTool("hangs")).rejects.toThrow('MCP request "tools/call" timed out after 4000ms');
  // Id 3 is missing, as the call made with an aborted signal never arrived. Call 2 has its
  // cancellation, but 4, which timed out, has none. The first entry ends in undefined because that
  // notification carries no id.
  expect(await client.callTool("seen")).toEqual([
    "notifications/initialized:undefined",
    "tools/call:2",
    "notifications/cancelled:2",
    "tools/call:4",
    "tools/call:5",
  ]);
});

/** A server that shakes hands and then becomes something else. */
const turncoat = (command: string): string[] => [
  "-c",
  `read line; echo '{"jsonrpc":"2.0","id":1,"result":{}}'; exec ${command}`,
];

describe("a server that goes away ends the client and nothing else", () => {
  // In the second and third row the process lives on with one pipe closed, so the client can't
  // wait for an exit to notice. In the last one zeros arrive without a line break, until the limit
  // for one message is passed.
  test.each([
    ["by exiting", process.execPath, scripted("process.exit(3)"), /exited \(code 3, signal null\)$/],
    ["by closing its input", "/bin/sh", turncoat("sleep 30 0<&-"), /closed its input: .+$/],
    ["by closing its output", "/bin/sh", turncoat("sleep 30 1>&-"), /closed its output$/],
    ["by never ending a line", "/bin/sh", turncoat("cat /dev/zero"), /sent a message of over 64 MB$/],
  ])("%s", async (_, command, args, reason) => {
    const { client, closed } = connect(args, { command });
    await client.start();
    // A million characters are more than a pipe usually buffers, so the writing can't quietly
    // succeed when nobody reads.
    await expect(client.callTool("any", { text: "x".repeat(1_000_000) })).rejects.toThrow(reason);
    // The event must give the same reason as the failed call, and count the end as unexpected.
    expect(await closed()).toMatchObject({ expected: false, error: expect.stringMatching(reason) });
    expect(client.isRunning()).toBe(false);
  });

  test("what it said last is logged before its end is told", async () => {
    // It exits before it answers the handshake, so `start` itself rejects.
    const { client, log, closed } = connect(["-e", "console.error('first\\nsecond'); process.exit(1)"]);
    await expect(client.start()).rejects.toThrow("exited (code 1");
    await closed();
    // The second line is indented, which shows that it belongs to the first.
    expect(log.join("\n")).toContain("first\n    second");
  });

  test("or was never there", async () => {
    const { client } = connect([], { command: "/no/such/server" });
    await expect(client.start()).rejects.toThrow("MCP server (/no/such/server) failed to spawn: ");
  });
});

test("a server that resists is killed", async () => {
  // The handler swallows SIGTERM, and the timer keeps the process alive after its input is closed,
  // so that neither makes it leave.
  const resist = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)";
  const { client } = connect(scripted("send({ id, result: process.pid })", resist));
  await client.start();
  const pid = Number(await client.callTool("pid"));
  await client.stop();
  // Signal 0 only asks whether the process exists and throws once it is gone, which may be
  // slightly after `stop` returns.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow());
  await expect(client.callTool("any")).rejects.toThrow("is closed");
});
