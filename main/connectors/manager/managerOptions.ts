/** What the connection manager is made with, and what it does for others. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type {
  ConfinementOverride,
  ConnectorConnectionState,
} from "../../../common/connectors/connectorState.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import type { confineLaunch } from "../../safety/confinement/confineLaunch.ts";
import type { probeConfinementNow } from "../../safety/confinement/confinementProbes.ts";
import type { McpPromptTemplate } from "../../turn/prompt/promptTemplates.ts";
import type { McpCallRuntime } from "../calls/callRuntime.ts";
import type { HttpMcpClientOptions } from "../clients/httpClient.ts";
import type { McpClient } from "../clients/mcpClient.ts";
import type { StdioMcpClientOptions } from "../clients/stdioClient.ts";
import type { resolveExecutable } from "../launch/launchChecks.ts";
import type { McpNetworkBroker, NetworkDenial } from "../launch/prepareLaunch.ts";
import type { ConnectorAuthSource } from "../signin/authSource.ts";

export interface ConnectionManagerOptions {
  catalog?: readonly ConnectorCatalogEntry[];
  env?: {
    platform?: NodeJS.Platform;
    hasBin?: (program: string) => boolean;
    hasEnv?: (name: string) => boolean;
    processEnv?: NodeJS.ProcessEnv;
    home?: string;
    arch?: string;
    exists?: (path: string) => boolean;
  };
  clientFactory?: (options: StdioMcpClientOptions) => McpClient;
  httpClientFactory?: (options: HttpMcpClientOptions) => McpClient;
  auth?: ConnectorAuthSource;
  resolve?: typeof resolveExecutable;
  /** After every change of what `state`, `tools` or `prompts` answer. */
  onChange?(): void;
  onLog?(line: string): void;
  /** Waits before a lost connection is tried again; none follows the last. */
  retryDelays?: readonly number[];
  timers?: Pick<typeof globalThis, "setTimeout" | "clearTimeout">;
  now?: () => number;
  confinement?: typeof confineLaunch;
  probes?: typeof probeConfinementNow;
  confinementOverride?: (connector: ConnectorCatalogEntry) => ConfinementOverride | null;
  callRuntime?: McpCallRuntime;
  networkBroker?: McpNetworkBroker;
  onNetworkDenial?(denial: NetworkDenial): void;
}

export interface ReconcileOptions {
  /** One change notice for all that happens until it ends. */
  atomic?: boolean;
  /** The connectors that have come up or failed when it ends; all, unless some are named. */
  waitFor?: readonly string[];
}

export interface ConnectionManager {
  /** Starts whatever can be started and isn't; settles when all launches did. */
  connectAll(): Promise<void>;
  /** Reads connected ones again and starts the others anew; all, or one. */
  refresh(connectorId?: string): Promise<void>;
  /** Starts those anew that found no network, at most once a minute. */
  retryUnreached(): Promise<void>;
  /** Goes over to a new list; connections whose launch is the same are kept. */
  reconcile(
    connectors: readonly ConnectorCatalogEntry[],
    options?: ReconcileOptions,
  ): Promise<ConnectorConnectionState[]>;
  tools(): ToolDefinition[];
  prompts(): McpPromptTemplate[];
  state(): ConnectorConnectionState[];
  disconnect(connectorId: string): Promise<void>;
  disposeAll(): Promise<void>;
}
