/** What was taken of the feeds and what waits, as it is stored. */
import { isCount, isRecord, recordOf, type UnknownRecord } from "../../../common/records.ts";
import type { FeedEvent } from "../../../common/settings/feedStatus.ts";
import { type FeedItem, feedKeyOf } from "./feedIndex.ts";

export interface InstalledFeedItem extends FeedItem {
  appliedAt: number;
  document: unknown;
}

export interface OfferedFeedItem extends FeedItem {
  seenAt: number;
}

export interface FeedState {
  schemaVersion: 1;
  /** Whom the documents are meant for: "public", or one workspace. */
  scope: string;
  /** Of the last index of which nothing was left out; else empty. */
  indexEtag: string;
  /** Each by its key. */
  items: Record<string, InstalledFeedItem>;
  available: Record<string, OfferedFeedItem>;
  /** Newest first. */
  history: Record<string, FeedEvent[]>;
}

/**
 * Holds for each item's history by itself, while maxHistories bounds how many items have one.
 */
const maxEvents = 20;
const maxHistories = 64;

export function emptyFeedState(scope: string): FeedState {
  return { schemaVersion: 1, scope, indexEtag: "", items: {}, available: {}, history: {} };
}

/** What is stored for another scope counts for nothing. */
export function parseFeedState(value: unknown, scope: string): FeedState {
  // Another schema version is dropped in the same way: the result is empty and carries the scope
  // asked for, with no etag left from before.
  if (!isRecord(value) || value.schemaVersion !== 1 || value.scope !== scope) return emptyFeedState(scope);
  // A time that isn't a count becomes 0, and the item stays.
  const time = (at: unknown) => (isCount(at) ? at : 0);
  // Cut before empty histories are filtered out, so those take up places too.
  const histories = Object.entries(recordOf(value.history)).slice(0, maxHistories);
  return {
    schemaVersion: 1,
    scope,
    indexEtag: text(value.indexEtag),
    items: readItems(value.items, ({ appliedAt, document }) => ({ appliedAt: time(appliedAt), document })),
    available: readItems(value.available, ({ seenAt }) => ({ seenAt: time(seenAt) })),
    history: Object.fromEntries(
      histories
        .map(([key, events]) => [key, (Array.isArray(events) ? events : []).flatMap(eventOf)] as const)
        .filter(([, events]) => events.length > 0)
        .map(([key, events]) => [key, events.slice(0, maxEvents)]),
    ),
  };
}

/**
 * Reads both item lists. What they share is checked here, and the callback adds the fields that
 * only one of them has. A faulty record is left out without an error.
 */
function readItems<More>(
  value: unknown,
  more: (record: UnknownRecord) => More,
): Record<string, FeedItem & More> {
  return Object.fromEntries(
    Object.entries(recordOf(value)).flatMap(([key, record]) => {
      // The key decides what feed and id are, whatever the record says. The first slash divides
      // it: "models/a/b" gives "models" and "a/b". A key that doesn't fit gives undefined for both
      // and is dropped below.
      const [, feed, id] = /^([^/]+)\/(.+)$/.exec(key) ?? [];
      if (!feed || !id || !isRecord(record)) return [];
      // A revision that is missing or no number becomes 0 and keeps the record, while 1.5 or -1
      // removes it in the next line.
      const revision = Number.isFinite(record.revision) ? Number(record.revision) : 0;
      if (!Number.isSafeInteger(revision) || revision < 0) return [];
      const item = { ...textsOf(record), feed, id, title: text(record.title) || id, revision };
      return [[key, { ...item, ...more(record) }] as const];
    }),
  );
}

/**
 * Gives a list of one or none, so that flatMap drops unusable events.
 */
function eventOf(value: unknown): FeedEvent[] {
  if (!isRecord(value) || (value.event !== "applied" && value.event !== "withdrawn")) return [];
  const { event, at, revision, title, previousVersion } = value;
  // Takes the digest out, since a history event has none.
  const { digest: _, ...texts } = textsOf(value);
  return [
    {
      ...texts,
      event,
      at: isCount(at) ? at : 0,
      title: text(title),
      revision: isCount(revision) ? revision : 0,
      previousVersion: text(previousVersion),
    },
  ];
}

/**
 * Turns each missing or wrongly typed text into "", so the readers above needn't check them one by
 * one.
 */
const textsOf = ({ version, digest, notes, issuedAt }: UnknownRecord) => ({
  version: text(version),
  digest: text(digest),
  notes: text(notes),
  issuedAt: text(issuedAt),
});

const text = (value: unknown) => (typeof value === "string" ? value : "");

/**
 * Changes the history of the given state in place and returns nothing; storing it is left to the
 * caller.
 */
export function noteFeedEvent(
  { history }: FeedState,
  item: FeedItem,
  happened: Pick<FeedEvent, "at" | "event" | "previousVersion">,
): void {
  // The same key as in items and available, so an item's history can be found from either.
  const key = feedKeyOf(item);
  const { title, version, revision, notes, issuedAt } = item;
  const event = { ...happened, title, version, revision, notes, issuedAt };
  // Put in front to keep the newest first; the twenty-first event falls off the end.
  history[key] = [event, ...(history[key] ?? [])].slice(0, maxEvents);
  // The item just noted is exempt, so its new event can't be removed again at once.
  const others = Object.keys(history).filter((other) => other !== key);
  // Object.keys gives these keys in the order in which they were first added, so the earliest go
  // first. With 64 others, 64 + 1 - 64 = 1 is deleted; with 63 none is.
  for (const oldest of others.slice(0, Math.max(0, others.length + 1 - maxHistories))) delete history[oldest];
}
