/** Installs a bundle and removes it again, without a program around; also as a process of its own, to be killed. */
import { join } from "node:path";
import { McpbArtifactAdapter } from "../main/connectors/distribution/bundles/mcpbArtifactAdapter.ts";
import type { DistributionRuntime } from "../main/connectors/distribution/distributionRuntime.ts";
import { GenericRegistrySource } from "../main/connectors/distribution/sources/genericRegistrySource.ts";
import { CatalogSnapshotCache } from "../main/connectors/distribution/stores/catalogSnapshotCache.ts";
import { CatalogSourceStore } from "../main/connectors/distribution/stores/catalogSourceStore.ts";
import { InstallationStore } from "../main/connectors/distribution/stores/installationStore.ts";
import { ToolDistribution } from "../main/connectors/distribution/toolDistribution.ts";

/** A distribution whose connectors all come up without being started, as far as `runtime` doesn't say otherwise. */
export function distributionIn(folder: string, runtime: Partial<DistributionRuntime> = {}) {
  return new ToolDistribution({
    sources: [],
    cache: new CatalogSnapshotCache(join(folder, "catalog.json")),
    sourceStore: new CatalogSourceStore(join(folder, "sources.json")),
    sourceFactory: ({ id, label, url }) => new GenericRegistrySource({ id, label, baseUrl: url }),
    installationStore: new InstallationStore(join(folder, "installations.json")),
    artifactAdapter: new McpbArtifactAdapter({
      root: join(folder, "mcpb"),
      platform: "linux",
      home: "/home/me",
      processExecPath: process.execPath,
    }),
    runtime: {
      healthCheck: async () => {},
      activate: async () => {},
      deactivate: async () => {},
      health: () => ({ state: "ok" }),
      ...runtime,
    },
  });
}

/** The reviewed way, for the first package that can be installed. */
export async function installFirst(distribution: ToolDistribution) {
  const { packages } = await distribution.list();
  const ref = packages.find(({ availability }) => availability.state === "available")?.key;
  return distribution.apply(await distribution.plan({ kind: "install", ref }));
}

export async function removeFirst(distribution: ToolDistribution) {
  const [installation] = (await distribution.list()).installations;
  return distribution.apply(await distribution.plan({ kind: "remove", ref: installation?.key }));
}
