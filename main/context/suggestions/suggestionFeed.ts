/** Makes one ranked list of all that is suggested to the user. */
import type { SuggestionFeedItem, SuggestionSource } from "../../../common/pages/pageRecords.ts";
import { isRecord, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { learnedPreferenceKey } from "./learnedPreferences.ts";

/** What unblocks the user comes first. */
const sources = ["unblock", "speculation", "starter"] as const satisfies readonly SuggestionSource[];
/** Null for a suggestion that asks for nothing. */
export function makeFeedItem(source: SuggestionSource, raw: unknown): SuggestionFeedItem | null {
  // Anything that isn't a record is read as one without fields, so it ends as null instead of
  // throwing.
  const fields: UnknownRecord = isRecord(raw) ? raw : {};
  const intent = trimmed(fields.intent);
  if (!intent) return null;
  // Takes a list or a single tool. Names are trimmed before duplicates are removed, so "x" and "
  // x" become one.
  const tools = (Array.isArray(fields.tools) ? fields.tools : [fields.tools]).map(trimmed).filter(Boolean);
  const place = isRecord(fields.destination) ? textsOf(fields.destination, "locator", "label", "kind") : {};
  // The id is made of source and intent alone, so it stays the same when the feed is built again.
  // A destination without a locator is dropped whole, even if it has a label.
  return {
    id: `${source}:${intent}`,
    source,
    intent,
    tools: [...new Set(tools)],
    ...textsOf(fields, "reason", "action"),
    ...(place.locator && { destination: { ...place, locator: place.locator } }),
    ...numbersOf(fields, "confidence", "occurrences"),
  };
}

export interface SuggestionSources {
  unblock?: readonly unknown[];
  speculation?: readonly unknown[];
  starters?: readonly unknown[];
  /** The most taken first. */
  learnedPreferenceLabels?: readonly string[];
}

/** Best first, each ask once. */
export function buildSuggestionFeed(
  { unblock = [], speculation = [], starters = [], learnedPreferenceLabels = [] }: SuggestionSources,
  { max = Number.POSITIVE_INFINITY } = {},
): SuggestionFeedItem[] {
  // Labels go through the same cleaning as the intents below, so a learned "known" matches the ask
  // "Known?". Those that can't be kept are dropped.
  const keys = learnedPreferenceLabels.map(learnedPreferenceKey).filter((key) => key !== null);
  // Duplicates go first, which leaves ranks without gaps from 0. An ask that was never taken gets
  // the size of the map, one past the last rank.
  const ranks = new Map([...new Set(keys)].map((key, rank) => [key, rank]));
  // These keys become each item's source, and the cast hides a wrong one from the type check. That
  // is why the list called starters is entered as starter.
  const ranked = Object.entries({ unblock, speculation, starter: starters })
    .flatMap(([source, raws]) => raws.flatMap((raw) => makeFeedItem(source as SuggestionSource, raw) ?? []))
    .map((item) => ({
      item,
      source: sources.indexOf(item.source),
      learned: ranks.get(learnedPreferenceKey(item.intent) ?? "") ?? ranks.size,
      confidence: item.confidence ?? 0,
    }))
    .sort(
      (one, other) =>
        one.source - other.source ||
        one.learned - other.learned ||
        other.confidence - one.confidence ||
        (one.item.intent < other.item.intent ? -1 : 1),
    );
  // The list is sorted already, so the first item with an intent is its best. Here the exact words
  // count: asks that differ in case or closing marks both stay.
  const feed = new Map<string, SuggestionFeedItem>();
  for (const { item } of ranked) if (!feed.has(item.intent)) feed.set(item.intent, item);
  // Cut last, so that duplicates don't use up places.
  return [...feed.values()].slice(0, max);
}

/**
 * Blanks around the id don't matter, but case does.
 */
export function findFeedItem(feed: readonly SuggestionFeedItem[], id: string): SuggestionFeedItem | null {
  return feed.find((item) => item.id === id.trim()) ?? null;
}

/** Whether anything was suggested, and whether the user asked for just that. */
export function speculationOutcome(
  shown: readonly { intent?: unknown }[],
  prompt: string,
): { predicted: boolean; accepted: boolean } {
  // Blank intents count neither as shown nor as a match, so an empty prompt is never accepted.
  const intents = shown.map(({ intent }) => trimmed(intent)).filter(Boolean);
  return { predicted: intents.length > 0, accepted: intents.includes(prompt.trim()) };
}

/** The fields that hold more than blanks. */
function textsOf<Name extends string>(
  record: UnknownRecord,
  ...names: Name[]
): Partial<Record<Name, string>> {
  const entries = names.map((name) => [name, trimmed(record[name])]).filter(([, text]) => text);
  return Object.fromEntries(entries);
}

function numbersOf<Name extends string>(
  record: UnknownRecord,
  ...names: Name[]
): Partial<Record<Name, number>> {
  // Nothing is converted: the text "1", NaN and the infinities are left out, and the key with
  // them.
  const entries = names.filter((name) => Number.isFinite(record[name])).map((name) => [name, record[name]]);
  return Object.fromEntries(entries) as Partial<Record<Name, number>>;
}
