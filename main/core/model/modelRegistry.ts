/** The models that a delivered document adds to the maker's own. */
import { isRecord, textOf } from "../../../common/records.ts";
import { shortField } from "../../../common/text/text.ts";

export type Audience = "internal" | "public";
/**
 * A value other than yes or no, in upper or lower case, is kept as "unknown", so a missing field
 * is never read as "no".
 */
export type Known = "yes" | "no" | "unknown";

export interface ModelRegistryEntry {
  id: string;
  variant: string;
  title: string;
  summary: string;
  audience: Audience;
  toolParser: Known;
  thinking: Known;
  /** YYYY-MM-DD, or empty. */
  measuredAt: string;
  source: string;
  delivered: true;
}

/**
 * `entries` counts the items of the delivered list; the others are lengths given to `shortField`.
 */
export const modelRegistryLimits = {
  entries: 64,
  id: 64,
  variant: 200,
  title: 120,
  summary: 600,
  source: 200,
};

let entries: readonly ModelRegistryEntry[] = [];

/** Replaces the whole list. */
export function setRegistryEntries(list: readonly ModelRegistryEntry[]): void {
  // The array is kept and not copied, so a caller that changes it later changes what
  // `registryModels` returns.
  entries = list;
}

/** What an audience may see, without the given ids. */
export function registryModels(audience: Audience, except: readonly string[] = []): ModelRegistryEntry[] {
  // The internal audience sees public entries too. Ids are compared exactly and parsed ones are
  // lower case, so "Big-1" in `except` doesn't hide "big-1".
  return entries.filter(
    (entry) => (audience === "internal" || entry.audience === "public") && !except.includes(entry.id),
  );
}

/**
 * `error` is set only when the document as a whole is refused; an unusable entry is dropped
 * without a word.
 */
export function parseModelRegistry(document: unknown): { entries: ModelRegistryEntry[]; error: string } {
  if (!isRecord(document)) return { entries: [], error: "model registry document is not an object" };
  // `Number` lets the text "1" pass as well as the number 1.
  if (Number(document.format) !== 1) {
    return { entries: [], error: `unsupported model registry format ${textOf(document.format)}` };
  }
  const found = new Map<string, ModelRegistryEntry>();
  // Cut before the entries are checked, so bad and repeated ones use up places among the 64.
  const listed = Array.isArray(document.entries)
    ? document.entries.slice(0, modelRegistryLimits.entries)
    : [];
  for (const value of listed) {
    const entry = normalizeModelRegistryEntry(value);
    // The first entry of an id wins, and the map keeps the document's order.
    if (entry && !found.has(entry.id)) found.set(entry.id, entry);
  }
  return { entries: [...found.values()], error: "" };
}

export function normalizeModelRegistryEntry(value: unknown): ModelRegistryEntry | null {
  if (!isRecord(value)) return null;
  // One more than allowed, so that a longer id is refused and not cut into another one.
  const id = shortField(value.id, modelRegistryLimits.id + 1).toLowerCase();
  // `registryRoutes` puts the id into an address as a path segment, so a slash must not pass here.
  if (!/^[a-z0-9][a-z0-9._-]{0,63}$/.test(id)) return null;
  const variant = shortField(value.variant, modelRegistryLimits.variant);
  // Only the shape is checked below: "2026-13-45" would pass.
  const measuredAt = shortField(value.measuredAt, 10);
  return {
    id,
    variant: /^[\w.:@/+-]+$/.test(variant) ? variant : "",
    title: shortField(value.title, modelRegistryLimits.title) || id,
    summary: shortField(value.summary, modelRegistryLimits.summary),
    audience: shortField(value.audience, 10).toLowerCase() === "internal" ? "internal" : "public",
    toolParser: known(value.toolParser),
    thinking: known(value.thinking),
    measuredAt: /^\d{4}-\d{2}-\d{2}$/.test(measuredAt) ? measuredAt : "",
    source: shortField(value.source, modelRegistryLimits.source),
    delivered: true,
  };
}

function known(value: unknown): Known {
  const text = shortField(value, 8).toLowerCase();
  return text === "yes" || text === "no" ? text : "unknown";
}
