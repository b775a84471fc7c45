/** The local catalog of tools of others, and what the user installs from it. Changes run one after another. */
import type {
  AppliedChange,
  CatalogPackage,
  CatalogSnapshot,
  CatalogView,
  InstallProposal,
  ListedPackage,
  SyncFailure,
} from "../../../common/connectors/distribution.ts";
import { recordOf, trimmed } from "../../../common/records.ts";
import { WorkQueues } from "../../core/files/workQueues.ts";
import type { InstallableDescriptor, McpbArtifactAdapter } from "./bundles/mcpbArtifactAdapter.ts";
import { dropSourceFromSnapshot, publishListings, readListing } from "./catalogSync.ts";
import type { DistributionRuntime } from "./distributionRuntime.ts";
import { Installations } from "./installations.ts";
import { codeOf, DistributionError } from "./keys/distributionError.ts";
import { packageKeyId } from "./keys/packageKey.ts";
import type { ReleaseSource } from "./sources/catalogSource.ts";
import type { ConfiguredSource } from "./sources/sourceConfig.ts";
import type { CatalogSnapshotCache } from "./stores/catalogSnapshotCache.ts";
import type { CatalogSourceStore } from "./stores/catalogSourceStore.ts";
import type { InstallationStore } from "./stores/installationStore.ts";

export interface ToolDistributionOptions {
  /** Those that are always there. */
  sources: readonly ReleaseSource[];
  cache: CatalogSnapshotCache;
  sourceStore: CatalogSourceStore;
  /**
   * Called twice for each source in a sync. It must describe itself by the same ID both times, or
   * its listing is dropped like that of a removed source.
   */
  sourceFactory(source: ConfiguredSource): ReleaseSource;
  installationStore: InstallationStore;
  artifactAdapter: McpbArtifactAdapter;
  runtime: DistributionRuntime;
  now?: () => number;
}

/** Of each text of a package: a registry may send as much as it likes. */
const maxShownCharacters = 1000;

/**
 * Work goes through two queues. "change" takes the start, every plan and change, and the
 * publishing of a sync; "sync" takes whole syncs, which enter "change" only for moments. Work in
 * "change" must not await `sync()`, which itself waits for that queue: neither would end. The
 * snapshot is replaced as a whole and not edited.
 */
