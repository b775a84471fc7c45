/** What the sidebar does with past chats: it searches, renames, archives and folds them. */

import { routineNameFromTitle } from "../../../../common/routines/routineName.ts";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { oneAtATime } from "../../../shared/state/oneAtATime.ts";
import { beginsTurn } from "./chatState.ts";
import {
  loadSidebarCollapsed,
  saveCollapsedGroups,
  saveSidebarCollapsed,
  toggleCollapsedGroup,
} from "./pageStorage.ts";
import type { RootContext } from "./rootContext.ts";
import { mergeSearchResults, noSearch } from "./sessionSearch.ts";

/**
 * Keeps the sidebar's part of the store in step with the main process and carries out what the
 * user does there. Most actions ask the main process first and then store the session list it
 * returns; a failed request leaves the old list standing. Searches run after a short delay under a
 * numbered request, and their results arrive separately through followSessions, which has to be
 * running for them to show. The folded state depends on the window's width as well as on what was
 * saved.
 */
const searchDelayMs = 180;

export interface SidebarActions {
  refreshSessions(): void;
  followSessions(): () => void;
  /** In a narrow window the sidebar lies over the conversation, and goes once a chat is chosen. */
  followWidth(): () => void;
  setQuery(query: string): void;
  toggleSearch(): void;
  startRename(row: SessionListRow): void;
  editTitle(title: string): void;
  commitRename(): Promise<void>;
  cancelRename(): void;
  archive(row: SessionListRow): Promise<void>;
  /** Its steps become a skill, which stands on the Skills page. */
  draftRoutineFromSession(row: SessionListRow): Promise<void>;
  /** Its runs no longer stand among the chats. */
  hideHook(hookId: string): Promise<void>;
  toggleGroup(key: string): void;
  setSidebarCollapsed(collapsed: boolean): void;
}

