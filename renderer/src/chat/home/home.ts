/** What the home screen shows, read anew each time that it opens. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { SuggestionFeedItem } from "../../../../common/pages/pageRecords.ts";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import type { CommunitySignal, ToolUsage } from "../../../../common/tools/toolRow.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";
import type { Sends } from "../state/sends.ts";
import type { RecentUse } from "./homeActivity.ts";
import type { HomeSuggestion } from "./homeSuggestions.ts";

/**
 * Both the span asked of `usageSummary` and the one named in the tiles, so that figures and words
 * can't drift apart.
 */
const homeUsageDays = 30;

export interface HomeState {
  feed: readonly SuggestionFeedItem[];
  trending: readonly CommunitySignal[];
  /** Until then it isn't known whether the user has done anything yet. */
  loaded: boolean;
  usage: readonly ToolUsage[];
  /**
   * Rows of hooks are already taken out; rows of another kind may still be among them.
   */
  sessions: readonly SessionListRow[];
  recent: RecentUse;
}

export interface Home {
  store: Store<HomeState>;
  start(): () => void;
  run(suggestion: HomeSuggestion): void;
}

export function createHome(api: PageApi, { startTask }: Pick<Sends, "startTask">): Home {
  const store = createStore<HomeState>({
    feed: [],
    trending: [],
    loaded: false,
    usage: [],
    sessions: [],
    recent: { replyMedianMs: null, spendUsd: null, days: homeUsageDays },
  });

  // Each of the three reads has its own fallback, so one that fails doesn't take the others with
  // it. `loaded` is set even if all of them fail, which ends the placeholder.
  async function readActivity(): Promise<Partial<HomeState>> {
    const [usage, sessions, summary] = await Promise.all([
      api.toolUsage().catch(() => []),
      api.listSessions().catch(() => []),
      api.usageSummary({ days: homeUsageDays }).catch(() => null),
    ]);
    // Without a summary both figures are null and their tiles are left out, where a zero would
    // pass for a measured value.
    const recent = {
      replyMedianMs: summary?.latency.activeMedianMs ?? null,
      spendUsd: summary?.cost.estimatedUsd ?? null,
      days: homeUsageDays,
    };
    const chats = sessions.flatMap((row) => (row.kind === "hook" ? [] : row));
    return { usage, sessions: chats, recent, loaded: true };
  }

  return {
    store,
    start() {
      let isShown = true;
      // Drops answers that arrive after the screen has closed, since the reads below can't be
      // called back.
      const show = (change: Partial<HomeState>) => isShown && store.set(change);
      // Subscribed before the feed is first read, so that a change in the meantime isn't missed.
      const end = api.onSuggestions(({ feed }) => show({ feed }));
      // Usage, sessions and recent figures land in one change, together with `loaded`, so the
      // screen never shows them half read.
      void readActivity().then(show);
      api.suggestionFeed().then(
        (feed) => show({ feed }),
        () => {},
      );
      api.trending().then(
        (trending) => show({ trending }),
        () => {},
      );
      // The flag belongs to this one call of `start`, so a later start isn't held back by it.
      return () => {
        isShown = false;
        end();
      };
    },
    // The outcome is reported without waiting, so a failed report can't hold up the task. With
    // `capture` the prompt goes out by itself; the locator matters only on the other path.
    run({ id, prompt, locator, capture }) {
      void api.suggestionOutcome(id, true).catch(() => {});
      if (capture) void api.captureAndChat(prompt).catch(() => {});
      else void startTask(prompt, locator);
    },
  };
}