export class ToolDistribution {
  readonly #options: Required<ToolDistributionOptions>;
  readonly #installations: Installations;
  readonly #queue = new WorkQueues();
  readonly #started: Promise<void>;
  /** The last sync that was asked for, as long as no change was asked for after it. */
  #sync: Promise<SyncFailure[]> | null = null;
  /**
   * Stays empty when the store can't be read; a sync then covers the fixed sources alone.
   */
  #configuredSources: readonly ConfiguredSource[] = [];
  /** Frozen, so that everybody may hold it: a registry can list thousands of servers. */
  #snapshot: CatalogSnapshot = {
    schemaVersion: 1,
    generation: 0,
    publishedAt: null,
    sources: [],
    packages: [],
  };
  /**
   * Made from the snapshot once, in `#adopt`, so that a query needn't cut the texts again. The
   * search sees the cut texts: a word after the first 1000 characters of a description isn't
   * found.
   */
  #listed: readonly ListedPackage[] = [];
  #sourceStoreError: { code: string } | null = null;

  constructor({ now = Date.now, ...options }: ToolDistributionOptions) {
    this.#options = { ...options, now };
    this.#installations = new Installations({
      store: options.installationStore,
      adapter: options.artifactAdapter,
      runtime: options.runtime,
      // Looks into the snapshot at the time of the call, not the empty one of now.
      findInstallable: (key) => this.#findInstallable(key),
      now,
    });
    // Queued before anything else can be, so every change finds the stores loaded.
    this.#started = this.#queue.run("change", () => this.#start());
  }

  async #start(): Promise<void> {
    // What is installed doesn't wait for a large catalog.
    await Promise.all([this.#installations.start(), this.#loadCatalogs()]);
  }

  /**
   * The cached catalog is adopted first, so it is listed even when the sources can't be read. That
   * error is kept for `list` instead of failing the start.
   */
  async #loadCatalogs(): Promise<void> {
    const cached = await this.#options.cache.read();
    if (cached) this.#adopt(cached);
    try {
      const configured = this.#options.sourceStore.list();
      // Checked before the sources are taken over: one ID that a fixed source already has refuses
      // them all.
      for (const { id } of configured) this.#refuseOwnId(id);
      this.#configuredSources = configured;
    } catch (error) {
      this.#sourceStoreError = { code: codeOf(error, "source-store-corrupt") };
    }
  }

  /** Reads all catalogs anew. Those that can't be read are told, and keep what they listed. */
  sync(): Promise<SyncFailure[]> {
    // Callers share a sync that is under way, unless a change was asked for since.
    if (this.#sync) return this.#sync;
    const { sources, sourceFactory } = this.#options;
    // A function, because the sources can change between reading and publishing; it is called once
    // for each.
    const all = () => [...sources, ...this.#configuredSources.map(sourceFactory)];
    const sync = this.#queue.run("sync", async () => {
      // It sees all changes that were asked for before.
      await this.#queue.run("change", async () => {});
      // A catalog may take minutes to answer, for which no other change waits.
      const listed = await Promise.all(all().map(readListing));
      return this.#queue.run("change", async () => {
        // A source removed during the reading is missing here, so its listing is left out. One
        // added meanwhile has no listing yet and shows as "not-synced".
        const ids = all().map((source) => source.describe().id);
        const kept = listed.filter(({ source }) => ids.includes(source.id));
        const { snapshot, failures } = await publishListings(kept, this.#snapshot, this.#options);
        this.#adopt(snapshot);
        return failures;
      });
    });
    this.#sync = sync;
    // A change may have cleared the field and a newer sync taken its place, which must not be
    // forgotten with the old one.
    const forget = () => {
      if (this.#sync === sync) this.#sync = null;
    };
    // Handles both outcomes, so that this side chain raises no unhandled rejection. The caller
    // still gets the failure from `sync` itself.
    sync.then(forget, forget);
    return sync;
  }

  /** Reads nothing from the web or the disk. */
  async list(query: unknown = ""): Promise<CatalogView> {
    await this.#started;
    // An empty query matches every package, since each text includes the empty string.
    const wanted = trimmed(query).toLowerCase();
    const { sources, ...snapshot } = this.#snapshot;
    // Sources that were added but are not in a published snapshot yet; they are shown as
    // unavailable.
    const unsynced = this.#configuredSources.filter(({ id }) => !sources.some((source) => source.id === id));
    const errors = [this.#sourceStoreError, this.#installations.installationStoreError].filter(
      (error) => error !== null,
    );
    return {
      ...snapshot,
      sources: [
        ...sources,
        ...unsynced.map((source) => ({
          ...source,
          status: "unavailable" as const,
          syncedAt: null,
          error: { code: "not-synced" },
        })),
      ],
      packages: this.#listed.filter(({ key, title, description }) =>
        [key.name, title, description].some((text) => text.toLowerCase().includes(wanted)),
      ),
      installations: this.#installations.view(),
      ...(errors.length > 0 && { errors }),
    };
  }

  /** As far as they are known now. */
  installations(): CatalogView["installations"] {
    return this.#installations.view();
  }

  /** What an installation or a removal would mean, for the user to review. */
  plan(intent: unknown): Promise<InstallProposal> {
    const { kind, ref } = recordOf(intent);
    return this.#change(async () => {
      // Moves an unreadable installation file aside before planning, since a plan has to be saved
      // in it.
      await this.#installations.recover();
      if (kind === "install") return this.#installations.planInstall(ref);
      if (kind === "remove") return this.#installations.planRemove(ref);
      throw new DistributionError("unsupported-intent", "This distribution action cannot be planned yet");
    });
  }

  /** Carries out a change; installations and removals only by a plan that was reviewed. */
  apply(intent: unknown): Promise<AppliedChange> {
    // A reviewed plan can be passed as it is: its `id` serves when `planId` is undefined. An
    // installation or removal without either ends in "unsupported-intent".
    const { kind, id, planId = id, source, sourceId } = recordOf(intent);
    return this.#change(async () => {
      if (kind === "add-catalog") return { kind, source: this.#addSource(source) };
      if (kind === "remove-catalog") {
        // The ID may come within `source` or as `sourceId`; the former wins.
        return { kind, sourceId: await this.#removeSource(recordOf(source).id ?? sourceId) };
      }
      if (kind === "install" && planId) {
        return { kind, installation: await this.#installations.applyInstall(planId) };
      }
      if (kind === "remove" && planId) return { kind, keyId: await this.#installations.applyRemove(planId) };
      throw new DistributionError("unsupported-intent", "This distribution action is not available yet");
    });
  }

  grantConfinementOverride(keyId: string, grantedBy: string): Promise<AppliedChange> {
    return this.#change(async () => ({
      kind: "grant-confinement-override",
      keyId,
      installation: await this.#installations.setConfinementOverride(keyId, grantedBy),
    }));
  }

  revokeConfinementOverride(keyId: string): Promise<AppliedChange> {
    // The same call as for a grant, but without `grantedBy`, which takes the override back.
    return this.#change(async () => ({
      kind: "revoke-confinement-override",
      keyId,
      installation: await this.#installations.setConfinementOverride(keyId),
    }));
  }

  /**
   * Clears the field at once, not when the work runs. A sync asked for while the change still
   * waits is then a new one, queued behind it, even if the change fails later.
   */
  #change<Result>(work: () => Promise<Result>): Promise<Result> {
    // A sync that is asked for from now on must see the change.
    this.#sync = null;
    return this.#queue.run("change", work);
  }

  #addSource(source: unknown): ConfiguredSource {
    const { sourceStore } = this.#options;
    // Adding a catalog is the point at which an unreadable store is moved aside, because a new one
    // has to be written.
    if (this.#sourceStoreError) {
      sourceStore.recover();
      this.#sourceStoreError = null;
    }
    this.#refuseOwnId(recordOf(source).id);
    const added = sourceStore.add(source);
    // Read back from the store, which may have put the address in another form.
    this.#configuredSources = sourceStore.list();
    return added;
  }

  #refuseOwnId(id: unknown): void {
    if (this.#options.sources.every((source) => source.describe().id !== id)) return;
    throw new DistributionError("duplicate-source", "Catalog source IDs must be unique");
  }

  /** What was installed from it stays. */
  async #removeSource(id: unknown): Promise<string> {
    // Throws for an unknown source before anything here has changed. The returned ID is used from
    // here on, since the store also finds one given in capitals or with blanks around it.
    const sourceId = this.#options.sourceStore.remove(id);
    this.#configuredSources = this.#configuredSources.filter((source) => source.id !== sourceId);
    this.#adopt(await dropSourceFromSnapshot(this.#snapshot, sourceId, this.#options));
    return sourceId;
  }

  /**
   * The one place that sets the snapshot and its list. Nothing is awaited in between, so `list`
   * never sees one without the other.
   */
  #adopt(snapshot: CatalogSnapshot): void {
    const { artifactAdapter } = this.#options;
    this.#snapshot = snapshot;
    // `form` looks at remotes first: a package with both remotes and packages is "remote".
    // `availability` depends on its bundle alone, so such a package can still be installable.
    this.#listed = snapshot.packages.map((offered) => {
      const { key, keyId, source, title, description, version, remotes, packages } = offered;
      return {
        key,
        keyId,
        source,
        title: title.slice(0, maxShownCharacters),
        description: description.slice(0, maxShownCharacters),
        version: version.slice(0, maxShownCharacters),
        form: remotes.length > 0 ? "remote" : packages.length > 0 ? "packaged" : "metadata",
        availability: artifactAdapter.bundleOf(packages)
          ? { state: "available", action: "install", format: "mcpb" }
          : { state: "discoverable", reason: "unsupported-artifact" },
      };
    });
  }

  /**
   * Searches the full snapshot, because the listed form lacks the `packages` in which the bundle
   * is found. An unknown package and one without a usable bundle give different codes.
   */
  #findInstallable(key: unknown): { offered: CatalogPackage; descriptor: InstallableDescriptor } {
    const keyId = packageKeyId(key);
    const offered = this.#snapshot.packages.find((candidate) => candidate.keyId === keyId);
    if (!offered) {
      const message = "That exact source-pinned package is not in the local catalog snapshot";
      throw new DistributionError("package-not-found", message);
    }
    const descriptor = this.#options.artifactAdapter.bundleOf(offered.packages);
    if (descriptor) return { offered, descriptor };
    const message = "This release can install digest-pinned MCPB packages only";
    throw new DistributionError("unsupported-artifact", message);
  }
}
