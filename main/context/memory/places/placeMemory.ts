/** Where the user works: the folder that belongs to each kind of window, and all places that were ever worked in. */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import type { LocateBindings } from "../../../../common/tools/services.ts";
import type { MemorySignature } from "../../../turn/runners/turnMemory.ts";
import { isSuccessful, type MemoryEpisode } from "../asks/memoryEpisode.ts";
import { keywordSetKey } from "../asks/memorySignature.ts";
import { occasionsOf } from "../asks/occasions.ts";
import { dominantReading, isSplitReading, weighReadings } from "../asks/readings.ts";
import type { MemoryBinding } from "../store/memoryBinding.ts";
import type { MemoryStore } from "../store/memoryStore.ts";
import { anchorLabel, rankDestinations } from "./destinationRanking.ts";
import {
  allDestinations,
  bumpDestination,
  type DestinationKind,
  type DestinationNote,
  type DestinationRecord,
  firstExisting,
  getDestination,
  isLiveDestination,
  isPreselectableDestination,
  isThere,
  listDestinations,
  liveDestinationsByRecency,
  liveStoredDestinations,
  upsertDestination,
  verifyStoredDestination,
} from "./destinations.ts";
import { promoteRepoParents } from "./learnDestinations.ts";
import { createLocateBindings } from "./locateBindings.ts";
import { fromHomeLocator, holdsName, locatorBaseName, toHomeLocator } from "./locators.ts";
import { makePathProbe, type PathProbe } from "./pathProbe.ts";

export interface PlaceMemoryOptions {
  store: MemoryStore;
  now?: () => number;
  /** Whether a folder exists. */
  exists?: (path: string) => boolean;
  probe?: PathProbe;
  home?: string;
}

/** Where an ask is usually done: in one place, in one of several, or nowhere in particular. */
export type DestinationChoice =
  | { mode: "none"; candidates: [] }
  | { mode: "preselect"; locator: string; path: string; record: DestinationRecord; candidates: [] }
  | { mode: "split"; candidates: { locator: string; share: number }[] };

const noChoice: DestinationChoice = { mode: "none", candidates: [] };

/** The part of the memory across sessions that knows places. */
export abstract class PlaceMemory {
  protected readonly store: MemoryStore;
  protected readonly now: () => number;
  protected readonly probe: PathProbe;
  protected readonly home: string;
  readonly #exists: (path: string) => boolean;

  constructor({
    store,
    now = Date.now,
    exists = existsSync,
    probe = makePathProbe(),
    home = homedir(),
  }: PlaceMemoryOptions) {
    this.store = store;
    this.now = now;
    this.#exists = exists;
    this.probe = probe;
    this.home = home;
  }

  abstract attendedEpisodes(): readonly MemoryEpisode[];

  /** The folder in which work in this window is done, when it still exists. */
  resolveCwd(signature: MemorySignature): string | null {
    const binding = this.store.getBinding(cwdKey(signature));
    return binding && binding.confidence >= 1 && this.#exists(binding.value) ? binding.value : null;
  }

  rememberCwd(signature: MemorySignature, folder: string): MemoryBinding | null {
    if (!folder) return null;
    const now = this.now();
    const key = cwdKey(signature);
    return this.store.getBinding(key)?.value === folder
      ? this.store.bumpBinding(key, 1, { now })
      : this.store.putBinding(key, folder, { now });
  }

  /** Of each kind of window, the folder in which work in it is done; the last used first. */
  workingFolders(): MemoryBinding[] {
    return [...this.store.allBindings().values()]
      .filter(({ key }) => key.startsWith(cwdPrefix))
      .sort((one, other) => other.updated - one.updated);
  }

  reinforceCwd(signature: MemorySignature, delta: number): MemoryBinding | null {
    return this.store.bumpBinding(cwdKey(signature), delta, { now: this.now() });
  }

  destinations(): DestinationRecord[] {
    return listDestinations(this.store);
  }

  destination(locator: string): DestinationRecord | null {
    return getDestination(this.store, locator);
  }

  liveDestinations(kinds?: readonly DestinationKind[]): DestinationRecord[] {
    return liveStoredDestinations(this.store, { ...this.surroundings(), kinds });
  }

  /** Whether the user worked at a path lately. */
  isFamiliar(path: string): boolean {
    const surroundings = this.surroundings();
    return isLiveDestination(this.destination(toHomeLocator(path, surroundings.home)), surroundings);
  }

  /** The place when it is known and still exists. */
  verifyDestination(locator: string): DestinationRecord | null {
    return verifyStoredDestination(this.store, locator, this.surroundings());
  }

