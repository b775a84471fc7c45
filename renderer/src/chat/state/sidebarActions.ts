/** What the sidebar does with past chats: it searches, renames, archives and folds them. */
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { saveCollapsedGroups, saveSidebarCollapsed, toggleCollapsedGroup } from "./pageStorage.ts";
import type { RootContext } from "./rootContext.ts";
import { noSearch } from "./sessionSearch.ts";

const searchDelayMs = 180;

export interface SidebarActions {
  setQuery(query: string): void;
  toggleSearch(): void;
  startRename(row: SessionListRow): void;
  editTitle(title: string): void;
  commitRename(): Promise<void>;
  cancelRename(): void;
  archive(row: SessionListRow): Promise<void>;
  toggleGroup(key: string): void;
  setSidebarCollapsed(collapsed: boolean): void;
}

export function createSidebarActions({ api, store, storage, schedule, left }: RootContext): SidebarActions {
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
    const requestId = `s${++searches}`;
    cancelSearch = schedule(() => {
      store.set({ search: { ...noSearch, requestId, query, scanning: true } });
      api.searchSessions({ query: query.trim(), requestId }).catch(() => {
        store.set(({ search }) =>
          search.requestId === requestId ? { search: { ...search, scanning: false } } : {},
        );
      });
    }, searchDelayMs);
  }

  return {
    setQuery,
    toggleSearch() {
      const showSearch = !store.get().showSearch;
      store.set({ showSearch });
      if (!showSearch) setQuery("");
    },
    startRename: ({ id, title }) => store.set({ editingId: id, editingTitle: title }),
    editTitle: (editingTitle) => store.set({ editingTitle }),
    async commitRename() {
      const { editingId, editingTitle } = store.get();
      if (!editingId) return;
      store.set({ editingId: null });
      const sessions = await api.renameSession(editingId, editingTitle).catch(() => null);
      if (sessions) store.set({ sessions });
    },
    // Leaving the field afterwards finds nothing to commit.
    cancelRename: () => store.set({ editingId: null }),
    async archive({ id }) {
      left.add(id);
      const sessions = await api.archiveSession(id).catch(() => null);
      if (!sessions) {
        left.delete(id);
        return;
      }
      store.set({ sessions });
      if (store.get().shownSession !== id) return;
      const emptyText = "Chat archived. Restore it from Settings › Archive, or start a new one below.";
      store.set({ shownSession: null, events: [], hookProvenance: null, emptyText });
    },
    toggleGroup(key) {
      const keys = toggleCollapsedGroup(store.get().collapsedGroups, key);
      store.set({ collapsedGroups: saveCollapsedGroups(storage, keys) });
    },
    setSidebarCollapsed(sidebarCollapsed) {
      store.set({ sidebarCollapsed });
      saveSidebarCollapsed(storage, sidebarCollapsed);
    },
  };
}
