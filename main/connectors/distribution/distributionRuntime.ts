/** What runs the installed bundles. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type {
  ConfinementOverride,
  ConnectorConnectionState,
} from "../../../common/connectors/connectorState.ts";
import { healthOfConnection, type InstallationHealth } from "../../../common/connectors/distribution.ts";
import { applyConnectorConfig } from "../catalog/connectorConfig.ts";
import { createMcpConnectionManager } from "../manager/connectionManager.ts";
import type {
  ConnectionManager,
  ConnectionManagerOptions,
  ReconcileOptions,
} from "../manager/managerOptions.ts";
import { DistributionError } from "./keys/distributionError.ts";

export interface InstalledConnector {
  keyId: string;
  connector: ConnectorCatalogEntry;
  /** It may run unconfined. */
  confinementOverride?: ConfinementOverride;
}

export interface DistributionRuntime {
  /** Starts a connector apart from all others, and ends it again; throws when it doesn't come up. */
  healthCheck(connector: ConnectorCatalogEntry): Promise<void>;
  /**
   * Makes these the installed connectors that run. Waits only for the one with the given key, and throws when it doesn't
   * come up, unless it may stay blocked.
   */
  activate(
    entries: readonly InstalledConnector[],
    options?: { keyId?: string; allowBlocked?: boolean },
  ): Promise<void>;
  deactivate(keyId: string): Promise<void>;
  /** How an installed connector is doing now. */
  health(keyId: string): InstallationHealth;
}

export interface InstalledRuntimeOptions {
  manager: Pick<ConnectionManager, "reconcile" | "state">;
  /** Waits until the programs that connectors need can be found. */
  ready(): Promise<unknown>;
  /** The program's own connectors, as the user may see them. */
  catalog(): readonly ConnectorCatalogEntry[];
  /** The values that the user gave to connectors. */
  config(): Readonly<Record<string, unknown>>;
  env: ConnectionManagerOptions["env"];
}

export interface InstalledRuntime extends DistributionRuntime {
  /** The installed connectors that are to run. */
  installedConnectors(): readonly ConnectorCatalogEntry[];
  /** All connectors that are to run. */
  composedConnectors(): ConnectorCatalogEntry[];
  /** Starts what is to run and doesn't, and ends what isn't to run. */
  connectAll(options?: ReconcileOptions): Promise<void>;
  confinementOverride(connector: ConnectorCatalogEntry): ConfinementOverride | null;
}

/** Of what a server said before its trial failed, the end. */
const maxLoggedCharacters = 1000;
/** They would push the error itself out of that. */
const stackFrames = /^[ \t]+at .*:\d+:\d+\)?\n?/gm;

export function createInstalledRuntime({
  manager,
  ready,
  catalog,
  config,
  env,
}: InstalledRuntimeOptions): InstalledRuntime {
  let installed: readonly InstalledConnector[] = [];
  const installedConnectors = () => installed.map(({ connector }) => connector);
  const composedConnectors = () => applyConnectorConfig([...catalog(), ...installedConnectors()], config());

  async function connectAll(options?: ReconcileOptions): Promise<void> {
    await ready();
    await manager.reconcile(composedConnectors(), options);
  }

  function stateOf(keyId: string): ConnectorConnectionState | undefined {
    const entry = installed.find((entry) => entry.keyId === keyId);
    return manager.state().find(({ connectorId }) => connectorId === entry?.connector.id);
  }

  return {
    installedConnectors,
    composedConnectors,
    connectAll,
    confinementOverride: ({ distribution }) =>
      installed.find(({ keyId }) => keyId === distribution?.keyId)?.confinementOverride ?? null,

    async healthCheck(connector) {
      const trial = createMcpConnectionManager({ catalog: [connector], env });
      try {
        await trial.connectAll();
        const [state] = trial.state();
        if (state?.status === "connected") return;
        const reason = state?.error || "MCPB server failed its isolated health check";
        const logged = state?.errorDetail?.replace(stackFrames, "").slice(-maxLoggedCharacters);
        throw startFailed(logged ? `${reason}\n${logged}` : reason);
      } finally {
        await trial.disposeAll();
      }
    },

    async activate(entries, { keyId, allowBlocked = false } = {}) {
      installed = [...entries];
      const own = entries.find((entry) => entry.keyId === keyId);
      await connectAll({ atomic: own !== undefined, waitFor: own ? [own.connector.id] : [] });
      if (!own || allowBlocked) return;
      const state = stateOf(own.keyId);
      if (state?.status !== "connected") {
        throw startFailed(state?.error || "MCPB server failed its health check");
      }
    },

    async deactivate(keyId) {
      installed = installed.filter((entry) => entry.keyId !== keyId);
      await connectAll({ atomic: true, waitFor: [] });
    },

    health: (keyId) => healthOfConnection(stateOf(keyId)),
  };
}

const startFailed = (message: string) => new DistributionError("runtime-start-failed", message);
