/** What the user has written stays with the chat that it is meant for, until it is sent there. */
import { isRecord, parseJson, textOf } from "../../../../common/records.ts";
import {
  type ChatWindowState,
  type Draft,
  draftOf,
  draftPlace,
  emptyDraft,
  type Message,
  newChat,
} from "./chatState.ts";
import { type PageStorage, readStored, writeStored } from "./pageStorage.ts";
import type { RootContext } from "./rootContext.ts";

const draftsKey = "mivo:composer-draft";
/** Up to here, texts are stored with each key press, as the page may end at any time. More would make typing slow. */
const maxQuickCharacters = 20_000;
const saveDelayMs = 300;
/** The page's storage holds little more, and would then take nothing. */
const maxStoredCharacters = 2_000_000;
/** Nothing stands before it, so that the answer only tells whether there is a log. */
const logStart = 1;

export interface Drafts {
  /** Without a place it is the draft in the composer. */
  changeDraft(change: Partial<Draft> | ((draft: Draft) => Partial<Draft>), place?: string): void;
  /** What was written on since the user began a chat goes there. */
  adoptDraft(id: string): void;
  /** What a trigger has prepared is void, or from now on a text like any other. */
  endPrefill(key: string, options: { keepsText: boolean }): void;
  /** Stores them at once, for a page that is about to go. */
  saveDrafts(): void;
  followDrafts(): () => void;
}

export function createDrafts({ api, store, storage, schedule }: RootContext): Drafts {
  const drafts: Drafts = {
    changeDraft(change, place = draftPlace(store.get())) {
      const before = draftOf(store.get(), place);
      const draft = { ...before, ...(typeof change === "function" ? change(before) : change) };
      const others = [...store.get().drafts].filter(([other]) => other !== place);
      store.set({ drafts: new Map(isEmpty(draft) ? others : [...others, [place, draft]]) });
    },
    adoptDraft(id) {
      const written = draftOf(store.get(), newChat);
      drafts.changeDraft(emptyDraft, newChat);
      drafts.changeDraft((draft) => joined(draft, written), id);
    },
    endPrefill(key, { keepsText }) {
      const prepared = draftOf(store.get(), key);
      drafts.changeDraft(emptyDraft, key);
      if (keepsText) drafts.changeDraft((draft) => joined(draft, prepared), newChat);
    },
    saveDrafts: () => saveDrafts(storage, store.get()),
    followDrafts() {
      let saved = store.get();
      let isWaiting = false;
      const save = () => {
        isWaiting = false;
        saved = store.get();
        drafts.saveDrafts();
      };
      const ends = [
        store.subscribe(() => {
          const { drafts: now, settings } = store.get();
          if (isWaiting || (now === saved.drafts && settings === saved.settings)) return;
          if (countCharacters(now.values()) <= maxQuickCharacters) return save();
          isWaiting = true;
          schedule(save, saveDelayMs);
        }),
        api.onSessionsChanged(({ sessions }) => void forgetDeleted(sessions).catch(() => {})),
      ];
      void forgetDeleted([]).catch(() => {});
      return () => {
        for (const end of ends) end();
      };
    },
  };

  /** A chat that is deleted takes along what was written for it. The list lacks others, too: runs of hooks, for one. */
  async function forgetDeleted(sessions: readonly { id: string }[]): Promise<void> {
    const { activePrefillKey, drafts: kept } = store.get();
    const known = new Set([newChat, activePrefillKey, ...sessions.map(({ id }) => id)]);
    for (const place of kept.keys()) {
      if (known.has(place)) continue;
      const { isGone } = await api.loadSession(place, logStart);
      if (isGone) drafts.changeDraft(emptyDraft, place);
    }
  }
  return drafts;
}

/** Two messages as one. */
export function joined(first: Message, second: Message): Message {
  return {
    text: [first.text, second.text].filter((text) => text.trim()).join("\n\n"),
    images: [...first.images, ...second.images],
  };
}

/** What waits in a draft and what is written there. The user may be typing at its end. */
export function withQueue(draft: Draft): Message {
  return joined(draft.queue.reduce<Message>(joined, emptyDraft), draft);
}

function countCharacters(drafts: Iterable<Draft>): number {
  let count = 0;
  for (const { text, queue } of drafts) {
    count += text.length;
    for (const waiting of queue) count += waiting.text.length;
  }
  return count;
}

function isEmpty({ text, images, queue, folder, error, imageError }: Draft): boolean {
  return !text && images.length === 0 && queue.length === 0 && !folder && !error && !imageError;
}

interface StoredDraft {
  place: string;
  text: string;
  queue: string[];
  folder: string;
  isPrefill: boolean;
}

/** Only texts are stored, and nothing while chats aren't kept. */
function saveDrafts(storage: PageStorage | undefined, state: ChatWindowState): void {
  const { drafts, settings, activePrefillKey } = state;
  if (!settings) return;
  const stored: StoredDraft[] = [];
  let room = settings.sessionRetentionDays === 0 ? 0 : maxStoredCharacters;
  for (const [place, draft] of [...drafts].reverse()) {
    // Without its pictures a message must not be sent by itself.
    const waits = draft.queue.every(({ images }) => images.length === 0);
    const queue = waits ? draft.queue.map(({ text }) => text) : [];
    const { text } = waits ? draft : withQueue(draft);
    const size = countCharacters([draft]);
    if (size > room) continue;
    room -= size;
    if (text.trim() || queue.length > 0)
      stored.unshift({ place, text, queue, folder: draft.folder, isPrefill: place === activePrefillKey });
  }
  writeStored(storage, draftsKey, stored.length > 0 ? JSON.stringify(stored) : "");
}

export function loadDrafts(storage?: PageStorage): Pick<ChatWindowState, "drafts" | "activePrefillKey"> {
  const stored = parseJson(readStored(storage, draftsKey));
  const rows = Array.isArray(stored) ? stored.filter(isRecord) : [];
  const drafts = rows.map(({ place, text, queue, folder }): [string, Draft] => {
    const waiting = Array.isArray(queue) ? queue.filter((one) => typeof one === "string") : [];
    const draft = {
      ...emptyDraft,
      text: textOf(text),
      queue: waiting.map((one) => ({ text: one, images: [] })),
      folder: textOf(folder),
    };
    return [textOf(place), draft];
  });
  const prefill = rows.find(({ isPrefill }) => isPrefill === true);
  return { drafts: new Map(drafts), activePrefillKey: prefill ? textOf(prefill.place) : null };
}
