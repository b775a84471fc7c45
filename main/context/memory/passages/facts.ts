/** Short passages of what the agent read, kept by where they came from, for later asks about the same subject. */
import { isRecord, parseJson } from "../../../../common/records.ts";
import { redactForMemory } from "../../../../common/text/redaction.ts";
import { elideText } from "../../../../common/text/text.ts";
import { isSensitivePath } from "../../../safety/paths/sensitivePaths.ts";
import type { ToolCallObservation } from "../../../turn/runners/toolCallRecorder.ts";
import type { MemorySignature } from "../../../turn/runners/turnMemory.ts";
import { texts } from "../asks/memoryEpisode.ts";
import { textKeywords } from "../asks/memorySignature.ts";
import { dayMs, keywordFScore, recency } from "../asks/scores.ts";
import { actingTools } from "../places/actingTools.ts";
import type { Surroundings } from "../places/destinations.ts";
import { pathsOfCall } from "../places/learnablePaths.ts";
import { fromHomeLocator } from "../places/locators.ts";
import { bindingFamily } from "../store/bindingFamily.ts";
import type { MemoryBinding } from "../store/memoryBinding.ts";
import type { MemoryStore } from "../store/memoryStore.ts";
import { looksLikeInstruction } from "./instructionLike.ts";

export interface Passage {
  readonly text: string;
  readonly keywords: readonly string[];
}

export interface FactRecord {
  readonly key: string;
  /** The path that the tool was given. */
  readonly source: string;
  /** The tool that read it; may be empty. */
  readonly tool: string;
  readonly passages: readonly Passage[];
  /** When it was read. */
  readonly captured: number;
}

const maxPassages = 8;
const maxCharacters = 160;
const minKeywords = 3;
const maxSources = 64;

const facts = bindingFamily("fact:", normalizeFact);

export const factKey = facts.key;
export const parseFact = facts.parse;

function normalizeFact({ key, value, updated }: MemoryBinding): FactRecord | null {
  const stored = parseJson(value);
  if (!isRecord(stored) || typeof stored.source !== "string" || !Array.isArray(stored.passages)) return null;
  const passages = stored.passages.flatMap((passage): Passage[] => {
    if (!isRecord(passage) || typeof passage.text !== "string" || !passage.text) return [];
    const { text, keywords } = passage;
    return [{ text, keywords: Array.isArray(keywords) ? texts(keywords) : textKeywords(text) }];
  });
  if (passages.length === 0) return null;
  const { source, tool, captured } = stored;
  return {
    key,
    source,
    tool: typeof tool === "string" ? tool : "",
    passages,
    captured: typeof captured === "number" ? captured : updated,
  };
}

/** The newest first. */
export function listFacts(store: MemoryStore): FactRecord[] {
  return facts.list(store).sort((one, other) => other.captured - one.captured);
}

/** Keeps what a turn read. What changed something tells nothing, and neither does what may hold credentials. */
export function learnFacts(
  store: MemoryStore,
  observations: readonly ToolCallObservation[],
  { now = Date.now() } = {},
): FactRecord[] {
  return observations.flatMap((call) => {
    const { tool, args, ok, output, at: captured } = call;
    if (!ok || !tool || actingTools.has(tool)) return [];
    const paths = pathsOfCall(call);
    const [source] = paths;
    // Also names that only stand in a pattern, such as that of the files to search.
    const named = [...paths, ...(isRecord(args) ? Object.values(args) : [])];
    if (!source || named.some(isSensitivePath)) return [];
    const passages = passagesFromOutput(output);
    return upsertFact(store, { source, tool, passages, captured }, { now }) ?? [];
  });
}

export function passagesFromOutput(output: unknown, max = maxPassages): Passage[] {
  if (typeof output !== "string") return [];
  const passages = new Map<string, Passage>();
  for (const line of withoutKeyBlocks(output).split("\n")) {
    if (passages.size >= max) break;
    const text = elideText(line.trim(), maxCharacters);
    if (!text || passages.has(text)) continue;
    const keywords = textKeywords(text);
    if (keywords.length < minKeywords || isSensitivePath(placeOf(line))) continue;
    if (redactForMemory(line).redactions.length > 0) continue;
    passages.set(text, { text, keywords });
  }
  return [...passages.values()];
}

