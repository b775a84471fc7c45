/** The list of what the makers deliver, and which of it is meant for this program. */
import { isRecord, textOf, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { shortField } from "../../../common/text/text.ts";

export interface FeedItem {
  feed: string;
  id: string;
  title: string;
  version: string;
  revision: number;
  /** SHA-256 of the document's text. */
  digest: string;
  notes: string;
  issuedAt: string;
}

/**
 * What is added here serves to choose an item or is told by the index alone; the stored state
 * builds on FeedItem without it.
 */
export interface IndexedFeedItem extends FeedItem {
  bytes: number;
  minAppVersion: string;
  maxAppVersion: string;
  /** Empty: all of them. */
  platforms: string[];
  audience: "internal" | "public";
}

/**
 * Bounds the size an index may announce and, when the document is fetched, the length of its text.
 */
export const maxDocumentBytes = 1_048_576;
const maxItems = 200;

/**
 * Allows no slash, so a key splits clearly into feed and id, and no dot in front, so neither can
 * be ".." when they become parts of a URL path.
 */
export const feedName = /^[a-z0-9][a-z0-9._-]{0,63}$/;
export const feedKeyOf = ({ feed, id }: Pick<FeedItem, "feed" | "id">) => `${feed}/${id}`;

/**
 * Gives an error only when the index as a whole can't be read. A faulty entry is dropped without a
 * word and the others stay.
 */
export function parseFeedIndex(value: unknown): { items: IndexedFeedItem[]; error: string } {
  if (!isRecord(value)) return { items: [], error: "index is not an object" };
  // Number() lets the text "1" pass as well as the number.
  if (Number(value.format) !== 1) {
    return { items: [], error: `unsupported feed index format ${textOf(value.format)}` };
  }
  const found = new Map<string, IndexedFeedItem>();
  // Cut before the entries are checked, so faulty ones and duplicates use up the 200 places too.
  for (const entry of Array.isArray(value.items) ? value.items.slice(0, maxItems) : []) {
    const item = isRecord(entry) && itemOf(entry);
    // Of two entries with the same key the first stays.
    if (item && !found.has(feedKeyOf(item))) found.set(feedKeyOf(item), item);
  }
  // The order depends on the keys alone, not on how the index was written. Keys in a Map are
  // unique, so the comparison needs no case for equal ones.
  const items = [...found.entries()].sort(([one], [other]) => (one < other ? -1 : 1));
  return { items: items.map(([, item]) => item), error: "" };
}

function itemOf(entry: UnknownRecord): IndexedFeedItem | null {
  // Put in lower case before the test, so "Models" passes as "models".
  const [feed, id] = [entry.feed, entry.id].map((name) => shortField(name, 64).toLowerCase());
  const digest = shortField(entry.digest, 64).toLowerCase();
  const [revision, bytes] = [Number(entry.revision), Number(entry.bytes)];
  if (!feed || !id || !feedName.test(feed) || !feedName.test(id) || !/^[0-9a-f]{64}$/.test(digest)) {
    return null;
  }
  // Number(null) is 0 and would pass as a revision, hence the check of the raw value. A missing
  // revision becomes NaN and fails the first test.
  if (!Number.isSafeInteger(revision) || revision < 0 || entry.revision === null) return null;
  if (!Number.isSafeInteger(bytes) || bytes < 1 || bytes > maxDocumentBytes) return null;
  // Anything but a list counts as an empty one, which means every platform.
  const platforms = Array.isArray(entry.platforms) ? entry.platforms : [];
  return {
    feed,
    id,
    title: shortField(entry.title, 120) || id,
    version: shortField(entry.version, 32) || `r${revision}`,
    revision,
    digest,
    bytes,
    notes: shortField(entry.notes, 400),
    issuedAt: shortField(entry.issuedAt, 40),
    minAppVersion: shortField(entry.minAppVersion, 32),
    maxAppVersion: shortField(entry.maxAppVersion, 32),
    platforms: platforms
      .map((platform) => shortField(platform, 16))
      .filter(Boolean)
      .slice(0, 8),
    audience: trimmed(entry.audience).toLowerCase() === "internal" ? "internal" : "public",
  };
}

export function isApplicable(
  { audience, platforms, minAppVersion, maxAppVersion }: IndexedFeedItem,
  { appVersion, platform }: { appVersion: string; platform: string },
): boolean {
  // Decided before all else: no version or platform makes an internal item applicable.
  if (audience === "internal") return false;
  if (platforms.length > 0 && !platforms.includes(platform)) return false;
  // Without a known app version the two version limits are passed over, though audience and
  // platform have already been checked.
  if (!appVersion) return true;
  // Both limits are inclusive, and an empty one doesn't bind.
  return (
    (!minAppVersion || compareAppVersions(appVersion, minAppVersion) >= 0) &&
    (!maxAppVersion || compareAppVersions(appVersion, maxAppVersion) <= 0)
  );
}

/** -1, 0 or 1. Whatever stands behind a "-" or a "+" makes a version older than the one without. */
export function compareAppVersions(one: string, other: string): number {
  const parse = (version: string) => {
    // "v1.2.0-beta+5" gives the core "1.2.0" and the tag "beta"; what follows the second sign is
    // ignored.
    const [core = "", tag = ""] = version.replace(/^v/, "").split(/[-+]/);
    // A part that doesn't start with a number counts as 0.
    return { numbers: core.split(".").map((part) => Number.parseInt(part, 10) || 0), tag };
  };
  const [left, right] = [parse(one), parse(other)];
  // Runs to the longer of the two and fills up with zeros, so "1.2" equals "1.2.0", and 1.10 is
  // newer than 1.9 because numbers are compared, not text.
  for (let at = 0; at < Math.max(left.numbers.length, right.numbers.length); at++) {
    const difference = Math.sign((left.numbers[at] ?? 0) - (right.numbers[at] ?? 0));
    if (difference !== 0) return difference;
  }
  if (left.tag === right.tag) return 0;
  // Reached only with equal numbers and different tags: "1.0.0-rc1" against "1.0.0" gives -1.
  if (!left.tag || !right.tag) return left.tag ? -1 : 1;
  // Tags are compared as text, so "beta.10" comes before "beta.9".
  return left.tag < right.tag ? -1 : 1;
}