  /** Existing places that the ask names. */
  recallDestinations(
    { keywords }: MemorySignature,
    {
      k = 5,
      maxVerifications = 15,
      records = this.destinations(),
    }: { k?: number; maxVerifications?: number; records?: readonly DestinationRecord[] } = {},
  ): DestinationRecord[] {
    if (keywords.length === 0) return [];
    // Those known to be gone must not take the room of the others.
    const trusted = records.filter(({ confidence }) => confidence >= 0);
    const ranked = rankDestinations(trusted, keywords, { now: this.now(), k: maxVerifications });
    return firstExisting(this.store, ranked, { ...this.surroundings(), count: k });
  }

  noteDestination(note: DestinationNote): DestinationRecord | null {
    return upsertDestination(this.store, note, this.now());
  }

  /** Many at once, which cost one write. */
  noteDestinations(notes: readonly DestinationNote[]): void {
    this.store.together(() => notes.forEach((note) => void this.noteDestination(note)));
  }

  /** Where the same words were followed before, on each occasion. */
  destinationUsesForIntent(signature: MemorySignature): { locator: string; ts: number }[] {
    const key = keywordSetKey(signature);
    if (!key) return [];
    const alike = this.attendedEpisodes().filter(
      (episode) => isSuccessful(episode) && keywordSetKey(episode) === key,
    );
    const occasions = occasionsOf(alike, ({ cwd }) => (cwd ? toHomeLocator(cwd, this.home) : ""));
    return occasions.map(({ reading, ts }) => ({ locator: reading, ts }));
  }

  /** The repository whose whole name stands in an ask, if it is the only one that the user worked in lately. */
  namedRepository({ intent }: MemorySignature): string | null {
    const surroundings = this.surroundings();
    const named = allDestinations(this.store).filter(
      ({ kind, locator }) => kind === "repo" && holdsName(intent, locatorBaseName(locator)),
    );
    const [only, ...others] = named.filter((record) => isLiveDestination(record, surroundings));
    return only && others.length === 0 ? fromHomeLocator(only.locator, this.home) : null;
  }

  /** Where an ask is usually done. A draft asks with each letter, which must not wear down places that are away. */
  destinationForIntent(signature: MemorySignature, { isDraft = false } = {}): DestinationChoice {
    const verify = (locator: string) => {
      if (!isDraft) return this.verifyDestination(locator);
      const record = this.destination(locator);
      return record && isThere(record, this.surroundings()) ? record : null;
    };
    const uses = this.destinationUsesForIntent(signature);
    const now = this.now();
    const weighed = weighReadings(
      uses.map(({ locator, ts }) => ({ reading: locator, ts })),
      { now },
    );
    const usual = dominantReading(weighed, { totalCount: uses.length });
    if (usual !== null) {
      const record = verify(usual);
      if (!record || !isPreselectableDestination(record, { now })) return noChoice;
      const path = fromHomeLocator(usual, this.home);
      return { mode: "preselect", locator: usual, path, record, candidates: [] };
    }
    if (!isSplitReading(weighed)) return noChoice;
    const candidates = weighed
      .slice(0, 3)
      .filter(({ reading }) => verify(reading))
      .map(({ reading, share }) => ({ locator: reading, share }));
    return candidates.length > 1 ? { mode: "split", candidates } : noChoice;
  }

  /** The folder in which the user worked last. */
  destinationAnchor({
    maxAgeMs,
    maxVerifications = 5,
  }: {
    maxAgeMs?: number;
    maxVerifications?: number;
  } = {}): {
    locator: string;
    path: string;
    label: string;
    kind: DestinationKind;
  } | null {
    const live = liveDestinationsByRecency(this.destinations(), { now: this.now(), maxAgeMs });
    const folders = live.filter(({ kind }) => kind === "repo" || kind === "dir");
    const nearest = folders.slice(0, maxVerifications);
    const [record] = firstExisting(this.store, nearest, { ...this.surroundings(), count: 1 });
    if (!record) return null;
    const { locator, kind } = record;
    return { locator, path: fromHomeLocator(locator, this.home), label: anchorLabel(record), kind };
  }

  /** The user chose the place. */
  noteDestinationOutcome(locator: string): DestinationRecord | null {
    const record = this.destination(locator);
    return record && this.noteDestination({ locator, kind: record.kind, provenance: "confirmed" });
  }

  promoteDestinationRoots({ onlyMissing = false } = {}): DestinationRecord[] {
    return this.store.together(() => promoteRepoParents(this.store, {}, { now: this.now(), onlyMissing }));
  }

  reinforceDestination(locator: string, delta: number): DestinationRecord | null {
    return bumpDestination(this.store, locator, delta, this.now());
  }

  locateBindings(): LocateBindings {
    return createLocateBindings({
      store: this.store,
      probe: this.probe,
      home: this.home,
      now: this.now,
    });
  }

  protected surroundings() {
    return { probe: this.probe, home: this.home, now: this.now() };
  }
}

const cwdPrefix = "cwd\u0001";

function cwdKey({ coarseKey }: MemorySignature): string {
  return cwdPrefix + coarseKey;
}
