import { afterEach, expect, test, vi } from "vitest";
import { startWebMcpServer, type WebMcpServer } from "../../../testing/services/publishedMcpServer.ts";
import { createHttpMcpClient, type HttpMcpClientOptions } from "./httpClient.ts";
import type { McpClient, McpClientEvent } from "./mcpClient.ts";

const clients: McpClient[] = [];
const servers: WebMcpServer[] = [];

afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so no test stops the clients of another.
  // Clients go first, while their servers can still answer.
  await Promise.all(clients.splice(0).map((client) => client.stop()));
  await Promise.all(servers.splice(0).map((server) => server.end()));
});

function connect(options: HttpMcpClientOptions) {
  const events: McpClientEvent[] = [];
  const log: string[] = [];
  // The options come last, so a test could put its own listeners in place of these. The client
  // isn't started yet.
  const client = createHttpMcpClient({
    onEvent: (event) => void events.push(event),
    onLog: (line) => void log.push(line),
    ...options,
  });
  clients.push(client);
  return { client, events, log };
}

test("a published server is listed and called, also once it was started anew", async () => {
  const server = await startWebMcpServer();
  servers.push(server);
  const { client, events, log } = connect({ url: server.url });
  expect(await client.start()).toMatchObject({
    serverInfo: { name: expect.stringContaining("everything") },
    capabilities: { tools: expect.anything() },
  });
  expect((await client.listTools()).map(({ name }) => name)).toContain("echo");
  expect(await client.callTool("echo", { message: "hello" })).toEqual({
    content: [{ type: "text", text: "Echo: hello" }],
  });
  const onProgress = vi.fn();
  // Two steps in 0.2 seconds, so the last progress must be 2 of 2.
  await client.callTool("trigger-long-running-operation", { duration: 0.2, steps: 2 }, { onProgress });
  expect(onProgress).toHaveBeenLastCalledWith({ progress: 2, total: 2 });
  expect(log.join("\n")).not.toContain("HTTP 4");

  await server.end();
  // With the server down, a call has to fail rather than wait for it to come back.
  await expect(client.callTool("echo", { message: "anyone?" })).rejects.toThrow();
  // The same port keeps the client's URL valid, but the new server knows nothing of the old
  // session.
  servers.push(await startWebMcpServer(Number(new URL(server.url).port)));
  // Two calls at once, without another `start`: both have to get through although the old session
  // is gone. For the second, `{}` only asks for a result.
  const again = ["it's me", "and me"].map((message) => client.callTool("echo", { message }));
  expect(await Promise.all(again)).toMatchObject([{ content: [{ text: "Echo: it's me" }] }, {}]);
  expect(events.at(-1)).toEqual({ type: "tools-changed" });
  expect(client.isRunning()).toBe(true);
});

test.each([
  ["https://example.com/mcp", true],
  ["http://localhost:8080/mcp", true],
  ["http://127.0.0.1/mcp", true],
  ["http://example.com/mcp", false],
  ["http://127.1/mcp", false],
  ["http://[::1]/mcp", false],
  ["http://localhost:80@example.com/mcp", false],
])("%s may be an endpoint: %s", (url, allowed) => {
  // The check happens when the client is made, before any request, so none of these is started.
  const make = () => createHttpMcpClient({ url });
  if (allowed) expect(make).not.toThrow();
  else expect(make).toThrow("mcp http client: endpoint must use HTTPS");
});

test("a refused token is renewed once; what fails is told without its secrets", async () => {
  let token = "old";
  const seen: (string | null)[] = [];
  const fetch = vi.fn(async (_: unknown, init?: RequestInit) => {
    const authorization = new Headers(init?.headers).get("authorization");
    seen.push(authorization);
    // Only the old token gets a 401. The new one gets a 500, which shows that the renewed token
    // was sent and that another kind of failure isn't tried again.
    if (authorization === "Bearer old") return new Response("expired", { status: 401 });
    return new Response("database password=hunter22 refused", { status: 500, statusText: "Oh no" });
  });
  const { client, events, log } = connect({
    url: "https://example.com/mcp",
    fetch,
    authProvider: {
      token: async () => token,
      async onUnauthorized() {
        token = "new";
      },
    },
  });
  await expect(client.start()).rejects.toThrow();
  // Exactly two requests: one with each token.
  expect(seen).toEqual(["Bearer old", "Bearer new"]);
  // The status and the server's text are kept, and only the password within is replaced. The event
  // and the log have to carry the same words.
  const error = "HTTP 500 Oh no: database password=[redacted:secret] refused";
  expect(events.at(-1)).toEqual({ type: "status", status: "closed", expected: false, error });
  expect(log).toContain(`[mcp:example.com] ${error}`);
  expect(log.join()).not.toContain("hunter22");
});

