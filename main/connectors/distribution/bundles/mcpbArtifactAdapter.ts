/**
 * Brings bundles from the web onto the disk, each checked against the digest that the catalog names, and checks them
 * again before each start. It runs nothing.
 */
import { createHash, randomUUID } from "node:crypto";
import { mkdir, readdir, rename, rm, rmdir, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import type { InstallationRecord, PackageDescriptor } from "../../../../common/connectors/distribution.ts";
import { DistributionError } from "../keys/distributionError.ts";
import { archiveName, bundleContentDigest, digestOf, fileDigest, isStrictlyInside } from "./bundleFiles.ts";
import { bundleForMachine } from "./bundleForMachine.ts";
import { downloadArtifact } from "./downloadArtifact.ts";
import { extractBundle } from "./extractBundle.ts";
import { type BundleMachine, type McpbLaunchPlan, planBundleLaunch } from "./planBundleLaunch.ts";

export interface McpbArtifactAdapterOptions extends BundleMachine {
  /** The folder of all bundles. */
  root: string;
  /** The processor. */
  arch?: string;
  fetch?: typeof globalThis.fetch;
  /** For a whole download. */
  fetchTimeoutMs?: number;
}

export interface InstallableDescriptor extends PackageDescriptor {
  fileSha256: string;
}

export interface BundleRequest {
  descriptor: InstallableDescriptor;
  digest: string;
  version: string;
  keyId: string;
  title: string;
}

interface BundleContent extends McpbLaunchPlan {
  digest: string;
  contentDigest: string;
  contentFiles: string[];
}

export interface StagedBundle extends BundleContent, Pick<BundleRequest, "version" | "keyId" | "title"> {
  stagingPath: string;
}

export interface InstalledBundle extends BundleContent {
  path: string;
}

type StoredBundle = Pick<
  InstallationRecord,
  "path" | "digest" | "contentDigest" | "contentFiles" | "manifest" | "keyId" | "title"
>;

const stagingPrefix = ".staging-";
/** Whatever is being installed is done with it by then. */
const leftoverAgeMs = 3_600_000;

export class McpbArtifactAdapter {
  readonly #options: Required<McpbArtifactAdapterOptions>;

  constructor({ root, ...options }: McpbArtifactAdapterOptions) {
    this.#options = {
      fetch: globalThis.fetch,
      fetchTimeoutMs: 120_000,
      arch: process.arch,
      root: resolve(root),
      ...options,
    };
  }

  /** Whether a package is a bundle whose bytes the catalog pins. */
  supports(descriptor: PackageDescriptor): descriptor is InstallableDescriptor {
    const { registryType, transport, identifier, fileSha256 } = descriptor;
    const isBundle = registryType.toLowerCase() === "mcpb" && transport.type === "stdio";
    return isBundle && identifier !== "" && Boolean(fileSha256);
  }

  /** The bundle of a release that can be installed here. */
  bundleOf(packages: readonly PackageDescriptor[]): InstallableDescriptor | undefined {
    const bundles = packages.filter((descriptor) => this.supports(descriptor));
    return bundleForMachine(bundles, this.#options);
  }

  /** Downloads and unpacks a bundle beside the installed ones. A failure leaves nothing behind. */
  async stage({ descriptor, digest, version, keyId, title }: BundleRequest): Promise<StagedBundle> {
    if (!this.supports(descriptor) || !/^[0-9a-f]{64}$/.test(digest)) {
      const message = "This catalog entry has no digest-pinned MCPB package";
      throw new DistributionError("unsupported-artifact", message);
    }
    const { root, fetch, fetchTimeoutMs } = this.#options;
    const archive = await downloadArtifact(descriptor.identifier, { fetch, timeoutMs: fetchTimeoutMs });
    if ((await digestOf(archive)) !== digest) {
      throw broken("The downloaded MCPB digest does not match the catalog pin");
    }
    const stagingPath = join(root, `${stagingPrefix}${randomUUID()}`);
    try {
      await mkdir(stagingPath, { recursive: true, mode: 0o700 });
      const contentFiles = await extractBundle(archive, stagingPath);
      const contentDigest = await bundleContentDigest(stagingPath, contentFiles);
      await writeFile(join(stagingPath, archiveName), archive, { mode: 0o600 });
      const expected = { keyId, title, version, contentDigest, contentFiles };
      const plan = await planBundleLaunch(stagingPath, expected, this.#options);
      return { ...expected, ...plan, digest, stagingPath };
    } catch (error) {
      await this.discard(stagingPath);
      throw error;
    }
  }

  /** Moves a staged bundle to its place. An earlier copy there is used as long as it is whole. */
  async finalize(staged: StagedBundle): Promise<InstalledBundle> {
    const { stagingPath, digest, keyId } = staged;
    const { root } = this.#options;
    if (!isStrictlyInside(root, stagingPath) || !basename(stagingPath).startsWith(stagingPrefix)) {
      throw broken("The MCPB staging paths are invalid");
    }
    const path = this.#installedPath(keyId, digest);
    const earlier = await this.#reuse(path, staged);
    if (!earlier) {
      await mkdir(dirname(path), { recursive: true, mode: 0o700 });
      await rename(stagingPath, path);
    }
    try {
      const plan = earlier ?? (await planBundleLaunch(path, staged, this.#options));
      const { contentDigest, contentFiles } = staged;
      return { ...plan, path, digest, contentDigest, contentFiles };
    } catch (error) {
      await this.discard(path);
      throw error;
    }
  }

  /** Null when there is no copy, or none to be trusted, which goes then. */
  async #reuse(path: string, staged: StagedBundle): Promise<McpbLaunchPlan | null> {
    if (!(await stat(path).catch(() => null))) return null;
    try {
      const plan = await this.#checked(path, staged);
      await this.discard(staged.stagingPath);
      return plan;
    } catch (error) {
      const isDamaged = error instanceof DistributionError && error.code === "integrity-failed";
      await this.discard(isDamaged ? path : staged.stagingPath);
      if (isDamaged) return null;
      throw error;
    }
  }

  /** Throws "integrity-failed" unless an installed bundle is as it was when it was reviewed. */
  async restore(installation: StoredBundle, { resetRuntime = false } = {}): Promise<McpbLaunchPlan> {
    const { path, digest, manifest } = installation;
    if (!isStrictlyInside(this.#options.root, path) || basename(path) !== digest) {
      throw broken("The MCPB installation path is invalid");
    }
    // The catalog may number its releases otherwise.
    return this.#checked(path, { ...installation, version: manifest.version, resetRuntime });
  }

  async #checked(
    path: string,
    expected: Parameters<typeof planBundleLaunch>[1] & { digest: string },
  ): Promise<McpbLaunchPlan> {
    const found = await fileDigest(join(path, archiveName)).catch(() => null);
    if (found === null) throw broken("The installed MCPB bundle bytes are missing or unreadable");
    if (found !== expected.digest) throw broken("Installed MCPB bytes no longer match the verified digest");
    return planBundleLaunch(path, expected, this.#options);
  }

  async discard(path: string): Promise<void> {
    if (!isStrictlyInside(this.#options.root, path)) {
      throw new Error("refusing to remove outside artifact staging");
    }
    await rm(path, { recursive: true, force: true, maxRetries: 3 });
    // The folder of its package goes with its last bundle.
    if (dirname(path) !== this.#options.root) await rmdir(dirname(path)).catch(() => {});
  }

  /** Removes what installations that were cut off have left, but for the bundles in use. */
  async sweep(inUse: readonly string[]): Promise<void> {
    const { root } = this.#options;
    const foldersIn = (folder: string) =>
      readdir(folder).then(
        (names) => names.map((name) => join(folder, name)),
        () => [],
      );
    const top = await foldersIn(root);
    const isStaging = (path: string) => basename(path).startsWith(stagingPrefix);
    const installed = await Promise.all(top.filter((path) => !isStaging(path)).map(foldersIn));
    for (const path of [...top.filter(isStaging), ...installed.flat()]) {
      const changedAt = (await stat(path).catch(() => null))?.mtimeMs ?? Date.now();
      if (!inUse.includes(path) && Date.now() - changedAt > leftoverAgeMs) await this.discard(path);
    }
  }

  #installedPath(keyId: string, digest: string): string {
    const name = createHash("sha256").update(keyId).digest("hex").slice(0, 32);
    return join(this.#options.root, name, digest);
  }
}

const broken = (message: string) => new DistributionError("integrity-failed", message);
