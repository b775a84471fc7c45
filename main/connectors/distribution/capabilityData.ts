/** What the program's own catalog knows of the tools of a bundle goes with it into its installation. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { CapabilityData, CatalogPackage } from "../../../common/connectors/distribution.ts";
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import { reviewedNetworkPolicy } from "../launch/reviewedDomains.ts";
import { capabilityFields } from "./sources/builtinCatalogSource.ts";

/** Catalogs of others can't say what their tools may do. */
export function builtinCapabilityData({ source, details = {} }: CatalogPackage): CapabilityData {
  // With the empty result, applyCapabilityData leaves the connector's network setting as it is.
  return source.type === "builtin" ? capabilityDataOf(details) : {};
}

/**
 * Keeps just the known fields that hold a record and drops the rest silently. The clone shares
 * nothing with the catalog's own objects, so changing one leaves the other alone.
 */
export function capabilityDataOf(record: CapabilityData | UnknownRecord): CapabilityData {
  const fields = record as UnknownRecord;
  const given = capabilityFields.filter((field) => isRecord(fields[field]));
  return structuredClone(Object.fromEntries(given.map((field) => [field, fields[field]])));
}

/**
 * Returns a new connector, in which the fields of data win over those of the same name.
 */
export function applyCapabilityData(
  connector: ConnectorCatalogEntry,
  data: CapabilityData,
): ConnectorCatalogEntry {
  const { run } = connector;
  if (!run?.confinement || !isNetworkReviewed(data)) return { ...connector, ...data };
  // The plan allows the network; a reviewed policy with at least one domain turns that off here
  // and drops any networkBroker.
  const { networkBroker: _, ...confinement } = run.confinement;
  return { ...connector, run: { ...run, confinement: { ...confinement, network: false } }, ...data };
}

function isNetworkReviewed({ mcpCapabilityManifest: manifest }: CapabilityData): boolean {
  try {
    return manifest !== undefined && reviewedNetworkPolicy(manifest).domains.length > 0;
  } catch {
    // A manifest whose policy can't be worked out counts as not reviewed.
    return false;
  }
}
