/** Keeps the newest notices, what the user has seen of them, and what was announced once for all. */
import { randomUUID } from "node:crypto";
import type { NotificationFeed, NotificationItem } from "../../../common/notifications.ts";
import type { EventAnswer } from "../../../common/personalAgent.ts";
import { isRecord, textOf } from "../../../common/records.ts";

export type NewNotification = Pick<NotificationItem, "kind" | "title"> &
  Partial<Pick<NotificationItem, "detail" | "link" | "eventId">>;

export interface NotificationState {
  items: NotificationItem[];
  /** The time of the newest notice that the user has seen. */
  seenThrough: string;
  announced: string[];
}

export interface NotificationCenterOptions {
  store: { read(): unknown; write(state: NotificationState): void };
  now?: () => string;
  id?: () => string;
  max?: number;
  onChange?: (feed: NotificationFeed) => void;
}

export interface NotificationCenter {
  add(notice: NewNotification): NotificationItem | null;
  /** Adds it only the first time that this installation uses the key. */
  announceOnce(key: string, notice: NewNotification): NotificationItem | null;
  skipAnnouncements(keys: readonly string[]): void;
  feed(): NotificationFeed;
  /** Shows under the notice of an event what the user said to it. */
  noteAnswer(eventId: string, answer: EventAnswer): void;
  /** The time of the newest notice seen. */
  markSeen(through: unknown): NotificationFeed;
  /** Stores it all anew, after the store came to keep other things. */
  save(): void;
}

export function createNotificationCenter({
  store,
  now = () => new Date().toISOString(),
  id = randomUUID,
  max = 100,
  onChange = () => {},
}: NotificationCenterOptions): NotificationCenter {
  const state = normalizeNotificationState(store.read());

  function save(): void {
    try {
      store.write(state);
    } catch {
      // The next change tries again.
    }
  }

  function feed(): NotificationFeed {
    const notifications = state.items.toSorted((one, other) =>
      one.ts === other.ts ? 0 : one.ts < other.ts ? 1 : -1,
    );
    return { notifications, unreadCount: state.items.filter(({ ts }) => ts > state.seenThrough).length };
  }

  function add({ kind, title, detail = "", link = "", eventId }: NewNotification): NotificationItem | null {
    if (!kind || !title) return null;
    const item: NotificationItem = {
      id: id(),
      ts: now(),
      kind,
      title,
      detail,
      link,
      ...(eventId && { eventId }),
    };
    state.items = [item, ...state.items].slice(0, max);
    save();
    onChange(feed());
    return item;
  }

  return {
    add,
    announceOnce(key, notice) {
      if (!key || state.announced.includes(key)) return null;
      state.announced.push(key);
      return add(notice);
    },
    skipAnnouncements(keys) {
      const fresh = keys.filter((key) => key && !state.announced.includes(key));
      if (fresh.length === 0) return;
      state.announced.push(...fresh);
      save();
    },
    feed,
    noteAnswer(eventId, answer) {
      if (!state.items.some((item) => item.eventId === eventId)) return;
      state.items = state.items.map((item) => (item.eventId === eventId ? { ...item, answer } : item));
      save();
      onChange(feed());
    },
    markSeen(through) {
      if (typeof through === "string" && through > state.seenThrough) {
        state.seenThrough = through;
        save();
        onChange(feed());
      }
      return feed();
    },
    save,
  };
}

function normalizeNotificationState(value: unknown): NotificationState {
  const { items, seenThrough, announced } = isRecord(value) ? value : {};
  const isText = (field: unknown): field is string => typeof field === "string";
  return {
    items: (Array.isArray(items) ? items : [])
      .filter(isRecord)
      .filter(({ id, ts, kind, title }) => [id, ts, kind, title].every(isText))
      .map((item) => ({ ...item, detail: textOf(item.detail), link: textOf(item.link) }) as NotificationItem),
    seenThrough: textOf(seenThrough),
    announced: Array.isArray(announced) ? announced.filter(isText) : [],
  };
}
