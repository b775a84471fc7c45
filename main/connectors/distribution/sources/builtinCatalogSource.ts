/** The program's own catalog of connectors as one of the catalogs. */
import type { ConnectorCatalogEntry } from "../../../../common/connectors/connectorEntry.ts";
import type { CatalogRelease, CatalogSource } from "../../../../common/connectors/distribution.ts";
import { isRecord, trimmed } from "../../../../common/records.ts";
import { DistributionError } from "../keys/distributionError.ts";
import { stripSecretFields } from "../keys/secretNames.ts";
import type { ListedReleases, ReleaseSource } from "./catalogSource.ts";
import { parseRegistryPackage } from "./registryServer.ts";

export class BuiltinCatalogSource implements ReleaseSource {
  readonly #catalog: readonly ConnectorCatalogEntry[];

  constructor(catalog: readonly ConnectorCatalogEntry[]) {
    this.#catalog = catalog;
  }

  describe(): CatalogSource {
    return { id: "mivo", label: "Mivo", type: "builtin" };
  }

  /**
   * One bad entry fails the whole list: builtinEntryToRelease throws and nothing here catches it.
   * A list that does come back therefore always reports 0 rejected records.
   */
  async list(): Promise<ListedReleases> {
    return { releases: this.#catalog.map(builtinEntryToRelease), rejectedRecords: 0 };
  }
}

/** Keyed by the names of tools, which may look secret and aren't. */
export const capabilityFields = ["mcpCapabilityManifest", "mcpCapabilityBindings", "mcpRuntime"] as const;

function builtinEntryToRelease(entry: ConnectorCatalogEntry): CatalogRelease {
  const [id, summary] = [trimmed(entry.id), trimmed(entry.summary)];
  if (!id || !summary) {
    throw new DistributionError("invalid-schema", "Built-in dependency metadata is invalid");
  }
  // A missing list counts as empty. The default doesn't apply to null, which the next check
  // refuses.
  const { packages = [] } = entry;
  if (!Array.isArray(packages)) {
    throw new DistributionError("invalid-schema", "Built-in dependency packages are invalid");
  }
  // A capability field that is missing or holds no record isn't put back below.
  const capabilities = capabilityFields.filter((field) => isRecord(entry[field]));
  // The order of the two spreads in details matters. stripSecretFields goes over the entire entry
  // first, then the capability fields are written over its result as they stood in the entry,
  // because a tool's name used as a key could pass for a secret. They are cloned so that the
  // release doesn't share nested objects with the catalog.
  return {
    kind: trimmed(entry.kind) || "dependency",
    name: id,
    title: trimmed(entry.title) || id,
    description: summary,
    version: trimmed(entry.version) || "builtin",
    packages: packages.map(parseRegistryPackage),
    remotes: [],
    details: {
      ...stripSecretFields(entry),
      ...structuredClone(Object.fromEntries(capabilities.map((field) => [field, entry[field]]))),
    },
  };
}