/** A server with a session. `answer` gets what comes after the handshake; null for what has no body. */
function serve(answer: (asked: string | null, id: unknown, method?: string) => Response | Promise<Response>) {
  return vi.fn(async (_: unknown, { method, body }: RequestInit = {}) => {
    // Requests without a body, such as the GET for the stream of events and the DELETE at the end,
    // have neither a method of JSON-RPC nor an id, so `asked` is null for them.
    const { id, method: asked = null } = body ? JSON.parse(String(body)) : {};
    // A notification gets no JSON-RPC answer, just a status.
    if (asked === "notifications/initialized") return new Response(null, { status: 202 });
    if (asked !== "initialize") return answer(asked, id, method);
    const result = {
      protocolVersion: "2025-06-18",
      capabilities: {},
      serverInfo: { name: "n", version: "1" },
    };
    // The header gives the client a session, so that later answers can be about one that exists or
    // is lost.
    return Response.json({ jsonrpc: "2.0", id, result }, { headers: { "mcp-session-id": "s" } });
  });
}

test("a server without a stream of events stays connected; one that loses it gets a new session", async () => {
  const streams: Response[] = [];
  // Each GET takes one prepared stream; once there is none left, it gets a 404. Calls always
  // succeed.
  const fetch = serve((asked, id) =>
    asked
      ? Response.json({ jsonrpc: "2.0", id, result: {} })
      : (streams.pop() ?? new Response("Cannot GET /mcp", { status: 404 })),
  );
  // The stream is asked for apart from `start`, so the test waits until that GET was the last
  // request. Otherwise the call below might come before the 404.
  const hasAsked = () => vi.waitFor(() => expect(fetch.mock.lastCall?.[1]?.method).toBe("GET"));
  const lasting = connect({ url: "https://example.com/mcp", fetch });
  await lasting.client.start();
  await hasAsked();
  expect(await lasting.client.callTool("any")).toEqual({});
  expect(lasting.client.isRunning()).toBe(true);

  // An empty body ends the stream at once, and when the client asks for it again it gets the 404.
  // Here that has to lead to a new session, told as `tools-changed`, while the client above, which
  // never had a stream, just goes on without one.
  streams.push(new Response("", { headers: { "content-type": "text/event-stream" } }));
  const lost = connect({ url: "https://example.com/mcp", fetch });
  await lost.client.start();
  await vi.waitFor(() => expect(lost.events.at(-1)).toEqual({ type: "tools-changed" }), 10_000);
  expect(await lost.client.callTool("any")).toEqual({});
});

test("what a server has done is never asked for again", async () => {
  const fetch = serve((asked, id) => {
    if (!asked) return new Response(null, { status: 405 });
    // This 404 is the code of a JSON-RPC error in an answer with HTTP status 200. It must not be
    // taken for the HTTP 404 of a lost session, which would lead to a new session and a second
    // call.
    return Response.json({ jsonrpc: "2.0", id, error: { code: 404, message: "No such session" } });
  });
  const { client } = connect({ url: "https://example.com/mcp", fetch });
  await client.start();
  await expect(client.callTool("end_session")).rejects.toThrow("No such session");
  // Counts the requests by their body, as the handshake goes through the same `fetch`. A second
  // one could repeat what the tool has already done.
  expect(fetch.mock.calls.filter(([, init]) => String(init?.body).includes("end_session"))).toHaveLength(1);
});

test("a stream without events ends the connection, and a server that hangs doesn't keep it open", async () => {
  const fetch = serve((asked, _, method) => {
    // The end of the session.
    if (method === "DELETE") return new Promise<Response>(() => {});
    if (!asked) return new Response(null, { status: 405 });
    // Each pull adds 1 MiB of zero bytes. Without a line break no event is ever complete, so the
    // client would have to hold more and more if it had no limit.
    const endless = new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(1024 ** 2)) });
    return new Response(endless, { headers: { "content-type": "text/event-stream" } });
  });
  const { client, events } = connect({ url: "https://example.com/mcp", fetch });
  await client.start();
  await expect(client.callTool("any")).rejects.toThrow();
  const error = "MCP server (example.com) sent a message of over 64 MB";
  // The limit closes the whole connection, not just the call, and the event tells why.
  expect(events.at(-1)).toEqual({ type: "status", status: "closed", expected: false, error });
  // The DELETE is never answered, so this returns only if `stop` doesn't wait for it without end.
  await client.stop();
});
