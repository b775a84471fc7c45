/** What runs the installed bundles. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type {
  ConfinementOverride,
  ConnectorConnectionState,
} from "../../../common/connectors/connectorState.ts";
import { applyConnectorConfig } from "../catalog/connectorConfig.ts";
import { createMcpConnectionManager } from "../manager/connectionManager.ts";
import type { ConnectionManager, ConnectionManagerOptions } from "../manager/managerOptions.ts";
import { DistributionError } from "./keys/distributionError.ts";

export interface InstalledConnector {
  keyId: string;
  connector: ConnectorCatalogEntry;
  /** It may run unconfined. */
  confinementOverride?: ConfinementOverride;
}

export interface ActivationFailure {
  keyId: string;
  code: "runtime-start-failed";
  message: string;
}

export interface DistributionRuntime {
  /** Starts a connector apart from all others, and ends it again; throws when it doesn't come up. */
  healthCheck(connector: ConnectorCatalogEntry): Promise<void>;
  /**
   * Makes these the installed connectors that run, and tells which of them don't come up. Throws when the one with the
   * given key doesn't, unless it may stay blocked.
   */
  activate(
    entries: readonly InstalledConnector[],
    options?: { keyId?: string; allowBlocked?: boolean },
  ): Promise<ActivationFailure[]>;
  deactivate(keyId: string): Promise<void>;
}

export interface InstalledRuntimeOptions {
  manager: Pick<ConnectionManager, "reconcile">;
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
  /** Starts what is to run and doesn't, and ends what isn't to run. `atomic`: tells of it once, at the end. */
  connectAll(options?: { atomic?: boolean }): Promise<ConnectorConnectionState[]>;
  confinementOverride(connector: ConnectorCatalogEntry): ConfinementOverride | null;
}

/** Of what a server said before its trial failed, the end. */
const maxLoggedCharacters = 1000;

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

  async function connectAll(options?: { atomic?: boolean }): Promise<ConnectorConnectionState[]> {
    await ready();
    return manager.reconcile(composedConnectors(), options);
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
        const logged = state?.errorDetail?.slice(-maxLoggedCharacters);
        throw startFailed(logged ? `${reason}\n${logged}` : reason);
      } finally {
        await trial.disposeAll();
      }
    },

    async activate(entries, { keyId, allowBlocked = false } = {}) {
      installed = [...entries];
      // At the start, when no key is given, nobody's tools wait for the slowest connector.
      const states = await connectAll({ atomic: keyId !== undefined });
      const failures = entries.flatMap(({ keyId, connector }): ActivationFailure[] => {
        const state = states.find(({ connectorId }) => connectorId === connector.id);
        if (state?.status === "connected") return [];
        const message = state?.error || "MCPB server failed its health check";
        return [{ keyId, code: "runtime-start-failed", message }];
      });
      const own = failures.find((failure) => failure.keyId === keyId);
      if (own && !allowBlocked) throw startFailed(own.message);
      return failures;
    },

    async deactivate(keyId) {
      installed = installed.filter((entry) => entry.keyId !== keyId);
      await connectAll({ atomic: true });
    },
  };
}

const startFailed = (message: string) => new DistributionError("runtime-start-failed", message);
