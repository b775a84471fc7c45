/** Speaks MCP with a program that it starts: JSON-RPC over the program's input and output, a message a line. */
import { type ChildProcess, spawn as spawnChild } from "node:child_process";
import type { Writable } from "node:stream";
import { isRecord, parseJson, type UnknownRecord } from "../../../common/records.ts";
import { clipText, indentText } from "../../../common/text/text.ts";
import { LineSplitter } from "../../core/files/lineSplitter.ts";
import {
  clientInfo,
  defaultRequestTimeoutMs,
  type McpCallOptions,
  type McpClient,
  type McpClientEffects,
  type McpClientEvent,
  type McpHandshake,
  type McpProgress,
  maxMessageBytes,
  maxRequestMs,
  tellEvent,
  tooLongMessage,
} from "./mcpClient.ts";
import { createMcpRequests } from "./mcpRequests.ts";
import { endServer } from "./serverProcess.ts";

/**
 * Only `command` must be given. `createStdioMcpClient` falls back to no arguments, Node's own
 * `spawn` and the platform of this process.
 */
export interface StdioMcpClientOptions extends McpClientEffects {
  command: string;
  args?: readonly string[];
  cwd?: string;
  /** The whole environment of the program. */
  env?: Record<string, string | undefined>;
  /** What a sandbox around the program reads before it starts it. */
  callFilter?: Uint8Array;
  spawn?: typeof spawnChild;
  platform?: NodeJS.Platform;
}

/**
 * One entry of the `pending` map. Its key is the JSON-RPC id, which also serves as the progress
 * token, so answers and progress find the same entry.
 */
interface PendingRequest {
  resolve(result: unknown): void;
  reject(error: Error): void;
  onProgress?: McpCallOptions["onProgress"];
  /** Gives it the whole time for silence again. */
  renew(): void;
  /** Ends its timers and its listener. */
  release(): void;
}

/**
 * Sent with `initialize`. The server may name another version, and `start` reports whatever string
 * it answers.
 */
const offeredProtocol = "2025-06-18";
/**
 * How long a failure is held back: a program's last words are read after its exit, and a broken pipe usually comes just
 * before one.
 */
const exitGraceMs = 300;

/**
 * All state lives in this closure and moves one way: created, started, ready, closed. A client
 * starts at most once and can't be reopened after `stop` or a failure; a new one has to be
 * created.
 */
