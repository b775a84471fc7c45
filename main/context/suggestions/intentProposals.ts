/** Finds what the user is likely to ask for next: short asks that came on several occasions. */

import { isSuccessful, type MemoryEpisode } from "../memory/asks/memoryEpisode.ts";
import { occasionsOf } from "../memory/asks/occasions.ts";
import type { ScoredPrecedent } from "../memory/asks/precedents.ts";
import type { DestinationKind } from "../memory/places/destinations.ts";

export interface IntentProposal {
  intent: string;
  tools: string[];
  /** Compared to the strongest, which has 1. */
  confidence: number;
  occurrences: number;
  destination?: ProposedPlace;
}

export interface ProposedPlace {
  locator: string;
  label: string;
  kind?: DestinationKind;
}

export interface ProposalOptions {
  max?: number;
  instincts?: Record<string, { acceptRate: number }> | null;
  /** The folder in which the user works. */
  destination?: (Omit<ProposedPlace, "label"> & { path?: string; label?: string }) | null;
}

const minOccasions = 2;
const maxCharacters = 80;
const maxWords = 12;

/** One ask, over all the times it was made. */
interface Group {
  intent: string;
  tools: string[];
  score: number;
  episodes: MemoryEpisode[];
  anchored: number;
  prefixes: Set<string>;
}

export function proposeIntents(
  precedents: readonly ScoredPrecedent[],
  { max = 3, instincts = null, destination = null }: ProposalOptions = {},
): IntentProposal[] {
  const groups = new Map<string, Group>();
  const isAnchored = ({ cwd }: MemoryEpisode) =>
    Boolean(cwd && destination && (cwd === destination.locator || cwd === destination.path));
  for (const { episode, score } of precedents) {
    if (!isSuccessful(episode) || !(score > 0)) continue;
    const { prefix, rest } = splitPrefix(episode.intent);
    const intent = shortAsk(rest);
    if (!intent || holdsDetail(intent)) continue;
    const group = groups.get(intent) ?? newGroup(intent, episode);
    groups.set(intent, group);
    group.score += score;
    group.episodes.push(episode);
    if (isAnchored(episode)) group.anchored++;
    if (prefix) group.prefixes.add(prefix);
  }
  const proposed = [...groups.values()]
    .filter(
      ({ prefixes, episodes, intent }) =>
        prefixes.size < 2 && occasionsOf(episodes, () => intent).length >= minOccasions,
    )
    .map((group) => ({ ...group, strength: strengthOf(group, instincts) }))
    .sort(
      (one, other) =>
        other.strength - one.strength ||
        other.episodes.length - one.episodes.length ||
        (one.intent < other.intent ? -1 : 1),
    )
    .slice(0, max);
  const strongest = proposed[0]?.strength || 1;
  return proposed.map(({ intent, tools, episodes, anchored, strength }, index) => ({
    intent,
    tools,
    confidence: index === 0 ? 1 : Math.round((strength / strongest) * 100) / 100,
    occurrences: episodes.length,
    ...(anchored > 0 && destination && { destination: placeOf(destination) }),
  }));
}

function newGroup(intent: string, { tools }: MemoryEpisode): Group {
  return { intent, tools, score: 0, episodes: [], anchored: 0, prefixes: new Set() };
}

function placeOf({ locator, label = "", kind }: NonNullable<ProposalOptions["destination"]>): ProposedPlace {
  return { locator, label, ...(kind && { kind }) };
}

/** Repeating and being done in the present folder speak for an ask; so does that others accept its tools. */
function strengthOf(
  { score, episodes, anchored, tools }: Group,
  instincts: ProposalOptions["instincts"],
): number {
  const count = episodes.length;
  const strength = score * (1 + 0.1 * (count - 1)) * (1 + (0.25 * anchored) / count);
  const rates = tools.flatMap((tool) => {
    const rate = instincts && Object.hasOwn(instincts, tool) ? instincts[tool]?.acceptRate : undefined;
    return rate !== undefined && Number.isFinite(rate) ? [rate] : [];
  });
  if (rates.length === 0) return strength;
  const mean = rates.reduce((sum, rate) => sum + rate, 0) / rates.length;
  return Math.max(0, strength * (1 + (0.5 / count) * (mean - 0.5) * 2));
}

const leadingPath = /^(?:\/|~\/|\.{1,2}\/)\S*\s+/;
const leadingLabel = /^[a-z0-9][a-z0-9_.-]{0,20}:\s+/i;

/** A place or subject in front, as in "api: run the tests". */
function splitPrefix(intent: string): { prefix: string; rest: string } {
  let rest = intent.trim();
  for (let round = 0; round < 2; round++) rest = rest.replace(leadingPath, "").replace(leadingLabel, "");
  return {
    prefix: intent
      .trim()
      .slice(0, intent.trim().length - rest.length)
      .trim(),
    rest,
  };
}

/** The ask itself or its first sentence, when that is short enough to offer; else empty. */
function shortAsk(ask: string): string {
  if (isShort(ask)) return ask;
  const [sentence = ""] = /^[^\n\r]*?[.!?](?=\s|$)/.exec(ask) ?? [];
  return isShort(sentence) ? sentence : "";
}

function isShort(text: string): boolean {
  return !/[\n\r]/.test(text) && text.length <= maxCharacters && text.split(/\s+/).length <= maxWords;
}

/** Something that was meant once: an address, a commit, an issue, a long number or a quotation. */
function holdsDetail(ask: string): boolean {
  return /https?:\/\/|\b(?=[a-f]*\d)[\da-f]{7,}\b|#\d|\d{6}|["“”][^"“”]{40,}["“”]/i.test(ask);
}
