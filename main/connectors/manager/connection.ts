/** What the manager knows of one connector that it has started. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type {
  ConfinementOverride,
  ConnectorConnectionState,
} from "../../../common/connectors/connectorState.ts";
import type { UnknownRecord } from "../../../common/records.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import type { McpPromptTemplate } from "../../turn/prompt/promptTemplates.ts";
import type { McpCallRuntime } from "../calls/callRuntime.ts";
import type { McpClient } from "../clients/mcpClient.ts";
import type { BrokeredLaunch, LaunchFindings } from "../launch/prepareLaunch.ts";
import type { ServerLog } from "./serverLog.ts";

export interface McpConnectionRecord extends LaunchFindings, Offered {
  /** As it was when this connection was begun. */
  connector: ConnectorCatalogEntry;
  status: "connecting" | "refreshing" | "connected" | "error";
  /** Null before the launch, after a failure, and for a connector that is started for each call. */
  client: McpClient | null;
  callRuntime: McpCallRuntime;
  capabilities: UnknownRecord | null;
  error: string | null;
  errorDetail?: string;
  override: ConfinementOverride | null;
  networkBrokerDispose?: BrokeredLaunch["dispose"];
  /** Settles when the launch did, either way. */
  launched: Promise<void>;
  /** The server went away before the launch was over. */
  lostWhileStarting: string | null;
  isStarting: boolean;
  /** Its launch failed for want of network. */
  isUnreached: boolean;
  log: ServerLog;
}

/** What a server offers to turns. */
export interface Offered {
  /** Tools for its tools, then those for its resources. */
  tools: ToolDefinition[];
  resources: ToolDefinition[];
  prompts: McpPromptTemplate[];
}

export const nothingOffered: Offered = { tools: [], resources: [], prompts: [] };

export function connectionState(
  { connector, status, tools, resources, prompts, error, errorDetail, ...connection }: McpConnectionRecord,
  recovery: ConnectorConnectionState["recovery"] | null,
): ConnectorConnectionState {
  const { confinement, override, networkBroker } = connection;
  return {
    connectorId: connector.id,
    status: status === "refreshing" ? "connected" : status,
    toolCount: tools.length,
    toolNames: tools.map(({ name }) => name),
    error,
    ...(errorDetail && { errorDetail }),
    ...(resources.length > 0 && { resourceCount: resources.length }),
    ...(prompts.length > 0 && { promptCount: prompts.length }),
    ...(status === "error" && recovery && { recovery }),
    ...(connector.run?.confinement && { confinement: confinement ?? {} }),
    ...(override && { confinementOverride: override }),
    ...(networkBroker && { networkBroker }),
  };
}