export function createStdioMcpClient(options: StdioMcpClientOptions): McpClient {
  const {
    command,
    args = [],
    cwd,
    env,
    callFilter,
    spawn = spawnChild,
    platform = process.platform,
    timeoutMs = defaultRequestTimeoutMs,
    onLog,
  } = options;
  if (!command) throw new Error("mcp client: command is required");
  const label = clipText(command, 80);
  const log = (text: string) => onLog?.(`[mcp:${label}] ${text}`);
  const tell = (event: McpClientEvent) =>
    tellEvent(event, options, (message) => `[mcp:${label}] event handler failed: ${message}`);

  const pending = new Map<number, PendingRequest>();
  let lastId = 0;
  let child: ChildProcess | null = null;
  let isStarted = false;
  let isReady = false;
  let isClosed = false;
  let serverInfo: UnknownRecord | null = null;
  let protocolVersion: string | null = null;

  // The one place where a client ends, for `stop` and `fail` alike. The flag goes up first, so a
  // caller that tries again is told that the client is closed. Timers and abort listeners are
  // released before each rejection, or they would outlive their requests.
  function close(reason: string, expected: boolean): void {
    isClosed = true;
    for (const request of pending.values()) {
      request.release();
      request.reject(new Error(reason));
    }
    pending.clear();
    tell({ type: "status", status: "closed", expected, error: expected ? null : reason });
  }

  // One death is often reported several times, by the pipes, the exit and the close. The first
  // call decides the reason, and later ones return here.
  function fail(what: string): void {
    if (isClosed) return;
    close(`MCP server (${label}) ${what}`, false);
    // Without its pipes, or without anyone who listens, it would run on for nothing.
    if (child) void endServer(child);
  }

  // Must run in the same turn as the spawn and before the first `send`, so that no early error or
  // answer is missed.
  function attach(server: ChildProcess): void {
    const { stdin, stdout, stderr } = server;
    server.on("error", (error) => fail(`failed to spawn: ${error.message}`));
    // The timer is unreferenced, so it doesn't keep this process alive. When a better reason
    // arrives meanwhile, the late call does nothing: input breaks at 0 ms, the program exits and
    // closes at 50 ms, and callers read "exited" instead of "closed its input".
    const failSoon = (what: string) => void setTimeout(() => fail(what), exitGraceMs).unref();
    server.on("exit", (code, signal) => {
      const what = `exited (code ${code}, signal ${signal})`;
      // `close` comes once the output was read to its end, so last answers still count. A
      // grandchild can hold the pipes open for long, and then the timer ends the wait.
      server.on("close", () => fail(what));
      failSoon(what);
    });
    stdin?.on("error", (error) => failSoon(`closed its input: ${error.message}`));

    const lines = new LineSplitter();
    // Bytes since the last line break. After 10 bytes without one, a piece of 8 bytes with a break
    // at index 5 leaves 8 - 5 - 1 = 2. The limit is checked before the splitter gets the piece, so
    // an endless line can't fill the memory.
    let unfinishedBytes = 0;
    stdout?.on("data", (bytes: Buffer) => {
      if (isClosed) return;
      const end = bytes.lastIndexOf("\n");
      unfinishedBytes = end < 0 ? unfinishedBytes + bytes.length : bytes.length - end - 1;
      if (unfinishedBytes > maxMessageBytes) fail(tooLongMessage);
      else for (const line of lines.push(bytes)) readLine(line);
      // Others get their turn between two pieces, however fast these come.
      stdout.pause();
      setImmediate(() => stdout.resume());
    });
    stdout?.on("error", (error) => fail(`stdout failed: ${error.message}`));
    stdout?.on("end", () => failSoon("closed its output"));
    // The decoder keeps a character that is split between two pieces whole.
    stderr?.setEncoding("utf8");
    stderr?.on("data", (chunk: string) => {
      const text = chunk.trimEnd();
      if (text) log(indentText(text).trimStart());
    });
    // An `error` event without a listener would be thrown; losing the log is no reason to end the
    // connection.
    stderr?.on("error", () => {});
  }

  function readLine(line: string): void {
    const text = line.trim();
    // Checked for every line: a progress handler called for an earlier line of the same piece may
    // have stopped the client.
    if (text === "" || isClosed) return;
    const message = parseJson(text);
    if (message === undefined) log(`non-JSON line: ${text.slice(0, 200)}`);
    else if (isRecord(message)) readMessage(message);
  }

  function readMessage({ id, method, params, error, result }: UnknownRecord): void {
    // Servers number their own requests, too: a message with a method isn't an answer.
    if (typeof method === "string") {
      if (typeof id === "number" || typeof id === "string") answerServer(id, method);
      else readNotification(method, params);
      return;
    }
    // Own ids are numbers, so a string can't match. An answer that comes after a timeout or a
    // cancellation finds no entry and is dropped.
    const request = typeof id === "number" ? settle(id) : undefined;
    if (!request) return;
    if (isRecord(error)) request.reject(new Error(rpcErrorText(error)));
    else request.resolve(result);
  }

  /** A server waits for its answer, also to what nobody here does for it. */
  function answerServer(id: number | string, method: string): void {
    // The handshake offers no capabilities, so `ping` is the one request that gets a result.
    if (method === "ping") send({ id, result: {} });
    else send({ id, error: { code: -32601, message: "Method not found" } });
  }

  function readNotification(method: string, params: unknown): void {
    if (method === "notifications/progress") readProgress(params);
    // `notifications/tools/list_changed` becomes `tools-changed`. Before the handshake is done,
    // such news is dropped.
    const changed = /^notifications\/(tools|resources|prompts)\/list_changed$/.exec(method)?.[1];
    if (changed && isReady) tell({ type: `${changed as "tools" | "resources" | "prompts"}-changed` });
  }

  function readProgress(params: unknown): void {
    if (!isRecord(params) || !Number.isFinite(params.progress)) return;
    const { progressToken, progress, total, message } = params;
    const request = typeof progressToken === "number" ? pending.get(progressToken) : undefined;
    if (!request?.onProgress) return;
    // Only the limit for silence starts again; the one for the whole request runs on.
    request.renew();
    request.onProgress({
      progress: progress as number,
      ...(Number.isFinite(total) && { total: total as number }),
      ...(typeof message === "string" && { message }),
    } satisfies McpProgress);
  }

  /** Takes a request off the list, so that it ends once. */
  function settle(id: number): PendingRequest | undefined {
    const request = pending.get(id);
    pending.delete(id);
    request?.release();
    return request;
  }

  function send(message: UnknownRecord): void {
    // `JSON.stringify` escapes line breaks inside strings, so a message stays on one line, and it
    // leaves out `params` that are undefined. After `stop` there is no child, and nothing is
    // written.
    child?.stdin?.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
  }

  function notify(method: string, params?: UnknownRecord): void {
    if (!isClosed) send({ method, params });
  }

  async function request(
    method: string,
    given?: UnknownRecord,
    { signal, onProgress }: McpCallOptions = {},
  ): Promise<unknown> {
    if (isClosed) throw new Error(`mcp client (${label}) is closed`);
    if (!child) throw new Error(`mcp client (${label}) not started`);
    const id = ++lastId;
    // With id 7, `_meta` gets `progressToken: 7` beside what the caller put there. Without
    // `onProgress` no token is sent, so the server isn't asked for progress.
    const params =
      onProgress && given
        ? { ...given, _meta: { ...(isRecord(given._meta) && given._meta), progressToken: id } }
        : given;
    // A signal that was aborted earlier fires no event any more, so the listener below would miss
    // it.
    if (signal?.aborted) throw cancellationOf(signal);
    return new Promise((resolve, reject) => {
      const endAfter = (ms: number) =>
        setTimeout(() => {
          // Answer, timeout, cancellation and failed sending all go through `settle`; whichever
          // comes first gets the entry, and the others find nothing.
          settle(id)?.reject(new Error(`MCP request "${method}" timed out after ${ms}ms`));
        }, ms);
      const silence = endAfter(timeoutMs);
      const whole = endAfter(maxRequestMs);
      const cancel = () => {
        const cancelled = settle(id);
        if (!cancelled) return;
        notify("notifications/cancelled", { requestId: id, reason: "client cancelled" });
        cancelled.reject(cancellationOf(signal));
      };
      signal?.addEventListener("abort", cancel, { once: true });
      const release = () => {
        clearTimeout(silence);
        clearTimeout(whole);
        signal?.removeEventListener("abort", cancel);
      };
      // Registered before sending, so that the `catch` below finds the entry when the message
      // can't be turned into JSON, as with a cycle in the arguments.
      pending.set(id, { resolve, reject, onProgress, renew: () => silence.refresh(), release });
      try {
        send({ id, method, params });
      } catch (error) {
        settle(id)?.reject(error as Error);
      }
    });
  }

  return {
    ...createMcpRequests(request),
    // The order is the protocol's: the answer to `initialize` comes first, then
    // `notifications/initialized`, and only then is the client reported as running.
    async start(): Promise<McpHandshake> {
      if (isStarted) throw new Error(`mcp client (${label}) already started`);
      if (isClosed) throw new Error(`mcp client (${label}) is closed`);
      // Set before the spawn, so a start that failed can't be repeated on this client.
      isStarted = true;
      tell({ type: "status", status: "starting" });
      child = startProgram({ command, args, cwd, env, callFilter, spawn, platform });
      attach(child);
      const answer = await request("initialize", {
        protocolVersion: offeredProtocol,
        capabilities: {},
        clientInfo,
      });
      // The client may have been closed between the arrival of the answer and this line.
      if (isClosed) throw new Error(`MCP server (${label}) closed during initialization`);
      const said = isRecord(answer) ? answer : {};
      serverInfo = isRecord(said.serverInfo) ? said.serverInfo : null;
      protocolVersion = typeof said.protocolVersion === "string" ? said.protocolVersion : null;
      notify("notifications/initialized");
      isReady = true;
      tell({ type: "status", status: "running" });
      return {
        serverInfo,
        protocolVersion,
        capabilities: isRecord(said.capabilities) ? said.capabilities : null,
      };
    },
    callTool: (name, args = {}, callOptions) => request("tools/call", { name, arguments: args }, callOptions),
    // Open requests are rejected at once, without waiting for the program to end. A second call
    // returns immediately, even while the first still waits.
    async stop() {
      if (isClosed) return;
      const ended = child ? endServer(child) : undefined;
      close(`mcp client (${label}) stopped`, true);
      child = null;
      await ended;
    },
    // True from the call of `start` on, so also during the handshake.
    isRunning: () => isStarted && !isClosed,
    get serverInfo() {
      return serverInfo;
    },
    get protocolVersion() {
      return protocolVersion;
    },
  };
}

