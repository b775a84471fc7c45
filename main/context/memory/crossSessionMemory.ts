/** What the program remembers across sessions: what was asked and done where, which places there are, and what was read. */
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { RetentionPolicy } from "../../core/sessions/retentionPolicy.ts";
import type { EffortMetadata } from "../../turn/loop/effortTurn.ts";
import type { ToolCallObservation } from "../../turn/runners/toolCallRecorder.ts";
import type { MemorySignature } from "../../turn/runners/turnMemory.ts";
import { isAttendedEpisode, isSuccessful, type MemoryEpisode } from "./asks/memoryEpisode.ts";
import { type AskedIn, makeMemorySignature } from "./asks/memorySignature.ts";
import { occasionsOf } from "./asks/occasions.ts";
import { type ScoredPrecedent, scorePrecedents } from "./asks/precedents.ts";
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
import { allDestinations } from "./places/destinations.ts";
import { learnDestinations } from "./places/learnDestinations.ts";
import { PlaceMemory, type PlaceMemoryOptions } from "./places/placeMemory.ts";
import { type PlaceChoice, renderSlice } from "./slice/renderSlice.ts";
import type { Served } from "./slice/sliceBudget.ts";
import { forgetSurplus } from "./store/memoryStore.ts";

export interface CrossSessionMemoryOptions extends PlaceMemoryOptions {
  retentionPolicy?: RetentionPolicy;
}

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

export class CrossSessionMemory extends PlaceMemory {
  readonly #policy: RetentionPolicy;

  constructor({ retentionPolicy = new RetentionPolicy(), ...options }: CrossSessionMemoryOptions) {
    super(options);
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
      now: this.now(),
      k: Number.POSITIVE_INFINITY,
    });
    const seen = new Set<string>();
    const isNew = ({ episode: { intent } }: ScoredPrecedent) => !seen.has(intent) && seen.add(intent);
    return {
      cwd: includeCwd ? this.resolveCwd(signature) : null,
      precedents: (repeated ? scored : scored.filter(isNew)).slice(0, k),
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
    return usualReading(signature, this.resolutionsForContext(signature), this.now());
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
    const now = this.now();
    const { cwd, precedents } = this.recall(signature, { k, includeCwd });
    const preselect =
      options.preselect === undefined ? this.destinationForIntent(signature) : options.preselect;
    const all = allDestinations(this.store);
    const places = this.recallDestinations(signature, { k: destinations, records: all });
    const { text, served } = renderSlice({
      cwd: folder === undefined || folder === cwd ? cwd : null,
      choice: preselect,
      places,
      allPlaces: all,
      precedents,
      facts: retrieveFacts(this.store, signature, this.surroundings()),
      episodes: this.attendedEpisodes(),
      offers,
      now,
      budget,
    });
    return { text, served, preselect, precedents };
  }

  facts(): FactRecord[] {
    return listFacts(this.store);
  }

  /** The newest, oldest of them first; none where they can't be read. */
  recentEpisodes(limit: number): MemoryEpisode[] {
    try {
      return this.store.readEpisodes({ limit });
    } catch {
      return [];
    }
  }

  /** The newest that somebody watched, from which everything is concluded. */
  override attendedEpisodes(): readonly MemoryEpisode[] {
    return this.store.attendedEpisodes(episodeWindow);
  }

  /** Keeps what a finished turn was about, and learns from it when somebody watched. */
  record(turn: FinishedTurn): MemoryEpisode {
    const {
      signature,
      tools = [],
      outcome = "completed",
      cwd = null,
      observations = [],
      context = {},
    } = turn;
    const { origin, usage, effort, skill } = turn;
    const now = this.now();
    const isUnattended = turn.unattended === true || !isAttendedEpisode({ origin });
    const episode = this.store.appendEpisode({
      ts: now,
      coarseKey: signature.coarseKey,
      fullKey: signature.fullKey,
      keywords: signature.keywords,
      intent: signature.intent,
      tools: [...tools],
      outcome,
      cwd: cwd || null,
      ...(turn.sessionId && { sessionId: turn.sessionId }),
      ...(origin ? { origin } : {}),
      ...(usage ? { usage } : {}),
      ...effort,
      ...(typeof skill?.skillId === "string" && { skillId: skill.skillId }),
      ...(typeof skill?.skillVersion === "string" && { skillVersion: skill.skillVersion }),
      unattended: isUnattended,
    });
    if (isUnattended || !this.#policy.canPersist()) return episode;
    const home = context.home || this.home;
    this.store.together(() => {
      if (cwd && isSuccessful({ outcome })) this.rememberCwd(signature, cwd);
      learnFacts(this.store, observations, { now });
      const learned = { intent: signature.intent, tools, outcome, cwd, observations, context, home };
      learnDestinations(this.store, learned, { now, probe: this.probe });
      forgetSurplus(this.store);
    });
    return episode;
  }
}
