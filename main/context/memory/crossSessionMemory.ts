/** What the program remembers across sessions: what was asked and done where, which places there are, and what was read. */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { LocateBindings } from "../../../common/tools/services.ts";
import { RetentionPolicy } from "../../core/sessions/retentionPolicy.ts";
import type { EffortMetadata } from "../../turn/loop/effortTurn.ts";
import type { ToolCallObservation } from "../../turn/runners/toolCallRecorder.ts";
import type { MemorySignature } from "../../turn/runners/turnMemory.ts";
import { isAttendedEpisode, isSuccessful, type MemoryEpisode } from "./asks/memoryEpisode.ts";
import { type AskedIn, keywordSetKey, makeMemorySignature } from "./asks/memorySignature.ts";
import { occasionsOf } from "./asks/occasions.ts";
import { type ScoredPrecedent, scorePrecedents } from "./asks/precedents.ts";
import { dominantReading, isSplitReading, weighReadings } from "./asks/readings.ts";
import {
  checkIntentAmbiguity,
  isReading,
  isSmallTalk,
  isVagueAsk,
  mayMean,
  type ReadingCandidate,
  usualReading,
} from "./asks/vagueAsks.ts";
import { type FactRecord, learnFacts, listFacts, retrieveFacts } from "./passages/facts.ts";
import { actingTools } from "./places/actingTools.ts";
import { anchorLabel, rankDestinations } from "./places/destinationRanking.ts";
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
} from "./places/destinations.ts";
import { learnDestinations, promoteRepoParents } from "./places/learnDestinations.ts";
import { createLocateBindings } from "./places/locateBindings.ts";
import { fromHomeLocator, holdsName, locatorBaseName, toHomeLocator } from "./places/locators.ts";
import { makePathProbe, type PathProbe } from "./places/pathProbe.ts";
import { type PlaceChoice, renderSlice } from "./slice/renderSlice.ts";
import type { Served } from "./slice/sliceBudget.ts";
import type { MemoryBinding } from "./store/memoryBinding.ts";
import { forgetSurplus, type MemoryStore } from "./store/memoryStore.ts";

export interface CrossSessionMemoryOptions {
  store: MemoryStore;
  now?: () => number;
  /** Whether a folder exists. */
  exists?: (path: string) => boolean;
  probe?: PathProbe;
  home?: string;
  retentionPolicy?: RetentionPolicy;
}

/** Where an ask is usually done: in one place, in one of several, or nowhere in particular. */
export type DestinationChoice =
  | { mode: "none"; candidates: [] }
  | { mode: "preselect"; locator: string; path: string; record: DestinationRecord; candidates: [] }
  | { mode: "split"; candidates: { locator: string; share: number }[] };

export interface RetrievalOptions {
  /** The most precedents. */
  k?: number;
  /** The most places. */
  destinations?: number;
  /** In characters. */
  budget?: number;
  /** Null: there is no choice. Left out: it is looked for. */
  preselect?: PlaceChoice | null;
  includeCwd?: boolean;
  /** Where the turn works: of no other folder it is told that it works there. */
  folder?: string;
  /** Whether the turn has a tool; default: all that were ever used. */
  offers?(tool: string): boolean;
}

export interface RetrievalSlice {
  text: string;
  served: Served;
  preselect: PlaceChoice | null;
  precedents: ScoredPrecedent[];
}

export interface FinishedTurn {
  sessionId?: string;
  signature: MemorySignature;
  tools?: readonly string[];
  outcome?: string;
  cwd?: string | null;
  observations?: readonly ToolCallObservation[];
  context?: DesktopContext;
  origin?: unknown;
  unattended?: boolean;
  usage?: unknown;
  effort?: EffortMetadata | null;
  skill?: { skillId?: unknown; skillVersion?: unknown } | null;
}

const episodeWindow = 500;
const noChoice: DestinationChoice = { mode: "none", candidates: [] };