type Launch = Required<Pick<StdioMcpClientOptions, "command" | "args" | "spawn" | "platform">> &
  Pick<StdioMcpClientOptions, "cwd" | "env" | "callFilter">;

function startProgram({ command, args, cwd, env, callFilter, spawn, platform }: Launch): ChildProcess {
  // Windows runs batch files only in its shell, which takes words apart by rules of its own.
  const isBatch = platform === "win32" && /\.(?:cmd|bat)$/i.test(command);
  // For the batch case only: `say "hi"` becomes `"say ""hi"""`, while a word without special
  // characters stays as it is.
  const quoted = (word: string) => (/[\s"^&|<>()]/.test(word) ? `"${word.replaceAll('"', '""')}"` : word);
  const child = spawn(isBatch ? `"${command}"` : command, isBatch ? args.map(quoted) : [...args], {
    cwd,
    env: env as NodeJS.ProcessEnv | undefined,
    stdio: ["pipe", "pipe", "pipe", ...(callFilter ? (["pipe"] as const) : [])],
    shell: isBatch,
    windowsHide: true,
  });
  if (!child) throw new Error("mcp client: spawn function is unavailable");
  if (callFilter) {
    // The fourth pipe, which exists only with a filter; the program finds it as descriptor 3.
    // Ending it tells the reader that the filter is complete.
    const pipe = child.stdio[3] as Writable;
    // A sandbox that ends before it has read this is told by its exit.
    pipe.on("error", () => {});
    pipe.end(callFilter);
  }
  return child;
}

function rpcErrorText({ message, code }: UnknownRecord): string {
  const text = typeof message === "string" ? message : "MCP error";
  return code === undefined || code === null ? text : `${text} (code ${code})`;
}

/**
 * An abort with a reason that is no `Error`, such as a string, gets the general message.
 */
function cancellationOf(signal: AbortSignal | undefined): Error {
  return signal?.reason instanceof Error ? signal.reason : new Error("MCP request cancelled");
}
