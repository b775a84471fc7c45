/** Speaks MCP with a server on the web; the protocol itself is the library's. */
import { setTimeout as pause } from "node:timers/promises";
import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import type { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { errorText, type UnknownRecord } from "../../../common/records.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { clipText } from "../../../common/text/text.ts";
import { readBeginning, readBody } from "../../core/http/responseBody.ts";
import {
  clientInfo,
  defaultRequestTimeoutMs,
  type McpCallOptions,
  type McpClient,
  type McpClientEffects,
  type McpClientEvent,
  type McpHandshake,
  maxMessageBytes,
  maxRequestMs,
  tellEvent,
  tooLongMessage,
} from "./mcpClient.ts";
import { createMcpRequests } from "./mcpRequests.ts";
import { networkFailureCode } from "./networkFailure.ts";

/** Whoever holds the user's credentials for a server. */
export interface McpAuthProvider {
  /** The bearer token for a request, if there is one. */
  token(): Promise<string | undefined>;
  /** The server refused the token: makes `token` answer with a new one, or fails. */
  onUnauthorized(): Promise<void>;
}

export interface HttpMcpClientOptions extends McpClientEffects {
  url: string;
  fetch?: typeof globalThis.fetch;
  /** Sent with every request. */
  headers?: Readonly<Record<string, string>>;
  authProvider?: McpAuthProvider;
}

/** How long a server may take to end its session. */
const endMs = 1000;

export function createHttpMcpClient(options: HttpMcpClientOptions): McpClient {
  const {
    fetch = globalThis.fetch,
    headers = {},
    authProvider,
    timeoutMs = defaultRequestTimeoutMs,
  } = options;
  const url = checkedEndpoint(options.url);
  const label = clipText(url.host, 80);
  const log = (text: string) => options.onLog?.(`[mcp:${label}] ${text}`);
  const tell = (event: McpClientEvent) =>
    tellEvent(event, options, (message) => `[mcp:${label}] event handler failed: ${message}`);

  let client: Client | null = null;
  let transport: StreamableHTTPClientTransport | null = null;
  /** The client once it has shaken hands; another one after the server has forgotten its session. */
  let session: Promise<Client> | null = null;
  let isStarted = false;
  let isRunning = false;
  let isStopping = false;
  let hadEventStream = false;
  let lastError: string | null = null;

  function recordError(text: string): void {
    lastError = text;
    log(text);
  }

  async function authorizedFetch(input: string | URL, init: RequestInit): Promise<Response> {
    const send = async () => {
      const token = await authProvider?.token();
      const sent = new Headers(init.headers);
      if (token) sent.set("authorization", `Bearer ${token}`);
      return fetch(input, { ...init, headers: sent }).catch((cause) => {
        const code = networkFailureCode(cause);
        if (code === null) throw cause;
        throw new Error(`MCP server (${label}) could not be reached (${code})`, { cause });
      });
    };
    const response = await send();
    if (response.status !== 401 || !authProvider) return response;
    await response.body?.cancel();
    await authProvider.onUnauthorized();
    return send();
  }

  async function watchedFetch(input: string | URL, init: RequestInit = {}): Promise<Response> {
    const current = session;
    let response: Response;
    try {
      response = await authorizedFetch(input, init);
    } catch (error) {
      // Closing breaks off what is under way, which is no failure.
      if (!isStopping) recordError(errorText(error).slice(0, 200));
      throw error;
    }
    const { status, statusText, headers: answered } = response;
    const { method = "GET" } = init;
    const copy = (body: string | Buffer<ArrayBuffer>) =>
      new Response(body.length > 0 ? body : null, { status, statusText, headers: answered });
    if (response.ok) {
      if (!isStopping) lastError = null;
      if (method === "GET") hadEventStream = true;
      const isWhole = answered.get("content-type")?.includes("json") && status === 200;
      return isWhole
        ? copy((await readBody(response, maxMessageBytes)) as Buffer<ArrayBuffer>)
        : bounded(response);
    }
    // The server offers no stream of events, or no end of sessions.
    if (status === 405 && ["GET", "DELETE"].includes(method)) return response;
    // Many say so with 404, which means a lost session only where there was a stream before.
    if (status === 404 && method === "GET" && !hadEventStream) {
      await response.body?.cancel();
      return new Response(null, { status: 405 });
    }
    const body = await readBeginning(response);
    const said = clipText(redactSecrets(body).clean.trim(), 300);
    recordError(httpErrorText(response, said));
    if (method === "GET" && hadEventStream && !isStopping && isSessionLost(status, body)) {
      sessionAfter(current).then(tellChanged, () => {});
    }
    // The library quotes the body in its errors, so it only gets what the user may read.
    return copy(said);
  }

  /** A stream may go on for ever, but not with one event. */
  function bounded({ body, status, statusText, headers }: Response): Response {
    let unfinishedBytes = 0;
    const limit = new TransformStream<Uint8Array, Uint8Array>({
      transform(bytes, stream) {
        const chunk = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
        const end = Math.max(chunk.lastIndexOf("\n\n"), chunk.lastIndexOf("\n\r\n"));
        unfinishedBytes = end < 0 ? unfinishedBytes + chunk.length : chunk.length - end;
        if (unfinishedBytes <= maxMessageBytes) return stream.enqueue(bytes);
        recordError(`MCP server (${label}) ${tooLongMessage}`);
        stream.terminate();
        void client?.close();
      },
    });
    return new Response(body?.pipeThrough(limit) ?? null, { status, statusText, headers });
  }

  async function prepare(): Promise<[Client, StreamableHTTPClientTransport]> {
    // The first window needn't wait for a library of this size to load.
    const [{ Client }, { StreamableHTTPClientTransport }, types] = await Promise.all([
      import("@modelcontextprotocol/sdk/client/index.js"),
      import("@modelcontextprotocol/sdk/client/streamableHttp.js"),
      import("@modelcontextprotocol/sdk/types.js"),
    ]);
    const made = new Client(clientInfo, { capabilities: {} });
    made.onerror = (error) => log(error.message.slice(0, 200));
    made.onclose = () => {
      if (made !== client) return;
      isRunning = false;
      tell({ type: "status", status: "closed", expected: isStopping, error: isStopping ? null : lastError });
    };
    const notices = [
      [types.ToolListChangedNotificationSchema, "tools-changed"],
      [types.ResourceListChangedNotificationSchema, "resources-changed"],
      [types.PromptListChangedNotificationSchema, "prompts-changed"],
    ] as const;
    for (const [schema, type] of notices) made.setNotificationHandler(schema, () => tell({ type }));
    return [made, new StreamableHTTPClientTransport(url, { fetch: watchedFetch, requestInit: { headers } })];
  }

  /** What the server offers may be new, too. */
  const tellChanged = () => tell({ type: "tools-changed" });

  async function beginSession(): Promise<Client> {
    const former = client;
    const [made, through] = await prepare();
    if (isStopping) throw new Error(`mcp client (${label}) stopped`);
    [client, transport] = [made, through];
    hadEventStream = false;
    try {
      await made.connect(through, { timeout: timeoutMs });
    } finally {
      // Only now: what else was under way in the old session has been refused meanwhile.
      void former?.close();
    }
    isRunning = true;
    return made;
  }

  /** Others may have noticed before that the server has forgotten a session. */
  function sessionAfter(forgotten: typeof session): Promise<Client> {
    if (!session || session === forgotten) session = beginSession();
    return session;
  }

  async function request(
    method: string,
    params?: UnknownRecord,
    { onProgress }: McpCallOptions = {},
  ): Promise<unknown> {
    const current = session;
    if (!current) throw new Error(`mcp client (${label}) not started`);
    const [{ ResultSchema }, { StreamableHTTPError }] = await Promise.all([
      import("@modelcontextprotocol/sdk/types.js"),
      import("@modelcontextprotocol/sdk/client/streamableHttp.js"),
    ]);
    const ask = (asked: Client) =>
      asked.request({ method, params }, ResultSchema, {
        timeout: timeoutMs,
        resetTimeoutOnProgress: true,
        maxTotalTimeout: maxRequestMs,
        onprogress: onProgress,
      });
    const asked = await current;
    const hadSession = transport?.sessionId !== undefined;
    try {
      return await ask(asked);
    } catch (error) {
      const isRefused = error instanceof StreamableHTTPError && isSessionLost(error.code, error.message);
      if (!isRefused || !hadSession || isStopping) throw error;
      // Refused for its lost session, the request hasn't been carried out and can be repeated.
      const result = await ask(await sessionAfter(current));
      if (method === "tools/call") tellChanged();
      return result;
    }
  }

  return {
    ...createMcpRequests(request),
    async start(): Promise<McpHandshake> {
      if (isStarted) throw new Error(`mcp client (${label}) already started`);
      isStarted = true;
      log(`connecting ${authProvider ? "with stored" : "without"} credentials`);
      tell({ type: "status", status: "starting" });
      const begun = await sessionAfter(null);
      const handshake: McpHandshake = {
        serverInfo: { ...begun.getServerVersion() },
        protocolVersion: transport?.protocolVersion ?? null,
        capabilities: begun.getServerCapabilities() ?? null,
      };
      const { name, version } = handshake.serverInfo ?? {};
      const said = (value: unknown, limit: number, fallback: string) => clipText(value, limit) || fallback;
      log(
        `handshake ok: ${said(name, 60, "unnamed")} ${said(version, 40, "unversioned")}, MCP ${said(handshake.protocolVersion, 40, "unknown")}`,
      );
      tell({ type: "status", status: "running" });
      return handshake;
    },
    // A call that is cancelled runs on at the server: its answer is dropped by whoever cancelled it.
    callTool: (name, args = {}, callOptions) => request("tools/call", { name, arguments: args }, callOptions),
    async stop() {
      if (isStopping) return;
      isStopping = true;
      isRunning = false;
      if (transport?.sessionId) {
        const ended = transport.terminateSession().catch(() => {});
        await Promise.race([ended, pause(endMs, undefined, { ref: false })]);
      }
      await client?.close();
    },
    isRunning: () => isStarted && isRunning && !isStopping,
    get serverInfo() {
      const said = client?.getServerVersion();
      return said ? { ...said } : null;
    },
    get protocolVersion() {
      return transport?.protocolVersion ?? null;
    },
  };
}

function checkedEndpoint(value: string): URL {
  if (!value) throw new Error("mcp http client: url is required");
  const url = new URL(value);
  // Tested as text, since a URL may spell the same address in many ways. A user name may look like a host.
  const isLocal = /^http:\/\/(?:127\.0\.0\.1|localhost)(?:[:/?#]|$)/i.test(value.trim()) && !url.username;
  if (url.protocol !== "https:" && !isLocal) throw new Error("mcp http client: endpoint must use HTTPS");
  return url;
}

function httpErrorText({ status, statusText }: Response, said: string): string {
  return `HTTP ${status}${statusText && ` ${statusText.slice(0, 40)}`}${said && `: ${said}`}`;
}

/** A server that was started anew knows no old sessions. The protocol asks for 404, but many answer 400. */
function isSessionLost(status: number | undefined, body: string): boolean {
  return status === 404 || (status === 400 && /session/i.test(body));
}