/** The file that a line of a search was found in; of other lines the first word. */
function placeOf(line: string): string {
  return line.trim().split(/[\s:]/, 1)[0] ?? "";
}

const keyMarker = /-----(BEGIN|END) [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-----/g;

/** Single lines of a key don't look like one. Either end may be missing, where the output was cut. */
function withoutKeyBlocks(text: string): string {
  const kept: string[] = [];
  let start = 0;
  let isInKey = false;
  for (const { 0: marker, 1: side, index } of text.matchAll(keyMarker)) {
    if (side === "BEGIN" && !isInKey) kept.push(text.slice(start, index));
    isInKey = side === "BEGIN";
    start = index + marker.length;
  }
  if (!isInKey) kept.push(text.slice(start));
  return kept.join("\n");
}

export interface NewFact {
  source: string;
  tool?: string;
  passages: readonly Passage[];
  /** Default: now. */
  captured?: number;
}

/**
 * Replaces what is known of a source. One passage that reads like an instruction spoils all of the source, also what was
 * kept of it before.
 */
export function upsertFact(
  store: MemoryStore,
  { source, tool = "", passages, captured }: NewFact,
  { now = Date.now() } = {},
): FactRecord | null {
  if (!source || passages.length === 0 || isSensitivePath(source)) return null;
  const live = listFacts(store);
  const known = live.find((fact) => fact.source === source);
  if (passages.some(({ text }) => looksLikeInstruction(text))) {
    if (known) store.removeBindings([known.key]);
    return null;
  }
  const oldest = live.at(-1);
  if (!known && oldest && live.length >= maxSources) store.removeBindings([oldest.key]);
  const fact = { source, tool, captured: captured ?? now, passages: passages.slice(0, maxPassages) };
  return parseFact(store.putBinding(factKey(source), JSON.stringify(fact), { now }));
}

export interface ChosenPassage {
  passage: Passage;
  source: string;
  captured: number;
  score: number;
}

export interface FactOptions extends Partial<Surroundings> {
  now?: number;
  /** The most that are returned. */
  k?: number;
  halfLifeMs?: number;
}

/** The passages that have most to do with an ask, and don't say the same twice. */
export function retrieveFacts(
  store: MemoryStore,
  { questionKeywords }: Pick<MemorySignature, "questionKeywords">,
  { now, k = 2, halfLifeMs = 14 * dayMs, ...surroundings }: FactOptions = {},
): ChosenPassage[] {
  if (questionKeywords.length === 0) return [];
  const candidates = listFacts(store)
    .flatMap((fact) => {
      const { source, captured } = fact;
      const fitting = fact.passages.flatMap((passage): ChosenPassage[] => {
        const overlap = keywordFScore(passage.keywords, questionKeywords);
        const score = 2 * overlap + recency(captured, now, halfLifeMs);
        return overlap > 0 ? [{ passage, source, captured, score }] : [];
      });
      return fitting.length > 0 && isUnchanged(fact, surroundings) ? fitting : [];
    })
    .sort((one, other) => other.score - one.score || other.captured - one.captured);
  const chosen: ChosenPassage[] = [];
  const adjusted = ({ passage, score }: ChosenPassage) => {
    const said = chosen.map((other) => keywordFScore(passage.keywords, other.passage.keywords));
    return score - 3 * Math.max(0, ...said);
  };
  while (chosen.length < k && candidates.length > 0) {
    const scores = candidates.map(adjusted);
    const best = scores.indexOf(Math.max(...scores));
    chosen.push(...candidates.splice(best, 1));
  }
  return chosen;
}

/** Whether a source still says what was read there. A folder that was searched only has to be there. */
function isUnchanged({ source, captured }: FactRecord, { probe, home = "" }: Partial<Surroundings>): boolean {
  const found = probe?.(fromHomeLocator(source, home));
  return !found || (found.exists && found.changed <= captured);
}
