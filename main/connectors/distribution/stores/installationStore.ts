/** The plans that the user reviews, and what was installed by them. */
import type { InstallationRecord, InstallProposal } from "../../../../common/connectors/distribution.ts";
import { isRecord } from "../../../../common/records.ts";
import { DistributionError } from "../keys/distributionError.ts";
import { isInstallationRecord, isInstallProposal } from "./installationRecords.ts";
import { StateFile } from "./stateFile.ts";

/**
 * Both lists live in one file and are written together. Saving filters by `keyId` before it
 * appends, so neither list gains a second entry for a package.
 */
interface InstallationsState {
  schemaVersion: 1;
  proposals: InstallProposal[];
  installations: InstallationRecord[];
}

/**
 * One day in milliseconds. A plan of exactly this age still counts, and one a millisecond older
 * doesn't.
 */
const proposalLifetimeMs = 86_400_000;
/** A clock that was set back makes times of the future; more of it is no accident. */
const clockSkewMs = 300_000;

export class InstallationStore {
  readonly #file: StateFile<InstallationsState>;
  readonly #now: () => number;

  constructor(path: string, now = Date.now) {
    this.#now = now;
    const message = "Tool installation state could not be read";
    const corrupt = { code: "installation-store-corrupt", message } as const;
    // Each reading of a missing file gives this same object, so the methods build new lists and
    // never push into these.
    const empty: InstallationsState = { schemaVersion: 1, proposals: [], installations: [] };
    this.#file = new StateFile({ path, empty, parse, corrupt });
  }

  list(): InstallationRecord[] {
    return this.#file.read().installations;
  }

  /**
   * Once the file is moved aside, the next reading finds none and starts from the empty state.
   */
  recover(): string | null {
    return this.#file.recover();
  }

  /** Replaces any earlier plan for the package. */
  saveProposal<Proposal extends InstallProposal>(proposal: Proposal): Proposal {
    // With `createdAt` ten minutes ahead the age is -600,000, below -300,000, and the plan is
    // refused; four minutes ahead still passes.
    if (!isInstallProposal(proposal) || this.#ageOf(proposal) < -clockSkewMs) {
      throw new DistributionError("invalid-proposal", "Tool installation review plan is invalid");
    }
    const state = this.#file.read();
    // Plans that are too old leave the file here; `getProposal` merely hides them.
    const others = state.proposals.filter(
      (other) =>
        other.id !== proposal.id &&
        other.keyId !== proposal.keyId &&
        this.#ageOf(other) <= proposalLifetimeMs,
    );
    this.#file.write({ ...state, proposals: [...others, proposal] });
    return proposal;
  }

  getProposal(id: string): InstallProposal | null {
    const proposal = this.#file.read().proposals.find((proposal) => proposal.id === id);
    if (!proposal) return null;
    const age = this.#ageOf(proposal);
    // A date that doesn't parse gives NaN, for which both comparisons are false, so the answer is
    // null.
    return age >= -clockSkewMs && age <= proposalLifetimeMs ? proposal : null;
  }

  /** Stores an installation in place of that of the same package, and drops the plan that led to it. */
  commit(record: InstallationRecord, proposalId?: string): void {
    if (!isInstallationRecord(record)) {
      throw new DistributionError("invalid-installation", "Tool installation lock is invalid");
    }
    const { proposals, installations } = this.#file.read();
    // One write holds both changes, so no reader finds the installation beside the plan it used
    // up. Without `proposalId` no plan is dropped.
    this.#file.write({
      schemaVersion: 1,
      proposals: proposals.filter(({ id }) => id !== proposalId),
      installations: [...installations.filter(({ keyId }) => keyId !== record.keyId), record],
    });
  }

  remove(keyId: string, proposalId?: string): void {
    const { proposals, installations } = this.#file.read();
    const left = installations.filter((record) => record.keyId !== keyId);
    // Equal lengths mean that nothing matched. It throws before the write, so the plan stays too.
    if (left.length === installations.length) {
      throw new DistributionError("installation-not-found", "That tool is not installed");
    }
    this.#file.write({
      schemaVersion: 1,
      proposals: proposals.filter(({ id }) => id !== proposalId),
      installations: left,
    });
  }

  #ageOf({ createdAt }: InstallProposal): number {
    return this.#now() - Date.parse(createdAt);
  }
}

/**
 * One invalid entry refuses the whole file: null becomes the "corrupt" error in `StateFile.read`.
 */
function parse(value: unknown): InstallationsState | null {
  if (!isRecord(value) || value.schemaVersion !== 1) return null;
  const { proposals, installations } = value;
  if (!Array.isArray(proposals) || !proposals.every(isInstallProposal)) return null;
  if (!Array.isArray(installations) || !installations.every(isInstallationRecord)) return null;
  return { schemaVersion: 1, proposals, installations };
}
