/** The catalogs of tools of others, and the connectors that were installed from them. */
import { join } from "node:path";
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { trimmed } from "../../../common/records.ts";
import { McpbArtifactAdapter } from "../../connectors/distribution/bundles/mcpbArtifactAdapter.ts";
import type { DistributionRuntime } from "../../connectors/distribution/distributionRuntime.ts";
import { codeOf } from "../../connectors/distribution/keys/distributionError.ts";
import { BuiltinCatalogSource } from "../../connectors/distribution/sources/builtinCatalogSource.ts";
import { GenericRegistrySource } from "../../connectors/distribution/sources/genericRegistrySource.ts";
import { CatalogSnapshotCache } from "../../connectors/distribution/stores/catalogSnapshotCache.ts";
import { CatalogSourceStore } from "../../connectors/distribution/stores/catalogSourceStore.ts";
import { InstallationStore } from "../../connectors/distribution/stores/installationStore.ts";
import { ToolDistribution } from "../../connectors/distribution/toolDistribution.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import { registerCatalogIpc } from "./catalogHandlers.ts";

export interface DistributionOptions {
  settings: SettingsArea;
  runtime: DistributionRuntime;
  catalog: readonly ConnectorCatalogEntry[];
}

export function startDistribution(
  { shell, env, home, userDataDir, writeLog, pages }: Program,
  { settings, runtime, catalog }: DistributionOptions,
): ToolDistribution {
  const folder = join(userDataDir, "tool-distribution");
  const { platform, scriptRuntime } = shell.app;
  const toolDistribution = new ToolDistribution({
    sources: [new BuiltinCatalogSource(catalog)],
    cache: new CatalogSnapshotCache(env.MORVANE_MIVO_CATALOG_CACHE || join(folder, "catalog.json")),
    sourceStore: new CatalogSourceStore(env.MORVANE_MIVO_CATALOG_SOURCES || join(folder, "sources.json")),
    sourceFactory: ({ id, label, url }) => new GenericRegistrySource({ id, label, baseUrl: url }),
    installationStore: new InstallationStore(
      env.MORVANE_MIVO_INSTALLATIONS || join(folder, "installations.json"),
    ),
    artifactAdapter: new McpbArtifactAdapter({
      root: env.MORVANE_MIVO_MCPB_DIR || join(folder, "mcpb"),
      platform,
      home,
      processExecPath: scriptRuntime,
    }),
    runtime,
  });
  registerCatalogIpc(pages, {
    distribution: toolDistribution,
    warn: writeLog,
    confinementGrantor() {
      const { account, installId } = settings.store.load();
      const { email, name } = account ?? {};
      return trimmed(email) || trimmed(name) || `local operator (${installId || "this device"})`;
    },
  });
  toolDistribution
    .sync()
    .catch((error) => writeLog(`morvane-mivo: catalog sync failed: ${codeOf(error, "sync-failed")}`));
  return toolDistribution;
}
