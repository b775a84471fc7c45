/** The places that the user works in: folders, repositories, files, and pages of web apps. */
import { attemptQuietly, isRecord, oneOf, parseJson } from "../../../../common/records.ts";
import { texts } from "../asks/memoryEpisode.ts";
import { dayMs } from "../asks/scores.ts";
import { bindingFamily } from "../store/bindingFamily.ts";
import { defaultBindingConfidence, type MemoryBinding } from "../store/memoryBinding.ts";
import type { MemoryStore } from "../store/memoryStore.ts";
import { fromHomeLocator, isPathLocator } from "./locators.ts";
import type { PathProbe } from "./pathProbe.ts";

const kinds = ["dir", "repo", "file", "target"] as const;
export type DestinationKind = (typeof kinds)[number];

/** Only seen, worked in, or chosen by the user; later ones tell more. */
const provenances = ["observed", "used", "confirmed"] as const;
export type Provenance = (typeof provenances)[number];

export interface DestinationRecord {
  readonly key: string;
  readonly locator: string;
  readonly kind: DestinationKind;
  /** Its names, newest first. */
  readonly labels: readonly string[];
  readonly provenance: Provenance;
  readonly evidence: {
    readonly uses: number;
    readonly lastUsed: number;
    /** How often each tool was used there. */
    readonly tools: Readonly<Record<string, number>>;
    /** What was asked for there, newest first. */
    readonly intents: readonly string[];
  };
  /** A place counts as live above 0. */
  readonly confidence: number;
  readonly created: number;
  readonly updated: number;
}

export interface DestinationNote {
  locator: string;
  kind?: DestinationKind;
  provenance?: Provenance;
  labels?: readonly string[];
  tool?: string;
  intent?: string;
}

const maxLabels = 6;
const maxIntents = 5;
const maxTools = 8;
const defaultMaxAgeMs = 30 * dayMs;

export function provenanceRank(provenance: Provenance): number {
  return provenances.indexOf(provenance);
}

const destinations = bindingFamily("dest:", normalizeDestination);

export const destinationKey = destinations.key;
export const parseDestination = destinations.parse;

function normalizeDestination({
  key,
  value,
  confidence,
  created,
  updated,
}: MemoryBinding): DestinationRecord | null {
  const stored = parseJson(value);
  if (!isRecord(stored) || typeof stored.locator !== "string" || !stored.locator) return null;
  const evidence = isRecord(stored.evidence) ? stored.evidence : {};
  const counts = Object.entries(isRecord(evidence.tools) ? evidence.tools : {});
  const number = (given: unknown, fallback: number) => (typeof given === "number" ? given : fallback);
  return {
    key,
    locator: stored.locator,
    kind: oneOf(stored.kind, kinds, "dir"),
    labels: texts(stored.labels),
    provenance: oneOf(stored.provenance, provenances, "observed"),
    evidence: {
      uses: number(evidence.uses, 0),
      lastUsed: number(evidence.lastUsed, updated),
      tools: Object.fromEntries(counts.filter(([, count]) => typeof count === "number")) as Record<
        string,
        number
      >,
      intents: texts(evidence.intents),
    },
    confidence,
    created,
    updated,
  };
}

export function getDestination(store: MemoryStore, locator: string): DestinationRecord | null {
  return parseDestination(store.getBinding(destinationKey(locator)));
}

/** In no order. */
export const allDestinations = destinations.list;

/** Those that changed last first. */
export function listDestinations(store: MemoryStore): DestinationRecord[] {
  return allDestinations(store).sort((one, other) => other.updated - one.updated);
}

/** Counts a use of a place, and takes in what else is known of it. */
export function upsertDestination(
  store: MemoryStore,
  { locator, kind = "dir", provenance = "observed", labels = [], tool, intent }: DestinationNote,
  now: number,
): DestinationRecord | null {
  if (!locator) return null;
  const old = getDestination(store, locator);
  const rises = old !== null && provenanceRank(provenance) > provenanceRank(old.provenance);
  const tools = new Map(Object.entries(old?.evidence.tools ?? {}));
  if (tool && (tools.has(tool) || tools.size < maxTools)) tools.set(tool, (tools.get(tool) ?? 0) + 1);
  const known = old?.kind === "dir" && kind === "repo" ? "repo" : old?.kind;
  const reached = old === null || rises ? provenance : old.provenance;
  const value = {
    kind: known ?? kind,
    locator,
    labels: newestFirst(labels, old?.labels, maxLabels),
    provenance: reached,
    evidence: {
      uses: (old?.evidence.uses ?? 0) + 1,
      lastUsed: now,
      tools: Object.fromEntries(tools),
      intents: newestFirst(intent ? [intent] : [], old?.evidence.intents, maxIntents),
    },
  };
  const confidence = old
    ? Math.max(old.confidence + 1, rises ? 1 : old.confidence)
    : reached === "observed"
      ? 0
      : defaultBindingConfidence;
  return parseDestination(
    store.putBinding(destinationKey(locator), JSON.stringify(value), { now, confidence }),
  );
}

