/** The chat window's root: its state and all that can be done with it, without a single element. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import { createStore, type Store } from "../../../shared/store.ts";
import { followMainProcess } from "./chatEvents.ts";
import { type ChatWindowState, initialChatState, isShownTurnRunning } from "./chatState.ts";
import { type ComposerEnvironment, createComposerEnvironment } from "./composerEnvironment.ts";
import { createNavigation, type Navigation } from "./navigation.ts";
import { loadCollapsedGroups, loadSidebarCollapsed, type PageStorage } from "./pageStorage.ts";
import type { RootContext } from "./rootContext.ts";
import { createSends, type Sends } from "./sends.ts";
import { createSidebarActions, type SidebarActions } from "./sidebarActions.ts";

export interface ChatRootOptions {
  api: PageApi;
  storage?: PageStorage;
  schedule?: RootContext["schedule"];
  focusComposer?: () => void;
}

export interface ChatRoot extends ComposerEnvironment, Navigation, Sends, SidebarActions {
  api: PageApi;
  store: Store<ChatWindowState>;
  /** Stops the turn that is on screen. */
  stop(): void;
  /** Takes the card away at once and sends the user's word. */
  resolveApproval(id: string, send: (api: PageApi) => Promise<unknown>): void;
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
    ...createSidebarActions(context),
    stop() {
      if (!isShownTurnRunning(store.get())) return;
      sends.dropQueue();
      void api.stop();
    },
    resolveApproval(id, send) {
      store.set(({ approvals }) => ({ approvals: approvals.filter((approval) => approval.id !== id) }));
      void send(api).catch(() => {});
    },
    start: () => followMainProcess(context, { environment, navigation, sends, refreshSessions }),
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