export class CrossSessionMemory {
  readonly #store: MemoryStore;
  readonly #now: () => number;
  readonly #exists: (path: string) => boolean;
  readonly #probe: PathProbe;
  readonly #home: string;
  readonly #policy: RetentionPolicy;

  constructor({
    store,
    now = Date.now,
    exists = existsSync,
    probe = makePathProbe(),
    home = homedir(),
    retentionPolicy = new RetentionPolicy(),
  }: CrossSessionMemoryOptions) {
    this.#store = store;
    this.#now = now;
    this.#exists = exists;
    this.#probe = probe;
    this.#home = home;
    this.#policy = retentionPolicy;
  }

  signatureFor(ask: AskedIn): MemorySignature {
    return makeMemorySignature(ask);
  }

  /**
   * Similar work, and the folder in which work in this window is done. Each message of a chat is work on what the first
   * one asked for, so that without `repeated` each ask comes once.
   */
  recall(
    signature: MemorySignature,
    { k = 3, includeCwd = true, repeated = false } = {},
  ): { cwd: string | null; precedents: ScoredPrecedent[] } {
    const scored = scorePrecedents(this.attendedEpisodes(), signature, {
      now: this.#now(),
      k: Number.POSITIVE_INFINITY,
    });
    const tasks = scored.filter(({ episode }) => !isSmallTalk(episode.intent));
    const seen = new Set<string>();
    const isNew = ({ episode: { intent } }: ScoredPrecedent) => !seen.has(intent) && seen.add(intent);
    return {
      cwd: includeCwd ? this.resolveCwd(signature) : null,
      precedents: (repeated ? tasks : tasks.filter(isNew)).slice(0, k),
    };
  }

  isVague({ intent, keywords }: MemorySignature): boolean {
    return isVagueAsk(intent, keywords);
  }

  isSmallTalk({ intent }: MemorySignature): boolean {
    return isSmallTalk(intent);
  }

  /** What was done in this window before and worked, on each occasion; oldest first. */
  resolutionsForContext({ coarseKey }: MemorySignature): { reading: string; ts: number }[] {
    const here = this.attendedEpisodes().filter(
      (episode) => episode.coarseKey === coarseKey && isSuccessful(episode) && isReading(episode),
    );
    return occasionsOf(here, ({ intent }) => intent);
  }

