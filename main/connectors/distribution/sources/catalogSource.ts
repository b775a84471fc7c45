/** What every catalog can be asked, and how what it lists becomes part of the local one. */
import type {
  CatalogPackage,
  CatalogRelease,
  CatalogSource,
  DistributionCode,
} from "../../../../common/connectors/distribution.ts";
import { trimmed } from "../../../../common/records.ts";
import { DistributionError } from "../keys/distributionError.ts";
import { normalizePackageKey, packageKeyId } from "../keys/packageKey.ts";

export interface ReleaseSource {
  describe(): CatalogSource;
  list(): Promise<ListedReleases>;
}

export interface ListedReleases {
  releases: CatalogRelease[];
  /** How many servers it listed that can't be read. */
  rejectedRecords: number;
}

/**
 * The kind and name of the release end up in the key, and a blank title gives way to the name in
 * its normalized form. Whatever else the release holds is passed on as it is.
 */
export function toCatalogPackage(release: CatalogRelease, source: CatalogSource): CatalogPackage {
  const { kind, name, title, ...rest } = release;
  if (!trimmed(release.version)) throw catalogSourceError("invalid-schema", source.id);
  const key = normalizePackageKey({ sourceId: source.id, kind, name });
  // Picked one by one, because a source may describe itself with more: the url of a generic
  // registry doesn't get into its packages.
  const { id, label, type } = source;
  return { key, keyId: packageKeyId(key), source: { id, label, type }, title: title || key.name, ...rest };
}

/**
 * Each text ends the sentence "Catalog source r …". A code that isn't listed here gives "Catalog
 * source r failed".
 */
const failures: Partial<Record<DistributionCode, string>> = {
  "auth-required": "requires authentication",
  forbidden: "denied access",
  unreachable: "is unreachable",
  "http-error": "returned an error",
  "invalid-schema": "returned invalid metadata",
};

export function catalogSourceError(code: DistributionCode, sourceId: string): DistributionError {
  const message = `Catalog source ${sourceId} ${failures[code] ?? "failed"}`;
  return new DistributionError(code, message, { sourceId });
}
