/** Brings what all catalogs list into one snapshot. A catalog that can't be read keeps what it listed before. */
import { setImmediate as nextTurn } from "node:timers/promises";
import type {
  CatalogPackage,
  CatalogSnapshot,
  CatalogSource,
  CatalogSourceState,
  SyncFailure,
} from "../../../common/connectors/distribution.ts";
import { deepFreeze } from "../../../common/records.ts";
import { codeOf, DistributionError } from "./keys/distributionError.ts";
import { type ReleaseSource, toCatalogPackage } from "./sources/catalogSource.ts";
import type { CatalogSnapshotCache } from "./stores/catalogSnapshotCache.ts";

/**
 * Both can be filled: a snapshot is published even if some catalogs failed.
 */
export interface SyncResult {
  snapshot: CatalogSnapshot;
  failures: SyncFailure[];
}

type SnapshotCache = Pick<CatalogSnapshotCache, "read" | "publish">;

/** Publishes the new snapshot; throws "sync-failed" when no catalog could be read. */
export async function publishListings(
  listed: readonly Listing[],
  current: CatalogSnapshot,
  { cache, now }: { cache: SnapshotCache; now: () => number },
): Promise<SyncResult> {
  const cached = await cache.read();
  // The cache can be ahead of the snapshot in memory. With 7 stored and 5 current, stale packages
  // come from 7 and the new snapshot becomes 8.
  const base = cached && cached.generation > current.generation ? cached : current;
  const publishedAt = new Date(now()).toISOString();
  const states: CatalogSourceState[] = [];
  const packages: CatalogPackage[] = [];
  const failures: SyncFailure[] = [];
  for (const { source, found, rejectedRecords, error } of listed) {
    // An empty list is a success too: the catalog is then fresh, and its former packages go.
    if (found) {
      const warning = { code: "invalid-records", count: rejectedRecords } as const;
      states.push({
        ...source,
        status: "fresh",
        syncedAt: publishedAt,
        ...(rejectedRecords > 0 && { warning }),
      });
      packages.push(...found);
      continue;
    }
    const code = codeOf(error, "unreachable");
    failures.push({ code, sourceId: source.id });
    const before = base.sources.find(({ id }) => id === source.id);
    // Having been read once is enough. As syncedAt is carried along below, a catalog stays stale
    // through repeated failures, with the time of its last success.
    const isStale = Boolean(before?.syncedAt);
    if (isStale) packages.push(...base.packages.filter(({ key }) => key.sourceId === source.id));
    states.push({
      ...source,
      status: isStale ? "stale" : "unavailable",
      syncedAt: before?.syncedAt ?? null,
      error: { code },
    });
  }
  // Throwing before anything is published leaves the cache as it was. With no catalogs at all
  // there is no failure, and an empty snapshot is published.
  if (failures.length > 0 && failures.length === listed.length) {
    const message = "Catalog sync failed; the previous snapshot was retained";
    throw new DistributionError("sync-failed", message, { failures });
  }
  const next = { schemaVersion: 1, publishedAt, sources: states, packages } as const;
  return { snapshot: await publish({ ...next, generation: base.generation + 1 }, cache), failures };
}

/** The snapshot without one of its catalogs. */
export async function dropSourceFromSnapshot(
  current: CatalogSnapshot,
  sourceId: string,
  { cache, now }: { cache: SnapshotCache; now: () => number },
): Promise<CatalogSnapshot> {
  // A function, because publish may have to apply it again to a newer stored snapshot.
  const without = (snapshot: CatalogSnapshot): CatalogSnapshot => ({
    ...snapshot,
    sources: snapshot.sources.filter(({ id }) => id !== sourceId),
    packages: snapshot.packages.filter(({ key }) => key.sourceId !== sourceId),
  });
  const left = without(current);
  // Below generation 1 there is nothing published to replace.
  if (current.generation < 1) return left;
  const next = { ...left, generation: current.generation + 1, publishedAt: new Date(now()).toISOString() };
  // A failure costs nothing: the next sync publishes without it.
  return publish(next, cache, without).catch(() => deepFreeze(left));
}

/** Another program may have published meanwhile: then once more, above its generation. */
async function publish(
  snapshot: CatalogSnapshot,
  cache: SnapshotCache,
  adopt?: (stored: CatalogSnapshot) => CatalogSnapshot,
): Promise<CatalogSnapshot> {
  try {
    await cache.publish(deepFreeze(snapshot));
    return snapshot;
  } catch (error) {
    // Only a lost race is worth a second attempt; other errors go to the caller.
    if (codeOf(error, "") !== "stale-snapshot") throw error;
    const stored = await cache.read();
    // Above both: with 6 refused and 9 stored, the next is 10.
    const generation = Math.max(snapshot.generation, stored?.generation ?? 0) + 1;
    // Without adopt, this snapshot's own content replaces the stored one. With it, the stored
    // content wins, less the dropped catalog, so what the other program published is kept. The
    // generation must come last, as the adopted snapshot brings its older one.
    const next = { ...snapshot, ...(stored && adopt?.(stored)), generation };
    // Adopting has overwritten the time with the stored one, so it is put back, before the freeze.
    next.publishedAt = snapshot.publishedAt;
    // There is no third attempt: a second refusal is thrown.
    await cache.publish(deepFreeze(next));
    return next;
  }
}

/**
 * Either found or error tells the outcome; publishListings looks at found first.
 */
export interface Listing {
  source: CatalogSource;
  found?: CatalogPackage[];
  rejectedRecords: number;
  error?: unknown;
}

/** Never fails: what went wrong stands in the listing. */
export async function readListing(releases: ReleaseSource): Promise<Listing> {
  const source = releases.describe();
  try {
    const { releases: listed, rejectedRecords } = await releases.list();
    const found: CatalogPackage[] = [];
    for (const release of listed) {
      // Frozen because later snapshots carry the same package objects on when a catalog turns
      // stale.
      found.push(deepFreeze(toCatalogPackage(release, source)));
      // All else has its turn between the thousands that a registry can list.
      if (found.length % 500 === 0) await nextTurn();
    }
    // One repeated keyId fails the whole catalog, which then keeps its earlier packages. Three
    // packages with two distinct identities give 2 against 3.
    if (new Set(found.map(({ keyId }) => keyId)).size === found.length) {
      return { source, found, rejectedRecords };
    }
    const message = `Catalog source ${source.id} returned duplicate package identities`;
    throw new DistributionError("invalid-schema", message, { sourceId: source.id });
  } catch (error) {
    return { source, rejectedRecords: 0, error };
  }
}
