/** What the makers deliver between releases, and what the user lets the program take of it. */
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import type { FeedRow, FeedStatus } from "../../../../../common/settings/feedStatus.ts";
import type { FeedPolicy } from "../../../../../common/settings/settings.ts";
import { createStore, type Store } from "../../../../shared/state/store.ts";

export interface FeedsPanelState {
  /** Null until the main process has told it. */
  status: FeedStatus | null;
  /**
   * True while a check or an update runs; reading the status and choosing a policy don't set it.
   */
  busy: boolean;
  /**
   * What went wrong last, or empty. Each new check or update clears it first.
   */
  message: string;
}

export interface FeedsPanel {
  store: Store<FeedsPanelState>;
  start(): () => void;
  check(): Promise<void>;
  update(key: string): Promise<void>;
  /** For "*", a feed, or an item by its key. */
  choose(key: string, policy: FeedPolicy): Promise<void>;
}

export function createFeedsPanel(api: PageApi): FeedsPanel {
  const store = createStore<FeedsPanelState>({ status: null, busy: false, message: "" });

  async function read(): Promise<void> {
    const status = await api.feedsStatus().catch(() => null);
    // A failed read keeps the status that is shown, rather than emptying the page.
    if (status) store.set({ status });
  }

  // The frame around check and update. The call returns the part of the state to change; if it
  // rejects, only the message changes and the old status stays. Either way busy ends in the same
  // step as the result appears.
  async function act(call: () => Promise<Partial<FeedsPanelState>>, failure: string): Promise<void> {
    store.set({ busy: true, message: "" });
    const change = await call().catch(() => ({ message: failure }));
    store.set({ ...change, busy: false });
  }

  return {
    store,
    start() {
      void read();
      // The main process can also send a status unasked, which replaces the shown one and clears
      // an old message.
      return api.onFeedsChanged((status) => store.set({ status, message: "" }));
    },
    check: () => act(async () => ({ status: await api.checkFeeds() }), "Could not reach the update service."),
    update: (key) =>
      act(async () => {
        // A refused update doesn't reject: its error becomes the message, next to the status that
        // came with it.
        const { state, error } = await api.updateFeedItem(key);
        return { status: state, message: error };
      }, "That update could not be applied."),
    async choose(key, policy) {
      // Shown before the save is awaited, so the control doesn't lag. A status of null stays null.
      store.set(({ status }) => ({ status: status && withChoice(status, key, policy) }));
      // A failure is swallowed here because the read that follows shows what is really stored,
      // which undoes the choice on the page.
      await api.saveSettings({ feedUpdates: { [key]: policy } }).catch(() => {});
      await read();
    },
  };
}

/** As it will be, until the main process has told how it is. */
function withChoice(status: FeedStatus, key: string, choice: FeedPolicy): FeedStatus {
  // Nothing stands above the global policy to inherit from, so "inherit" is shown as "auto". For
  // other keys, a match on a feed changes that feed alone and leaves the choices of its items as
  // they are.
  if (key === "*") return { ...status, globalPolicy: choice === "inherit" ? "auto" : choice };
  return {
    ...status,
    feeds: status.feeds.map((feed) =>
      feed.feed === key
        ? { ...feed, choice }
        : { ...feed, items: feed.items.map((item) => (item.key === key ? { ...item, choice } : item)) },
    ),
  };
}

export const feedPolicyLabels = { auto: "Automatic", manual: "Ask me", off: "Off" } as const;

/**
 * The record type demands an entry for every status, so a new one without words here fails the
 * type check.
 */
const feedItemStatusLabels: Readonly<Record<FeedRow["status"], string>> = {
  installed: "Up to date",
  "update-available": "Update available",
  available: "Available",
  withdrawn: "No longer offered",
  off: "Not applied",
};

/**
 * Version "1" with an offer of "2" gives "v1 → v2"; without a version it starts with "not
 * installed".
 */
export function feedVersionText({ version, offered }: FeedRow): string {
  const installed = version ? `v${version}` : "not installed";
  return offered ? `${installed} → v${offered.version}` : installed;
}

/** `ago` gives the words for a time. */
export function feedItemText(item: FeedRow, ago: (time: number) => string): string {
  const { status, appliedAt, offered, notes } = item;
  const applied = appliedAt > 0 && `applied ${ago(appliedAt)}`;
  // The notes of an offer take precedence over those of the installed version. The filter drops
  // what is empty, including the false of an item that was never applied, so no separator is left
  // over.
  return [feedItemStatusLabels[status], applied, offered?.notes || notes].filter(Boolean).join(" · ");
}

export function feedEventText(
  { version, event, previousVersion, at, notes }: FeedRow["history"][number],
  ago: (time: number) => string,
): string {
  const replaced = previousVersion ? `replaced v${previousVersion}` : "first installed";
  // A withdrawal wins over the previous version, which is then not mentioned. For other events an
  // empty previous version reads as "first installed".
  const what = event === "withdrawn" ? "withdrawn" : replaced;
  return [`v${version}`, what, at > 0 && ago(at), notes].filter(Boolean).join(" · ");
}