  /** What a vague ask has always meant here; null when that isn't clear. */
  usualReading(signature: MemorySignature): string | null {
    return usualReading(signature, this.resolutionsForContext(signature), this.#now());
  }

  /** What a vague ask may mean, when it could be several things. */
  ambiguity(signature: MemorySignature, precedents: ScoredPrecedent[]): ReadingCandidate[] {
    const { intent, keywords } = signature;
    const fitting = precedents.filter(
      ({ episode }) => isReading(episode) && mayMean(signature, episode.intent),
    );
    return checkIntentAmbiguity({ intent, keywords, precedents: fitting }).candidates;
  }

  retrievalSlice(signature: MemorySignature, options: RetrievalOptions = {}): string {
    return this.retrieval(signature, options).text;
  }

  /** What the model is told before a turn. */
  retrieval(signature: MemorySignature, options: RetrievalOptions = {}): RetrievalSlice {
    const { k = 3, destinations = 5, budget, includeCwd = true, folder, offers } = options;
    const now = this.#now();
    const { cwd, precedents } = this.recall(signature, { k, includeCwd });
    const preselect =
      options.preselect === undefined ? this.destinationForIntent(signature) : options.preselect;
    const all = allDestinations(this.#store);
    const places = this.recallDestinations(signature, { k: destinations, records: all });
    const { text, served } = renderSlice({
      cwd: folder === undefined || folder === cwd ? cwd : null,
      choice: preselect,
      places,
      allPlaces: all,
      precedents,
      facts: retrieveFacts(this.#store, signature, this.#surroundings()),
      episodes: this.attendedEpisodes(),
      offers,
      now,
      budget,
    });
    return { text, served, preselect, precedents };
  }

  /** The folder in which work in this window is done, when it still exists. */
  resolveCwd(signature: MemorySignature): string | null {
    const binding = this.#store.getBinding(cwdKey(signature));
    return binding && binding.confidence >= 1 && this.#exists(binding.value) ? binding.value : null;
  }

  rememberCwd(signature: MemorySignature, folder: string): MemoryBinding | null {
    if (!folder) return null;
    const now = this.#now();
    const key = cwdKey(signature);
    return this.#store.getBinding(key)?.value === folder
      ? this.#store.bumpBinding(key, 1, { now })
      : this.#store.putBinding(key, folder, { now });
  }

  /** Of each kind of window, the folder in which work in it is done; the last used first. */
  workingFolders(): MemoryBinding[] {
    return [...this.#store.allBindings().values()]
      .filter(({ key }) => key.startsWith(cwdPrefix))
      .sort((one, other) => other.updated - one.updated);
  }

  reinforceCwd(signature: MemorySignature, delta: number): MemoryBinding | null {
    return this.#store.bumpBinding(cwdKey(signature), delta, { now: this.#now() });
  }

  facts(): FactRecord[] {
    return listFacts(this.#store);
  }

  destinations(): DestinationRecord[] {
    return listDestinations(this.#store);
  }

  destination(locator: string): DestinationRecord | null {
    return getDestination(this.#store, locator);
  }

  liveDestinations(kinds?: readonly DestinationKind[]): DestinationRecord[] {
    return liveStoredDestinations(this.#store, { ...this.#surroundings(), kinds });
  }

  /** Whether the user worked at a path lately. */
  isFamiliar(path: string): boolean {
    const surroundings = this.#surroundings();
    return isLiveDestination(this.destination(toHomeLocator(path, surroundings.home)), surroundings);
  }

  /** The place when it is known and still exists. */
  verifyDestination(locator: string): DestinationRecord | null {
    return verifyStoredDestination(this.#store, locator, this.#surroundings());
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
    const ranked = rankDestinations(trusted, keywords, { now: this.#now(), k: maxVerifications });
    return firstExisting(this.#store, ranked, { ...this.#surroundings(), count: k });
  }

  noteDestination(note: DestinationNote): DestinationRecord | null {
    return upsertDestination(this.#store, note, this.#now());
  }

  /** Many at once, which cost one write. */
  noteDestinations(notes: readonly DestinationNote[]): void {
    this.#store.together(() => notes.forEach((note) => void this.noteDestination(note)));
  }

  /** Where the same words were followed before, on each occasion. */
  destinationUsesForIntent(signature: MemorySignature): { locator: string; ts: number }[] {
    const key = keywordSetKey(signature);
    if (!key) return [];
    const alike = this.attendedEpisodes().filter(
      (episode) => isSuccessful(episode) && keywordSetKey(episode) === key,
    );
    const occasions = occasionsOf(alike, ({ cwd }) => (cwd ? toHomeLocator(cwd, this.#home) : ""));
    return occasions.map(({ reading, ts }) => ({ locator: reading, ts }));
  }

  /** The repository whose whole name stands in an ask, if it is the only one that the user worked in lately. */
  namedRepository({ intent }: MemorySignature): string | null {
    const surroundings = this.#surroundings();
    const named = allDestinations(this.#store).filter(
      ({ kind, locator }) => kind === "repo" && holdsName(intent, locatorBaseName(locator)),
    );
    const [only, ...others] = named.filter((record) => isLiveDestination(record, surroundings));
    return only && others.length === 0 ? fromHomeLocator(only.locator, this.#home) : null;
  }

  /** Where an ask is usually done. A draft asks with each letter, which must not wear down places that are away. */
  destinationForIntent(signature: MemorySignature, { isDraft = false } = {}): DestinationChoice {
    const verify = (locator: string) => {
      if (!isDraft) return this.verifyDestination(locator);
      const record = this.destination(locator);
      return record && isThere(record, this.#surroundings()) ? record : null;
    };
    const uses = this.destinationUsesForIntent(signature);
    const now = this.#now();
    const weighed = weighReadings(
      uses.map(({ locator, ts }) => ({ reading: locator, ts })),
      { now },
    );
    const usual = dominantReading(weighed, { totalCount: uses.length });
    if (usual !== null) {
      const record = verify(usual);
      if (!record || !isPreselectableDestination(record, { now })) return noChoice;
      const path = fromHomeLocator(usual, this.#home);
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
    const live = liveDestinationsByRecency(this.destinations(), { now: this.#now(), maxAgeMs });
    const folders = live.filter(({ kind }) => kind === "repo" || kind === "dir");
    const nearest = folders.slice(0, maxVerifications);
    const [record] = firstExisting(this.#store, nearest, { ...this.#surroundings(), count: 1 });
    if (!record) return null;
    const { locator, kind } = record;
    return { locator, path: fromHomeLocator(locator, this.#home), label: anchorLabel(record), kind };
  }

  /** The user chose the place. */
  noteDestinationOutcome(locator: string): DestinationRecord | null {
    const record = this.destination(locator);
    return record && this.noteDestination({ locator, kind: record.kind, provenance: "confirmed" });
  }

  promoteDestinationRoots({ onlyMissing = false } = {}): DestinationRecord[] {
    return this.#store.together(() => promoteRepoParents(this.#store, {}, { now: this.#now(), onlyMissing }));
  }

  reinforceDestination(locator: string, delta: number): DestinationRecord | null {
    return bumpDestination(this.#store, locator, delta, this.#now());
  }

  locateBindings(): LocateBindings {
    return createLocateBindings({
      store: this.#store,
      probe: this.#probe,
      home: this.#home,
      now: this.#now,
    });
  }

  /** The newest, oldest of them first; none where they can't be read. */
  recentEpisodes(limit: number): MemoryEpisode[] {
    try {
      return this.#store.readEpisodes({ limit });
    } catch {
      return [];
    }
  }

  /** The newest that somebody watched, from which everything is concluded. */
  attendedEpisodes(): readonly MemoryEpisode[] {
    return this.#store.attendedEpisodes(episodeWindow);
  }

  /** Keeps what a finished turn was about, and learns from it when somebody watched. */
  record(turn: FinishedTurn): MemoryEpisode {
    const { signature, tools = [], outcome = "completed", observations = [], context = {} } = turn;
    // Who only looks around doesn't work there.
    const cwd = (tools.some((tool) => actingTools.has(tool)) && turn.cwd) || null;
    const { origin, usage, effort, skill } = turn;
    const now = this.#now();
    const isUnattended = turn.unattended === true || !isAttendedEpisode({ origin });
    const episode = this.#store.appendEpisode({
      ts: now,
      coarseKey: signature.coarseKey,
      fullKey: signature.fullKey,
      keywords: signature.keywords,
      intent: signature.intent,
      tools: [...tools],
      outcome,
      cwd,
      ...(turn.sessionId && { sessionId: turn.sessionId }),
      ...(origin ? { origin } : {}),
      ...(usage ? { usage } : {}),
      ...effort,
      ...(typeof skill?.skillId === "string" && { skillId: skill.skillId }),
      ...(typeof skill?.skillVersion === "string" && { skillVersion: skill.skillVersion }),
      unattended: isUnattended,
    });
    if (isUnattended || !this.#policy.canPersist()) return episode;
    const home = context.home || this.#home;
    this.#store.together(() => {
      if (cwd && isSuccessful({ outcome })) this.rememberCwd(signature, cwd);
      learnFacts(this.#store, observations, { now });
      const learned = { intent: signature.intent, tools, outcome, cwd, observations, context, home };
      learnDestinations(this.#store, learned, { now, probe: this.#probe });
      forgetSurplus(this.#store);
    });
    return episode;
  }

  #surroundings() {
    return { probe: this.#probe, home: this.#home, now: this.#now() };
  }
}

const cwdPrefix = "cwd\u0001";

function cwdKey({ coarseKey }: MemorySignature): string {
  return cwdPrefix + coarseKey;
}
