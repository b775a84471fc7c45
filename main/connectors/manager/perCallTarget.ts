/** Starts a confined server of its own for each call of a connector that keeps no state. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ConfinementOverride } from "../../../common/connectors/connectorState.ts";
import { errorText } from "../../../common/records.ts";
import type { CapabilityProvision } from "../../../common/tools/capability.ts";
import type { LaunchRequest } from "../../safety/confinement/confinementBackend.ts";
import { provisionFromEnforcement } from "../../safety/contracts/provisions.ts";
import type { PerCallTarget } from "../calls/callRuntime.ts";
import type { McpClient } from "../clients/mcpClient.ts";
import {
  confineConnector,
  disposeQuietly,
  type LaunchSurroundings,
  type PreparedLaunch,
} from "../launch/prepareLaunch.ts";

export interface PerCallTargetOptions {
  connector: ConnectorCatalogEntry;
  launch: LaunchRequest;
  override: ConfinementOverride | null;
  surroundings: LaunchSurroundings;
  makeClient(launch: LaunchRequest): McpClient;
}

/**
 * Each plan is a launch of its own: the server is confined and its client made at once, but the
 * process starts only in execute. Whoever holds the plan must call dispose, as nothing here stops
 * the client or ends the network broker after a call, even one that failed.
 */
export function createPerCallTarget(options: PerCallTargetOptions): PerCallTarget {
  const { connector, launch, override, surroundings, makeClient } = options;
  return {
    async plan({ provision }) {
      const prepared = await confineConnector(connector, launch, override, surroundings).catch((error) => {
        // Only errors whose text begins with "network broker required" get the "per-call" prefix;
        // all others go on unchanged.
        const message = errorText(error);
        throw message.startsWith("network broker required") ? new Error(`per-call ${message}`) : error;
      });
      let client: McpClient;
      try {
        client = makeClient(prepared.launch);
      } catch (error) {
        // Without a client no plan is returned, so the caller has no dispose to call, and the
        // broker would stay open.
        await disposeQuietly(prepared.networkBrokerDispose);
        throw error;
      }
      return {
        provision: enforcedProvision(provision, prepared),
        async execute({ name, args, ...callOptions }) {
          await client.start();
          const tools = await client.listTools();
          // The name is checked against what this fresh server lists, so an unlisted tool fails
          // here and is never called.
          if (!tools.some((tool) => tool.name === name)) {
            throw new Error(`per-call-tool-not-discovered: ${name}`);
          }
          return client.callTool(name, args, callOptions);
        },
        async dispose() {
          // The client stops before its broker ends, and the broker ends even when stopping
          // throws.
          try {
            await client.stop();
          } finally {
            await prepared.networkBrokerDispose?.();
          }
        },
      };
    },
  };
}

/** What was reviewed, less whatever this launch isn't really held to. */
function enforcedProvision(
  reviewed: CapabilityProvision,
  { confinement }: PreparedLaunch,
): CapabilityProvision {
  const enforced = provisionFromEnforcement(confinement);
  // Claims about files hold only if the launch is bound to the contract's roots. Otherwise
  // confinement and filesystem both become "none".
  const holdsRoots = enforced.confinement === "contract-roots";
  // The roots are taken out first, or spreading the rest would carry them into a launch that isn't
  // held to them.
  const { filesystemRoots, ...others } = reviewed;
  return {
    ...others,
    backend: enforced.backend,
    confinement: holdsRoots ? reviewed.confinement : "none",
    filesystem: holdsRoots ? reviewed.filesystem : "none",
    network: enforced.network === "denied" ? "denied" : reviewed.network,
    ...(holdsRoots && filesystemRoots && { filesystemRoots }),
    process: enforced.process === false ? false : reviewed.process,
    reason: `per-call ${enforced.backend}: ${enforced.reason || "enforced reviewed policy"}`,
  };
}
