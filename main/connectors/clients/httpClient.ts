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
/** Between two looks for a server that can't be reached. */
const maxStreamPauseMs = 30_000;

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

  /**
   * For a stream of events that broke off. The library soon gives it up, but a laptop may sleep for hours: its session is
   * over by then, which only the stream tells before the next call fails.
   */
  async function fetchOnceReachable(input: string | URL, init: RequestInit): Promise<Response> {
    for (let waitMs = 250; ; waitMs = Math.min(waitMs * 2, maxStreamPauseMs)) {
      await pause(waitMs, undefined, { signal: init.signal ?? undefined, ref: false });
      try {
        return await authorizedFetch(input, init);
      } catch (error) {
        if (networkFailureCode(error) === null) throw error;
      }
    }
  }

  async function watchedFetch(input: string | URL, init: RequestInit = {}): Promise<Response> {
    const { method = "GET" } = init;
    let response: Response;
    try {
      response = await authorizedFetch(input, init);
    } catch (error) {
      // Closing breaks off what is under way, which is no failure.
      if (!isStopping) recordError(errorText(error).slice(0, 200));
      const isBrokenStream = method === "GET" && hadEventStream && networkFailureCode(error) !== null;
      if (!isBrokenStream) throw error;
      response = await fetchOnceReachable(input, init);
    }
    const { status, statusText, headers: answered } = response;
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
    const hadSession = new Headers(init.headers).has("mcp-session-id");
    if (hadSession && !isStopping && isSessionLost(status, body)) void client?.close();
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

  async function request(
    method: string,
    params?: UnknownRecord,
    { onProgress }: McpCallOptions = {},
  ): Promise<unknown> {
    if (!client) throw new Error(`mcp client (${label}) not started`);
    const { ResultSchema } = await import("@modelcontextprotocol/sdk/types.js");
    return client.request({ method, params }, ResultSchema, {
      timeout: timeoutMs,
      resetTimeoutOnProgress: true,
      maxTotalTimeout: maxRequestMs,
      onprogress: onProgress,
    });
  }

  return {
    ...createMcpRequests(request),
    async start(): Promise<McpHandshake> {
      if (isStarted) throw new Error(`mcp client (${label}) already started`);
      isStarted = true;
      log(`connecting ${authProvider ? "with stored" : "without"} credentials`);
      tell({ type: "status", status: "starting" });
      [client, transport] = await prepare();
      if (isStopping) throw new Error(`mcp client (${label}) stopped`);
      await client.connect(transport, { timeout: timeoutMs });
      isRunning = true;
      const handshake: McpHandshake = {
        serverInfo: { ...client.getServerVersion() },
        protocolVersion: transport.protocolVersion ?? null,
        capabilities: client.getServerCapabilities() ?? null,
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
function isSessionLost(status: number, body: string): boolean {
  return status === 404 || (status === 400 && /session/i.test(body));
}
