/** A connection to one MCP server, whatever carries it. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";

/** Never started twice: whoever wants to connect again makes a new one. */
export interface McpClient {
  /** Launches the server, or calls it, and shakes hands. */
  start(): Promise<McpHandshake>;
  listTools(): Promise<McpTool[]>;
  listResources(): Promise<McpResource[]>;
  /** As the server answers it. */
  readResource(uri: string): Promise<unknown>;
  /** As the server lists them. */
  listPrompts(): Promise<unknown[]>;
  /** As the server answers it. */
  callTool(name: string, args?: UnknownRecord, options?: McpCallOptions): Promise<unknown>;
  stop(): Promise<void>;
  isRunning(): boolean;
  /** What the server said of itself; null before it did. */
  readonly serverInfo: UnknownRecord | null;
  readonly protocolVersion: string | null;
}

/** What tools use of a server. */
export type McpCalls = Pick<McpClient, "callTool" | "readResource">;

export interface McpCallOptions {
  signal?: AbortSignal;
  onProgress?(progress: McpProgress): void;
}

export interface McpProgress {
  progress: number;
  total?: number;
  message?: string;
}

export interface McpHandshake {
  serverInfo: UnknownRecord | null;
  protocolVersion: string | null;
  capabilities: UnknownRecord | null;
}

export type McpClientEvent =
  | { type: "status"; status: "starting" | "running" }
  /** `expected`: it was stopped from here. */
  | { type: "status"; status: "closed"; expected: boolean; error: string | null }
  | { type: "tools-changed" | "resources-changed" | "prompts-changed" };

/** What both kinds of client are made with. */
export interface McpClientEffects {
  /** For each request, from its start or its last progress on; default 30 seconds. */
  timeoutMs?: number;
  onLog?(line: string): void;
  onEvent?(event: McpClientEvent): unknown;
}

export interface McpTool {
  name: string;
  description: string;
  /** JSON Schema, as the server gives it. */
  inputSchema?: unknown;
  annotations?: McpToolAnnotations;
}

export interface McpToolAnnotations {
  readOnlyHint?: boolean;
  destructiveHint?: boolean;
  openWorldHint?: boolean;
}

export interface McpResource {
  uri: string;
  name: string;
  description: string;
}

export const clientInfo = { name: "morvane-mivo", version: "0.1.0" };
export const defaultRequestTimeoutMs = 30_000;
/** For a request however much progress it makes. */
export const maxRequestMs = 10 * 60_000;
/** A server that sends more in one message is given up, before it takes all memory. */
export const maxMessageBytes = 64 * 1024 ** 2;
export const tooLongMessage = `sent a message of over ${maxMessageBytes / 1024 ** 2} MB`;

/** Those of a server's listed tools that have a name. */
export function normalizeMcpTools(listed: readonly unknown[]): McpTool[] {
  return listed.filter(isRecord).flatMap(({ name, description, inputSchema, annotations }) => {
    if (typeof name !== "string" || name === "") return [];
    return [{ name, description: text(description), inputSchema, ...annotationsOf(annotations) }];
  });
}

export function normalizeMcpResources(listed: readonly unknown[]): McpResource[] {
  return listed.filter(isRecord).flatMap(({ uri, name, description }) => {
    return typeof uri === "string" && uri !== ""
      ? [{ uri, name: text(name), description: text(description) }]
      : [];
  });
}

function annotationsOf(value: unknown): Pick<McpTool, "annotations"> {
  if (!isRecord(value)) return {};
  const hint = (given: unknown) => (typeof given === "boolean" ? given : undefined);
  const { readOnlyHint, destructiveHint, openWorldHint } = value;
  return {
    annotations: {
      readOnlyHint: hint(readOnlyHint),
      destructiveHint: hint(destructiveHint),
      openWorldHint: hint(openWorldHint),
    },
  };
}

function text(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** Tells of an event; whoever listens can't harm the connection. */
export function tellEvent(
  event: McpClientEvent,
  { onEvent, onLog }: McpClientEffects,
  failureLine: (message: string) => string,
): void {
  const failed = (error: unknown) =>
    onLog?.(failureLine(String(error instanceof Error ? error.message : error).slice(0, 200)));
  try {
    Promise.resolve(onEvent?.(event)).catch(failed);
  } catch (error) {
    failed(error);
  }
}
