/** Installs bundles that the user has reviewed, removes them, and keeps them running. A failure undoes itself. */
import type {
  CatalogPackage,
  InstallationHealth,
  InstallationRecord,
  InstallProposal,
  PublicInstallation,
} from "../../../common/connectors/distribution.ts";
import { trimmed } from "../../../common/records.ts";
import type { InstallableDescriptor, McpbArtifactAdapter } from "./bundles/mcpbArtifactAdapter.ts";
import { applyCapabilityData, builtinCapabilityData, capabilityDataOf } from "./capabilityData.ts";
import type { DistributionRuntime, InstalledConnector } from "./distributionRuntime.ts";
import { buildInstallPlan, buildRemovePlan, isStillOffered } from "./installPlan.ts";
import { codeOf, DistributionError } from "./keys/distributionError.ts";
import { packageKeyId } from "./keys/packageKey.ts";
import type { InstallationStore } from "./stores/installationStore.ts";

/**
 * What the installations work with; all of it is passed in, the clock included.
 */
export interface InstallationsOptions {
  store: InstallationStore;
  adapter: McpbArtifactAdapter;
  runtime: DistributionRuntime;
  /** Throws unless the catalog offers a bundle under this key. */
  findInstallable(key: unknown): { offered: CatalogPackage; descriptor: InstallableDescriptor };
  /**
   * Milliseconds since the epoch, as #time hands them to Date.
   */
  now: () => number;
}

/**
 * Keeps three things in step: the records in the store, the connectors in the runtime and the list
 * in memory. Changes go through a saved proposal, except for the confinement override. Call start
 * first, since until then nothing counts as installed.
 */
export class Installations {
  readonly #options: InstallationsOptions;
  /**
   * What counts as installed. The array is replaced and never changed in place, and only after
   * store and runtime have accepted a change, so a failed operation can still rebuild the former
   * state from it.
   */
  #records: readonly InstallationRecord[] = [];
  /** What is wrong with the files of an installation, by its key. */
  readonly #damages = new Map<string, InstallationHealth>();
  /** Why the stored installations couldn't be read. */
  installationStoreError: { code: string } | null = null;

  constructor(options: InstallationsOptions) {
    this.#options = options;
  }

