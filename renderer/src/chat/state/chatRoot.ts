/** The chat window's root: its state and all that can be done with it, without a single element. */
import type { PageApi } from "../../../../common/pageChannels.ts";
import type { SessionListRow } from "../../../../common/sessionRecords.ts";
import { createStore, type Store } from "../../../store.ts";
import { followMainProcess } from "./chatEvents.ts";
import { type ChatWindowState, initialChatState, isShownTurnRunning } from "./chatState.ts";
import { type ComposerEnvironment, createComposerEnvironment } from "./composerEnvironment.ts";
import { createNavigation, type Navigation } from "./navigation.ts";
import {
  loadCollapsedGroups,
  loadSidebarCollapsed,
  type PageStorage,
  saveCollapsedGroups,
  saveSidebarCollapsed,
  toggleCollapsedGroup,
} from "./pageStorage.ts";
import type { RootContext } from "./rootContext.ts";
import { createSends, type Sends } from "./sends.ts";
import { noSearch } from "./sessionSearch.ts";

const searchDelayMs = 180;

export interface ChatRootOptions {
  api: PageApi;
  storage?: PageStorage;
  schedule?: RootContext["schedule"];
  focusComposer?: () => void;
}

export interface SessionActions {
  setQuery(query: string): void;
  toggleSearch(): void;
  startRename(row: SessionListRow): void;
  editTitle(title: string): void;
  commitRename(): Promise<void>;
  cancelRename(): void;
  archive(row: SessionListRow): Promise<void>;
  toggleGroup(key: string): void;
  setSidebarCollapsed(collapsed: boolean): void;
  stop(): void;
  /** Takes the card away at once and sends the user's word. */
  resolveApproval(id: string, send: (api: PageApi) => Promise<unknown>): void;
}

export interface ChatRoot extends ComposerEnvironment, Navigation, Sends, SessionActions {
  api: PageApi;
  store: Store<ChatWindowState>;
  start(): () => void;
}

export function createChatRoot({
  api,
  storage,
  schedule = (action, ms) => {
    const timer = setTimeout(action, ms);
    return () => clearTimeout(timer);
  },
  focusComposer = () => {},
}: ChatRootOptions): ChatRoot {
  const store = createStore(
    initialChatState({
      sidebarCollapsed: loadSidebarCollapsed(storage),
      collapsedGroups: loadCollapsedGroups(storage),
    }),
  );
  const context: RootContext = {
    api,
    store,
    storage,
    schedule,
    foreground: { id: "", rows: [] },
    left: new Set(),
    focusComposer,
  };
  const environment = createComposerEnvironment(context);
  const sends = createSends(context, environment.changeDraft);
  const navigation = createNavigation(context, environment, sends.dropQueue);
  const refreshSessions = oneAtATime(async () => {
    const sessions = await api.listSessions().catch(() => null);
    if (sessions) store.set({ sessions });
  });

  return {
    api,
    store,
    ...environment,
    ...sends,
    ...navigation,
    ...createSessionActions(context, sends.dropQueue),
    start: () => followMainProcess(context, { environment, navigation, sends, refreshSessions }),
  };
}

function createSessionActions(
  { api, store, storage, schedule, left }: RootContext,
  dropQueue: Sends["dropQueue"],
): SessionActions {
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
    stop() {
      if (!isShownTurnRunning(store.get())) return;
      dropQueue();
      void api.stop();
    },
    resolveApproval(id, send) {
      store.set(({ approvals }) => ({ approvals: approvals.filter((approval) => approval.id !== id) }));
      void send(api).catch(() => {});
    },
  };
}

/** While one call runs, any number of further ones become a single one after it. */
function oneAtATime(work: () => Promise<void>): () => void {
  let running = false;
  let again = false;
  return function run() {
    if (running) {
      again = true;
      return;
    }
    running = true;
    void work().finally(() => {
      running = false;
      if (!again) return;
      again = false;
      run();
    });
  };
}
