/** A turn keeps the tools that it began with: once a lost connection is back, their calls go over the new one. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { McpCalls, McpClient } from "../clients/mcpClient.ts";
import type { McpConnectionRecord } from "./connection.ts";

export function lastingCalls(
  { connector }: Pick<McpConnectionRecord, "connector">,
  client: McpClient,
  connected: () => readonly Pick<McpConnectionRecord, "connector" | "client">[],
): McpCalls {
  const present = () => {
    if (client.isRunning()) return client;
    const next = connected().find((other) => other.connector.id === connector.id);
    return (next && isSameRun(next.connector, connector) && next.client) || client;
  };
  return {
    callTool: (...call) => present().callTool(...call),
    readResource: (uri) => present().readResource(uri),
  };
}

export function isSameRun({ run }: ConnectorCatalogEntry, { run: other }: ConnectorCatalogEntry): boolean {
  return JSON.stringify(run) === JSON.stringify(other);
}