  /** Reads what is installed, and starts it. */
  async start(): Promise<void> {
    const { store, adapter, runtime } = this.#options;
    // Damages of an earlier start would otherwise outlive the records they belong to.
    this.#damages.clear();
    try {
      this.#records = store.list();
      this.installationStoreError = null;
    } catch (error) {
      // With an unreadable store nothing is installed as far as callers can see, and the return
      // below comes before the sweep, which would otherwise be told that no path is in use.
      this.#records = [];
      this.installationStoreError = { code: codeOf(error, "installation-store-corrupt") };
      return;
    }
    // The sweep gets the paths of all records, damaged ones included. Its failure doesn't keep the
    // connectors from starting.
    await adapter.sweep(this.#records.map(({ path }) => path)).catch(() => {});
    const entries = await this.#restoreConnectors(this.#records, { resetRuntime: true });
    // Whoever starts all connectors tells what keeps them from it.
    if (entries.length > 0) await runtime.activate(entries).catch(() => {});
  }

  view(): (PublicInstallation & { health: InstallationHealth })[] {
    // A noted damage goes before the runtime's answer, because a damaged installation is never
    // handed to the runtime, which thus can't tell what is wrong with it.
    return this.#records.map((record) => ({
      ...publicInstallation(record),
      health: this.#damages.get(record.keyId) ?? this.#options.runtime.health(record.keyId),
    }));
  }

  /** After the stored installations couldn't be read: reads them again, or begins anew where they are beyond reading. */
  async recover(): Promise<void> {
    // Does nothing unless the last start failed to read the store, so a readable store is left
    // alone.
    if (!this.installationStoreError) return;
    this.#options.store.recover();
    await this.start();
  }

  planInstall(key: unknown): InstallProposal {
    const { store, findInstallable } = this.#options;
    const { offered, descriptor } = findInstallable(key);
    // Checked before the proposal is saved, and again in applyInstall, as the tool may get
    // installed between the two.
    if (this.#recordOf(offered.keyId)) {
      const message = "Remove the installed release before installing another; updates are not supported yet";
      throw new DistributionError("already-installed", message);
    }
    return store.saveProposal(buildInstallPlan(offered, descriptor, this.#time()));
  }

  /**
   * The key is normalized first, so another spelling of the same name finds the installation.
   * Throws for a malformed key and for a tool that isn't installed.
   */
  planRemove(key: unknown): InstallProposal {
    return this.#options.store.saveProposal(
      buildRemovePlan(this.#installed(packageKeyId(key)), this.#time()),
    );
  }

  /**
   * Checks the plan against the present catalog, stages the bundle, tries it on its own, and only
   * then finalizes, stores and activates it. Each failure after staging runs the undo that fits
   * the stage reached, and then throws the original error.
   */
  async applyInstall(planId: unknown): Promise<PublicInstallation> {
    const plan = this.#reviewed(planId, "install");
    const { store, adapter, runtime, findInstallable } = this.#options;
    const { offered, descriptor } = findInstallable(plan.key);
    if (!isStillOffered(plan, offered, descriptor)) {
      throw stale("The catalog release changed after review; review the new release before installing");
    }
    const { keyId, title, artifact } = plan;
    if (this.#recordOf(keyId)) throw stale("That tool was installed after review");

    // The same data goes onto the trial's connector, the final connector and the record, from
    // which later starts read it back.
    const data = builtinCapabilityData(offered);
    const { digest, version } = artifact;
    const staged = await adapter.stage({ descriptor, digest, version, keyId, title });
    // Until the bundle is finalized, the staged files are all there is to undo. Afterwards undo is
    // replaced by one that covers runtime, store and final files.
    let undo = () => adapter.discard(staged.stagingPath);
    try {
      await runtime.healthCheck(applyCapabilityData(staged.connector, data));
      const bundle = await adapter.finalize(staged);
      undo = () =>
        allSteps([
          () => runtime.deactivate(keyId),
          async () => {
            // The failure may have come before the commit, so the store itself is asked whether
            // there is a record to remove.
            if (store.list().some((record) => record.keyId === keyId)) store.remove(keyId);
          },
          () => adapter.discard(bundle.path),
        ]);
      // Activating replaces the whole set of installed connectors, so the others must be passed
      // along or they would stop.
      const others = await this.#restoreConnectors(this.#records);
      const { connector, ...files } = bundle;
      // The fields left out belong to the plan alone; the rest becomes part of the record.
      const { id, kind: _, createdAt: __, rollback: ___, ...terms } = plan;
      const installedAt = this.#time();
      const record = { schemaVersion: 1, ...terms, ...files, installedAt, enabled: true, ...data } as const;
      store.commit(record, id);
      const own = { keyId, connector: applyCapabilityData(connector, data) };
      await runtime.activate([...others, own], { keyId });
      // Comes last, so that after a failure the list in memory needs no undoing.
      this.#records = [...this.#records, record];
      return publicInstallation(record);
    } catch (error) {
      // When undoing fails as well, this error replaces the original one, as the user must know
      // that the former state isn't back.
      await undo().catch(() => {
        const message = "Installation failed and the previous runtime could not be restored";
        throw new DistributionError("rollback-failed", message);
      });
      throw error;
    }
  }

  /**
   * Stops the connector, drops its record and then deletes its files. Returns the key of what was
   * removed.
   */
  async applyRemove(planId: unknown): Promise<string> {
    const plan = this.#reviewed(planId, "remove");
    const { store, adapter, runtime } = this.#options;
    const record = this.#recordOf(plan.keyId);
    // Compared as text, so both lists need the same order of fields. The title isn't among them
    // and can't make a removal stale.
    const reviewed = JSON.stringify([plan.digest, plan.version, plan.key, plan.source]);
    if (!record || JSON.stringify([record.digest, record.version, record.key, record.source]) !== reviewed) {
      throw stale("The installed release changed after review");
    }
    const { keyId, path } = record;
    await runtime.deactivate(keyId);
    try {
      store.remove(keyId, plan.id);
    } catch (error) {
      // The record is still there, so the connector is started again as well as possible. Whatever
      // goes wrong with that is ignored, so that the caller gets the store's error.
      const entries = await this.#restoreConnectors(this.#records);
      await runtime.activate(entries).catch(() => {});
      throw error;
    }
    this.#records = this.#records.filter((other) => other !== record);
    this.#damages.delete(keyId);
    try {
      await adapter.discard(path);
    } catch {
      // By now the tool is gone from runtime, store and memory, and nothing is rolled back: the
      // error only reports the files left behind.
      const message = "The tool was removed, but its local MCPB files could not be cleaned up";
      throw new DistributionError("artifact-cleanup-failed", message);
    }
    return keyId;
  }

  /** Lets an installation run unconfined, or, without a grant, takes that back. */
  async setConfinementOverride(keyId: string, grantedBy?: string): Promise<PublicInstallation> {
    const { store, adapter, runtime } = this.#options;
    const former = this.#installed(keyId);
    // Without the former override this is already the record for taking it back; a grant adds a
    // new one below.
    const { confinementOverride: _, ...record } = former;
    const isGrant = grantedBy !== undefined;
    let next: InstallationRecord = record;
    if (isGrant) {
      const confinementOverride = { grantedBy: trimmed(grantedBy), grantedAt: this.#time() };
      // A name of nothing but blanks is trimmed to nothing and refused.
      if (!confinementOverride.grantedBy) {
        const message = "A confinement override needs an operator and a valid timestamp";
        throw new DistributionError("invalid-confinement-override", message);
      }
      const { confinement } = (await adapter.restore(former)).connector.run ?? {};
      // Leave to run unconfined makes sense only where the connector would otherwise be blocked:
      // it must require confinement and name a filesystem policy.
      if (confinement?.enforcement !== "required" || !confinement.filesystem) {
        const message = "This installed connector did not declare required filesystem confinement";
        throw new DistributionError("confinement-override-not-applicable", message);
      }
      next = { ...record, confinementOverride };
    }
    const records = this.#records.map((other) => (other.keyId === keyId ? next : other));
    const entries = await this.#restoreConnectors(records);
    // Restoring skips damaged installations instead of throwing, so a missing entry is the only
    // sign of failure here. It is checked before anything is stored.
    if (!entries.some((entry) => entry.keyId === keyId)) {
      const message = "The installed connector could not be restored";
      throw new DistributionError("runtime-start-failed", message);
    }
    store.commit(next);
    try {
      // A connector with a new grant must come up. One that loses its grant may end up blocked,
      // which is the expected result and no failure.
      await runtime.activate(entries, { keyId, allowBlocked: !isGrant });
      this.#records = records;
      return publicInstallation(next);
    } catch (error) {
      try {
        store.commit(former);
        // The list in memory still holds the former records, so the former connectors can be built
        // from it.
        const before = await this.#restoreConnectors(this.#records);
        await runtime.activate(before, { keyId, allowBlocked: !former.confinementOverride });
      } catch {
        const message = "The confinement override failed and the previous runtime could not be restored";
        throw new DistributionError("rollback-failed", message);
      }
      throw error;
    }
  }

  /** What can be started of the given installations; the others are noted as damaged. */
  async #restoreConnectors(
    records: readonly InstallationRecord[],
    options?: { resetRuntime: boolean },
  ): Promise<InstalledConnector[]> {
    const entries: InstalledConnector[] = [];
    for (const record of records) {
      const { keyId, confinementOverride } = record;
      // Cleared before each attempt, so an installation whose files are whole again loses its old
      // mark.
      this.#damages.delete(keyId);
      try {
        const { connector } = await this.#options.adapter.restore(record, options);
        entries.push({
          keyId,
          connector: applyCapabilityData(connector, capabilityDataOf(record)),
          ...(confinementOverride && { confinementOverride }),
        });
      } catch (error) {
        // One damaged installation doesn't stop the rest: it is left out of the result and its
        // code is kept for view.
        this.#damages.set(keyId, { state: "damaged", code: codeOf(error, "integrity-failed") });
      }
    }
    return entries;
  }

  /** The plan that the user agreed to, if it still holds. */
  #reviewed<Kind extends InstallProposal["kind"]>(id: unknown, kind: Kind) {
    const noun = kind === "install" ? "installation" : "removal";
    // An id that isn't a string means that no plan was approved. An unknown id, or one of the
    // other kind, such as a removal plan given to applyInstall, counts as expired.
    if (typeof id !== "string") {
      const message = `Review and explicitly approve the ${noun} plan first`;
      throw new DistributionError("approval-required", message);
    }
    const plan = this.#options.store.getProposal(id);
    if (plan?.kind === kind) return plan as Extract<InstallProposal, { kind: Kind }>;
    throw new DistributionError("proposal-expired", `The ${noun} plan is no longer available`);
  }

  #recordOf(keyId: string): InstallationRecord | undefined {
    return this.#records.find((record) => record.keyId === keyId);
  }

  #installed(keyId: string): InstallationRecord {
    const record = this.#recordOf(keyId);
    if (record) return record;
    throw new DistributionError("installation-not-found", "That tool is not installed");
  }

  #time(): string {
    return new Date(this.#options.now()).toISOString();
  }
}

/** Takes each step also when one before it failed, and fails then at the end. */
async function allSteps(steps: readonly (() => Promise<void>)[]): Promise<void> {
  // If the first and third of three steps fail, all three have still run, and the first one's
  // error is thrown.
  const failures: unknown[] = [];
  for (const step of steps) await step().catch((error) => failures.push(error));
  if (failures.length > 0) throw failures[0];
}

function publicInstallation(record: InstallationRecord): PublicInstallation {
  // Where the files lie and what they contain stays inside; everything else in the record is
  // shown.
  const { path: _, contentDigest: __, contentFiles: ___, ...shown } = record;
  return shown;
}

const stale = (message: string) => new DistributionError("proposal-stale", message);
