/** Reads what a connected server offers, and makes of it what turns can use. */
import { errorText } from "../../../common/records.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { parseMcpPrompts } from "../../turn/prompt/promptTemplates.ts";
import type { McpCalls, McpClient, McpTool } from "../clients/mcpClient.ts";
import {
  admitAllowedTools,
  type ContractDrift,
  detectContractDrift,
  manifestCoversTools,
} from "../launch/launchChecks.ts";
import { mcpResourcesToRegistryTools } from "../tools/mcpResource.ts";
import { mcpToolsToRegistryTools } from "../tools/mcpTool.ts";
import type { McpConnectionRecord, Offered } from "./connection.ts";

export interface ReadOptions {
  /** What the tools go through. */
  calls: McpCalls;
  /** Whether the server has changed its list while it was read. */
  hasChanged(): boolean;
  log(text: string): void;
}

export async function readServer(
  connection: McpConnectionRecord,
  client: McpClient,
  { calls, hasChanged, log }: ReadOptions,
): Promise<Offered> {
  const { connector, callRuntime, capabilities } = connection;
  const isPerCall = connector.mcpRuntime?.execution === "per-call";
  const version = client.serverInfo?.version;
  let listed = await client.listTools();
  if (hasChanged()) listed = await client.listTools();

  /** What can't be read stays as it was. */
  async function optional<T>(
    kind: "resource" | "prompt",
    known: T[],
    read: () => Promise<T[]>,
  ): Promise<T[]> {
    if (capabilities && !Object.hasOwn(capabilities, `${kind}s`)) return known;
    try {
      return await read();
    } catch (error) {
      log(`${kind} refresh failed: ${errorText(error)}`);
      return known;
    }
  }
  // They would be read from a server that is gone by then.
  const resources: ToolDefinition[] = isPerCall
    ? []
    : await optional("resource", connection.resources, async () =>
        mcpResourcesToRegistryTools(await client.listResources(), { connector, client: calls, version }),
      );
  const prompts = await optional("prompt", connection.prompts, async () =>
    parseMcpPrompts(await client.listPrompts(), connector.id),
  );

  const drift = detectContractDrift(connector.mcpContract, listed, client);
  if (drift) log(driftText(drift));
  const admitted = admitAllowedTools(connector, listed);
  if (admitted.length < listed.length) {
    log(`admitted ${admitted.length}/${listed.length} catalog-allowed tools`);
  }
  if (isPerCall && !manifestCoversTools(connector, admitted)) {
    throw new Error("per-call-reviewed-tool-metadata-required");
  }
  const tools = mcpToolsToRegistryTools(differentNames(admitted), {
    // What was reviewed was another server.
    connector: drift ? { ...connector, mcpReadManifest: undefined } : connector,
    client: isPerCall ? null : calls,
    version,
    callRuntime,
  });
  log(`connected, ${tools.length} tools, ${resources.length} resources, ${prompts.length} prompts`);
  return { tools: [...tools, ...resources], resources, prompts };
}

/** A server that lists a name twice can only mean one tool by it. */
function differentNames(tools: readonly McpTool[]): McpTool[] {
  return [...new Map(tools.map((tool) => [tool.name, tool])).values()];
}

function driftText(drift: ContractDrift): string {
  const version = (value: string | null, fallback = "unknown") => (value ?? fallback).slice(0, 40);
  const actual = drift.actual.map((name) => name.slice(0, 60)).join(", ");
  return [
    `server contract drifted from pinned ${version(drift.packageVersion)} / MCP ${version(drift.protocolVersion, "unversioned")}`,
    `reported ${version(drift.reportedPackageVersion)} / MCP ${version(drift.reportedProtocolVersion)}`,
    `expected tools [${drift.expected.join(", ")}], got [${actual}]`,
  ].join("; ");
}