function newestFirst(added: readonly string[], old: readonly string[] = [], most: number): string[] {
  const all = [...added, ...old].map((text) => text.trim()).filter(Boolean);
  return [...new Set(all)].slice(0, most);
}

export function bumpDestination(
  store: MemoryStore,
  locator: string,
  delta: number,
  now: number,
): DestinationRecord | null {
  return parseDestination(store.bumpBinding(destinationKey(locator), delta, { now }));
}

export interface Surroundings {
  /** Missing: everything counts as there. */
  probe?: PathProbe;
  home: string;
}

/** A place that isn't a path can't be checked and counts as there. */
export function isThere({ locator }: DestinationRecord, { probe, home }: Surroundings): boolean {
  return !probe || !isPathLocator(locator) || probe(fromHomeLocator(locator, home)).exists;
}

/** The first that are still there. The others lose confidence. */
export function firstExisting(
  store: MemoryStore,
  records: readonly DestinationRecord[],
  { now, count = Number.POSITIVE_INFINITY, ...surroundings }: Surroundings & { now: number; count?: number },
): DestinationRecord[] {
  const found: DestinationRecord[] = [];
  const gone: DestinationRecord[] = [];
  for (const record of records) {
    if (found.length >= count) break;
    (isThere(record, surroundings) ? found : gone).push(record);
  }
  noteGone(store, gone, now);
  return found;
}

/**
 * From below 0 on a place says nothing more, and what was deleted long ago must not cost a write with each ask. Where
 * memory can't be written, it goes on recalling.
 */
function noteGone(store: MemoryStore, gone: readonly DestinationRecord[], now: number): void {
  const trusted = gone.filter(({ confidence }) => confidence >= 0);
  if (trusted.length === 0) return;
  const lower = () => trusted.forEach(({ locator }) => void bumpDestination(store, locator, -1, now));
  attemptQuietly(() => store.together(lower), undefined);
}

/** The place when it still exists. */
export function verifyStoredDestination(
  store: MemoryStore,
  locator: string,
  options: Surroundings & { now: number },
): DestinationRecord | null {
  const record = getDestination(store, locator);
  return (record && firstExisting(store, [record], options)[0]) ?? null;
}

export function liveStoredDestinations(
  store: MemoryStore,
  { kinds, ...options }: Surroundings & { now: number; kinds?: readonly DestinationKind[] },
): DestinationRecord[] {
  const wanted = listDestinations(store).filter(({ kind }) => !kinds || kinds.includes(kind));
  return firstExisting(store, wanted, options);
}

export interface LivenessOptions extends Partial<Surroundings> {
  now?: number;
  maxAgeMs?: number;
}

/** Whether the user worked there not long ago, and it still exists. */
export function isLiveDestination(
  record: DestinationRecord | null | undefined,
  { now, maxAgeMs = defaultMaxAgeMs, probe, home = "" }: LivenessOptions = {},
): boolean {
  if (!record || record.provenance === "observed" || !(record.confidence > 0)) return false;
  const last = lastUseOf(record);
  if (now !== undefined && !(last > 0 && now - last <= maxAgeMs)) return false;
  return isThere(record, { probe, home });
}

/** Whether a turn may begin there without being told to. */
export function isPreselectableDestination(
  record: DestinationRecord | null | undefined,
  options: LivenessOptions = {},
): boolean {
  return record?.kind !== "target" && isLiveDestination(record, options);
}

export function liveDestinationsByRecency(
  records: readonly DestinationRecord[],
  options: LivenessOptions = {},
): DestinationRecord[] {
  return records.filter((record) => isLiveDestination(record, options)).sort(byLastUse);
}

export function lastUseOf({ evidence, updated }: DestinationRecord): number {
  return evidence.lastUsed || updated || 0;
}

function byLastUse(one: DestinationRecord, other: DestinationRecord): number {
  return lastUseOf(other) - lastUseOf(one) || (one.locator < other.locator ? -1 : 1);
}
