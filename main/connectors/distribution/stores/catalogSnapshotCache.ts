/** Keeps the local catalog on the disk. Two programs may publish it; what is read is whole or nothing. */
import { mkdirSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import type { CatalogSnapshot } from "../../../../common/connectors/distribution.ts";
import { deepFreeze, errorText, isRecord } from "../../../../common/records.ts";
import { atomicWriteFile } from "../../../core/files/atomicWrite.ts";
import { fileFingerprint } from "../../../core/files/fileFingerprint.ts";
import { acquireFileLock, type FileLock, FileLockBusyError } from "../../../core/files/fileLock.ts";
import { DistributionError } from "../keys/distributionError.ts";
import { parseSnapshotText, snapshotDigest, snapshotText } from "./snapshotText.ts";

const staleLockMs = 60_000;

export class CatalogSnapshotCache {
  readonly #file: string;
  /** What the file held when it was last read or written: a large one takes a while to check. */
  #known: { fingerprint: string | undefined; snapshot: CatalogSnapshot | null } | null = null;

  constructor(file: string) {
    this.#file = file;
  }

  /** Null when there is none, or somebody changed it. */
  async read(): Promise<CatalogSnapshot | null> {
    // Taken before the file is read. If another program replaces the file in between, the content
    // is remembered under the old fingerprint, and the next read looks again. The other way round,
    // old content could stay under a new fingerprint.
    const fingerprint = this.#fingerprint();
    // A null result is remembered as well, so a damaged file isn't checked again until it changes.
    if (!this.#known || this.#known.fingerprint !== fingerprint) {
      this.#known = { fingerprint, snapshot: await this.#readFile() };
    }
    return this.#known.snapshot;
  }

  async #readFile(): Promise<CatalogSnapshot | null> {
    // A file that is missing, can't be read or can't be parsed all gives null.
    const stored = await readFile(this.#file)
      .then(parseSnapshotText)
      .catch(() => null);
    if (!isRecord(stored) || !isRecord(stored.integrity) || !isSnapshot(stored.snapshot)) return null;
    const { algorithm, digest } = stored.integrity;
    // The digest is computed from the snapshot as parsed and must match the stored one.
    if (algorithm !== "sha256" || digest !== (await snapshotDigest(stored.snapshot))) return null;
    // Later reads hand out this same object, so no caller may change it.
    return deepFreeze(stored.snapshot);
  }

  /** Throws "stale-snapshot" when somebody has published the same generation or a later one. */
  async publish(snapshot: CatalogSnapshot): Promise<void> {
    // The lock must be held from before the read until after the write. Otherwise two publishers
    // could both find generation 4 and both write a 5.
    const lock = this.#lock();
    try {
      // Sees what another program has published, because the fingerprint is compared again. A
      // damaged file reads as null, so any generation may replace it.
      const current = await this.read();
      if (current && current.generation >= snapshot.generation) {
        throw new DistributionError("stale-snapshot", "Catalog generation must advance monotonically");
      }
      await atomicWriteFile(this.#file, snapshotText(snapshot));
      // From here on read() gives out the caller's own object, so the caller must leave it
      // unchanged.
      this.#known = { fingerprint: this.#fingerprint(), snapshot };
    } finally {
      lock.release();
    }
  }

  #fingerprint(): string | undefined {
    return fileFingerprint(this.#file)?.fingerprint;
  }

  #lock(): FileLock {
    try {
      // The lock lies beside the file, so its folder has to exist before the first publish.
      mkdirSync(dirname(this.#file), { recursive: true });
      const times = { timeoutMs: 0, staleMs: staleLockMs, reusedPidAfterMs: staleLockMs };
      return acquireFileLock(`${this.#file}.lock`, times);
    } catch (error) {
      const message =
        error instanceof FileLockBusyError
          ? "Another catalog publisher is active"
          : `Could not take the catalog publish lock: ${errorText(error)}`;
      // Both cases have the code "cache-busy", even when the folder couldn't be made; only the
      // message tells them apart.
      throw new DistributionError("cache-busy", message);
    }
  }
}

/**
 * Looks at the outer shape only. The entries of sources and packages aren't examined.
 */
function isSnapshot(value: unknown): value is CatalogSnapshot {
  if (!isRecord(value)) return false;
  const { schemaVersion, generation, publishedAt, sources, packages } = value;
  return (
    schemaVersion === 1 &&
    Number.isInteger(generation) &&
    Number(generation) >= 1 &&
    typeof publishedAt === "string" &&
    Array.isArray(sources) &&
    Array.isArray(packages)
  );
}