export function createSidebarActions({ api, store, storage, schedule, narrow }: RootContext): SidebarActions {
  let searches = 0;
  let cancelSearch = () => {};

  function setQuery(query: string): void {
    store.set({ query });
    cancelSearch();
    if (!query.trim()) {
      store.set({ search: noSearch });
      void api.cancelSessionSearch().catch(() => {});
      return;
    }
    // Each search gets its own id, "s1", "s2" and so on, by which mergeSearchResults drops batches
    // of an earlier one.
    const requestId = `s${++searches}`;
    // The wait starts over with each change of the query. Until it ends the store keeps the
    // previous search, whose transcript matches filterSessions ignores once the query differs.
    cancelSearch = schedule(() => {
      store.set({ search: { ...noSearch, requestId, query, scanning: true } });
      api.searchSessions({ query: query.trim(), requestId }).catch(() => {
        // A failure that comes late must not end the scanning mark of a newer search, so the id is
        // compared again.
        store.set(({ search }) =>
          search.requestId === requestId ? { search: { ...search, scanning: false } } : {},
        );
      });
    }, searchDelayMs);
  }

  const refreshSessions = oneAtATime(async () => {
    const sessions = await api.listSessions().catch(() => null);
    if (sessions) store.set({ sessions });
  });

  /** Who saw work end has read its answer: the list is asked for once the mark is gone from it. */
  function refreshAfterEnd(hasEnded: (shownSession: string) => boolean): void {
    const { view, shownSession } = store.get();
    const isSeen = view === "session" && shownSession !== null && hasEnded(shownSession);
    // The list is requested after markViewed has settled, whether it worked or not; requested
    // earlier, it could still show the chat as unread.
    if (isSeen) void api.markViewed(shownSession).then(refreshSessions, refreshSessions);
    else void refreshSessions();
  }

  return {
    refreshSessions,
    followSessions() {
      const ends = [
        api.onSessionsChanged(({ sessions }) => store.set({ sessions })),
        api.onSessionSearchResults((batch) =>
          store.set(({ search }) => ({ search: mergeSearchResults(search, batch) })),
        ),
        api.onBusy(({ busy, sessionId }) => refreshAfterEnd((shown) => !busy && shown === sessionId)),
        api.onEvent(({ event, foreground }) => {
          if (foreground && beginsTurn(event)) refreshSessions();
        }),
        api.onJobs(({ running }) => {
          // The old set is read before it is replaced, since an end shows only in the difference:
          // with {a, b} before and [b] now, a shown chat "a" has just ended and is marked as
          // viewed.
          const { runningJobs } = store.get();
          store.set({ runningJobs: new Set(running) });
          refreshAfterEnd((shown) => runningJobs.has(shown) && !running.includes(shown));
        }),
        api.onHookChanged(({ hookId }) =>
          refreshAfterEnd(() => store.get().hookProvenance?.hookId === hookId),
        ),
      ];
      refreshSessions();
      return () => {
        for (const end of ends) end();
      };
    },
    followWidth() {
      if (!narrow) return () => {};
      // Joined into one string, the three values can be compared by content with those of the last
      // change.
      const shown = () => {
        const { view, shownSession, composeNew } = store.get();
        return `${view} ${shownSession} ${composeNew}`;
      };
      // A narrow window always folds the sidebar; a wide one returns to the saved choice.
      const fit = () => store.set({ sidebarCollapsed: narrow.matches || loadSidebarCollapsed(storage) });
      let last = shown();
      const end = store.subscribe(() => {
        if (shown() === last) return;
        // Updated before the store is set below, so that the change this causes finds nothing new
        // and stops there.
        last = shown();
        if (narrow.matches) store.set({ sidebarCollapsed: true });
      });
      narrow.addEventListener("change", fit);
      return () => {
        end();
        narrow.removeEventListener("change", fit);
      };
    },
    setQuery,
    toggleSearch() {
      const showSearch = !store.get().showSearch;
      store.set({ showSearch });
      // Closing the search also clears its query, which drops a waiting request and cancels one
      // that runs.
      if (!showSearch) setQuery("");
    },
    startRename: ({ id, title }) => store.set({ editingId: id, editingTitle: title }),
    editTitle: (editingTitle) => store.set({ editingTitle }),
    async commitRename() {
      const { editingId, editingTitle } = store.get();
      if (!editingId) return;
      // Cleared before the request goes out, so a second commit, such as one from leaving the
      // field, returns early.
      store.set({ editingId: null });
      const sessions = await api.renameSession(editingId, editingTitle).catch(() => null);
      if (sessions) store.set({ sessions });
    },
    // Leaving the field afterwards finds nothing to commit.
    cancelRename: () => store.set({ editingId: null }),
    async archive({ id }) {
      const sessions = await api.archiveSession(id).catch(() => null);
      if (!sessions) return;
      store.set({ sessions });
      // Checked after the wait, because the user may have opened another chat meanwhile, and that
      // one must stay.
      if (store.get().shownSession !== id) return;
      const emptyText = "Chat archived. Restore it from Settings › Archive, or start a new one below.";
      store.set({ shownSession: null, events: [], hookProvenance: null, emptyText });
    },
    async draftRoutineFromSession({ id, title }) {
      const source = { sessionId: id, name: routineNameFromTitle(title), description: title };
      await api.draftRoutine(source).catch(() => {});
    },
    async hideHook(hookId) {
      await api.setHookVisibility(hookId, false).catch(() => {});
      refreshSessions();
    },
    toggleGroup(key) {
      const keys = toggleCollapsedGroup(store.get().collapsedGroups, key);
      // The store takes the list as saveCollapsedGroups cleaned it, so window and storage hold the
      // same keys.
      store.set({ collapsedGroups: saveCollapsedGroups(storage, keys) });
    },
    setSidebarCollapsed(sidebarCollapsed) {
      store.set({ sidebarCollapsed });
      // Folding in a narrow window isn't saved, so the choice made for a wide one survives for
      // followWidth to restore.
      if (!narrow?.matches) saveSidebarCollapsed(storage, sidebarCollapsed);
    },
  };
}
