/** Counts which suggested asks the user took. The counts follow the user to other machines, where they are merged. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import { tokenPrefixes } from "../../../common/settings/tokenPrefixes.ts";
import { cleanText } from "../../../common/text/text.ts";

export interface LearnedPreference {
  label: string;
  /** How often it was taken. */
  count: number;
  /** When it was taken last. */
  last: number;
  /** Rises with each change on a machine. */
  version: number;
  updatedAt: number;
}

export interface LearnedPreferences {
  schemaVersion: 1;
  /** By the label in lower case. */
  entries: Record<string, LearnedPreference>;
}

const maxEntries = 60;
const maxCharacters = 80;

/** What may tell of places or credentials never leaves the machine this way. */
const refused = [
  /[\\/]/,
  /\b[a-z]:/i,
  /(?:^|\s)~/,
  /\b(?:api[ _-]?key|token|secret|password)\b/i,
  new RegExp(String.raw`\b(?:${Object.values(tokenPrefixes).join("|")}|sk_)[\w.-]{4}`, "i"),
];

/** Null for a text that isn't kept. */
export function cleanPreferenceLabel(text: unknown): string | null {
  if (typeof text !== "string") return null;
  const label = cleanText(text)
    .replace(/(?<![.!?…])[.!?…]+$/, "")
    .trimEnd();
  if (!label || label.length > maxCharacters || refused.some((pattern) => pattern.test(label))) return null;
  return label;
}

export function learnedPreferenceKey(text: unknown): string | null {
  return cleanPreferenceLabel(text)?.toLowerCase() ?? null;
}

export function normalizeLearnedPreferences(value: unknown): LearnedPreferences {
  const isKnown = isRecord(value) && value.schemaVersion === 1 && isRecord(value.entries);
  const stored = isKnown ? Object.entries(value.entries as UnknownRecord) : [];
  return documentOf(
    stored.flatMap(([key, entry]) => {
      const preference = normalizePreference(entry);
      return preference && learnedPreferenceKey(preference.label) === key ? [preference] : [];
    }),
  );
}

function normalizePreference(value: unknown): LearnedPreference | null {
  if (!isRecord(value)) return null;
  const label = cleanPreferenceLabel(value.label);
  const { count, last, version, updatedAt } = value;
  if (!label || !isWhole(count, 1) || !isWhole(last, 0) || !isWhole(version, 1) || !isWhole(updatedAt, 0)) {
    return null;
  }
  return { label, count, last, version, updatedAt };
}

function isWhole(value: unknown, least: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least;
}

function documentOf(preferences: readonly LearnedPreference[]): LearnedPreferences {
  const kept = preferences.toSorted(byUse).slice(0, maxEntries);
  return {
    schemaVersion: 1,
    entries: Object.fromEntries(kept.map((preference) => [preference.label.toLowerCase(), preference])),
  };
}

/** The most taken first. */
function byUse(one: LearnedPreference, other: LearnedPreference): number {
  const isBefore = one.label.toLowerCase() < other.label.toLowerCase();
  return other.count - one.count || other.last - one.last || (isBefore ? -1 : 1);
}

/** The document with one more use of a suggestion. */
export function recordLearnedPreference(document: unknown, text: unknown, now: number): LearnedPreferences {
  const known = normalizeLearnedPreferences(document);
  const label = cleanPreferenceLabel(text);
  if (!label || !isWhole(now, 0)) return known;
  const key = label.toLowerCase();
  const old = Object.hasOwn(known.entries, key) ? known.entries[key] : undefined;
  const others = Object.values(known.entries).filter((preference) => preference !== old);
  const preference = {
    label,
    count: Math.min(Number.MAX_SAFE_INTEGER, (old?.count ?? 0) + 1),
    last: now,
    version: (old?.version ?? 0) + 1,
    updatedAt: now,
  };
  return documentOf([preference, ...others]);
}

/** The same whichever comes first, so that machines which merge in any order agree. */
export function mergeLearnedPreferences(one: unknown, other: unknown): LearnedPreferences {
  const merged = new Map(Object.entries(normalizeLearnedPreferences(one).entries));
  for (const [key, theirs] of Object.entries(normalizeLearnedPreferences(other).entries)) {
    const ours = merged.get(key);
    merged.set(key, ours ? newerOf(ours, theirs) : theirs);
  }
  return documentOf([...merged.values()]);
}

function newerOf(one: LearnedPreference, other: LearnedPreference): LearnedPreference {
  const difference = one.version - other.version || one.updatedAt - other.updatedAt;
  if (difference !== 0) return difference > 0 ? one : other;
  return JSON.stringify(one) <= JSON.stringify(other) ? one : other;
}

/** The most taken first. */
export function learnedPreferenceLabels(document: unknown, count = maxEntries): string[] {
  const { entries } = normalizeLearnedPreferences(document);
  // Sorted again: a record puts keys that are whole numbers first.
  return Object.values(entries)
    .sort(byUse)
    .slice(0, count)
    .map(({ label }) => label);
}
