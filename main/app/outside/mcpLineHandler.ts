/** Answers the messages of one client: JSON-RPC of the Model Context Protocol, each message a line. */
import { errorText, isRecord, parseJson, recordOf, type UnknownRecord } from "../../../common/records.ts";
import type { McpOperations } from "./mcpOperations.ts";
import { checkToolArguments } from "./mcpTool.ts";
import { mcpToolTable } from "./mcpToolTable.ts";

export interface McpLineHandlerOptions {
  ops: McpOperations;
  onLog(line: string): void;
}

export interface McpLineHandler {
  /** The reply as one line; null when there is none. Never fails. */
  handleLine(line: string): Promise<string | null>;
}

const mcpServerInfo = { name: "mivo", title: "Morvane Mivo", version: "0.1.0" };
const mcpProtocolVersion = "2025-06-18";

/**
 * Built once, when the module loads, and shared by the handlers of all connections. Were two
 * entries of the table to share a name, the later one would answer for both, while `tools/list`
 * would still show both.
 */
const toolsByName = new Map(mcpToolTable.map((tool) => [tool.name, tool]));
const toolList = {
  tools: mcpToolTable.map(({ name, description, inputSchema }) => ({ name, description, inputSchema })),
};

export function createMcpLineHandler({ ops, onLog }: McpLineHandlerOptions): McpLineHandler {
  // Kept per handler, and so per connection. It decides nothing but whether a line is logged: a
  // tool call that comes before `initialize` still runs.
  let isInitialized = false;

  async function callTool(id: unknown, { name: given, arguments: args }: UnknownRecord): Promise<string> {
    if (!isInitialized) onLog("[mivo-mcp] tools/call before initialize");
    const name = typeof given === "string" ? given : "";
    const tool = toolsByName.get(name);
    if (!tool) return failure(id, -32602, `unknown tool "${name}"`);
    const wrong = checkToolArguments(tool, recordOf(args));
    if (wrong) return failure(id, -32602, wrong);
    try {
      // Inside the `try`, `await` takes plain values and promises alike, so a tool that throws at
      // once and one that rejects later both end in the `catch`.
      return success(id, toolCallResult(await tool.call(ops, recordOf(args))));
    } catch (error) {
      // A tool that fails still gives an answered request: the client gets a result with `isError`
      // set. Above, error replies are for calls that never reach the tool.
      const text = `${name} failed: ${errorText(error)}`;
      onLog(`[mivo-mcp] ${text}`);
      return success(id, toolCallFailure(text));
    }
  }

  return {
    async handleLine(line) {
      if (!line.trim()) return null;
      const message = parseJson(line);
      if (message === undefined) return failure(null, -32700, "invalid JSON");
      if (!isRecord(message)) return failure(null, -32600, "expected a JSON-RPC object");
      // The default makes a missing id and an explicit null the same.
      const { id = null, method } = message;
      const params = recordOf(message.params);
      // Comes before the check for an id, so even an `initialize` that gets no answer counts.
      if (method === "initialize") isInitialized = true;
      // A message without an id is a notification: it gets no answer, and can't run anything that has one.
      if (id === null || method === "notifications/initialized") return null;
      if (typeof method !== "string") return failure(id, -32600, "missing method");
      switch (method) {
        case "initialize": {
          const { protocolVersion } = params;
          // A client that names a version gets that same string back; our own is used when
          // `protocolVersion` is missing or not a string.
          return success(id, {
            protocolVersion: typeof protocolVersion === "string" ? protocolVersion : mcpProtocolVersion,
            capabilities: { tools: { listChanged: false } },
            serverInfo: mcpServerInfo,
          });
        }
        case "ping":
          return success(id, {});
        case "tools/list":
          return success(id, toolList);
        case "tools/call":
          return callTool(id, params);
        default:
          return failure(id, -32601, `unknown method "${method}"`);
      }
    },
  };
}

function success(id: unknown, result: object): string {
  return JSON.stringify({ jsonrpc: "2.0", id, result });
}

function failure(id: unknown, code: number, message: string): string {
  return JSON.stringify({ jsonrpc: "2.0", id, error: { code, message } });
}

function toolCallResult(value: unknown) {
  // `JSON.stringify` gives undefined for undefined, and `text` has to stay a string. A tool that
  // returns `{ ok: true }` has it sent twice: as the text `{"ok":true}` and as
  // `structuredContent`.
  return {
    content: [{ type: "text", text: JSON.stringify(value) ?? "" }],
    isError: false,
    ...(isRecord(value) && { structuredContent: value }),
  };
}

function toolCallFailure(text: string) {
  return { content: [{ type: "text", text }], isError: true };
}
