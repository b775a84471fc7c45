/** The chat window's root: its state and all that can be done with it, without a single element. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import { createSignIn, type SignIn } from "../../../shared/account/signIn.ts";
import { type Approvals, createApprovals } from "../../../shared/slices/approvals.ts";
import { followBusy } from "../../../shared/slices/busy.ts";
import { followSettings } from "../../../shared/slices/settings.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";
import { createFeedback, type Feedback } from "../feedback/feedbackForm.ts";
import { type AgentQuestions, createAgentQuestions } from "../questions/agentQuestions.ts";
import { createVoice, type Voice } from "../voice/voice.ts";
import { type AccountActions, createAccountActions } from "./accountActions.ts";
import { type ChatWindowState, initialChatState, isShownTurnRunning } from "./chatState.ts";
import { type ComposerEnvironment, createComposerEnvironment } from "./composerEnvironment.ts";
import { createDrafts, type Drafts, loadDrafts } from "./drafts.ts";
import { followTools } from "./knownTools.ts";
import { createNavigation, type Navigation } from "./navigation.ts";
import { followNotices } from "./notices.ts";
import { createNotificationActions, type NotificationActions } from "./notificationActions.ts";
import { loadCollapsedGroups, loadSidebarCollapsed, type PageStorage } from "./pageStorage.ts";
import type { NarrowWindow, RootContext } from "./rootContext.ts";
import { createSends, type Sends } from "./sends.ts";
import { createSidebarActions, type SidebarActions } from "./sidebarActions.ts";
import { createToolRuns, type ToolRuns } from "./toolRuns.ts";
import { createTriggerActions, type TriggerActions } from "./triggerActions.ts";

/**
 * Only `api` is required. `storage` and `narrow` may stay undefined and are passed on as such,
 * while the others fall back to the defaults in `createChatRoot`.
 */
export interface ChatRootOptions {
  api: PageApi;
  storage?: PageStorage;
  schedule?: RootContext["schedule"];
  ask?: RootContext["ask"];
  focusComposer?: () => void;
  isComposerFocused?: () => boolean;
  narrow?: NarrowWindow;
}

export interface ChatRoot
  extends ComposerEnvironment,
    Navigation,
    Sends,
    ToolRuns,
    SidebarActions,
    Approvals,
    AccountActions,
    NotificationActions,
    TriggerActions,
    Drafts {
  api: PageApi;
  store: Store<ChatWindowState>;
  signIn: SignIn;
  voice: Voice;
  agentQuestions: AgentQuestions;
  feedback: Feedback;
  /** Tells the makers something about the shown chat. */
  openFeedback(): void;
  /** Stops the turn that is on screen. */
  stop(): void;
  start(): () => void;
}

/**
 * The makers run in an order set by what they take: each gets the slices built before it, so
 * moving one above a slice it uses reads a `const` before it is set and throws.
 */
export function createChatRoot({
  api,
  storage,
  schedule = (action, ms) => {
    // A replacement for `schedule` must also return a function that cancels the action; cancelling
    // after it has run does nothing.
    const timer = setTimeout(action, ms);
    return () => clearTimeout(timer);
  },
  ask = async () => false,
  focusComposer = () => {},
  isComposerFocused = () => false,
  narrow,
}: ChatRootOptions): ChatRoot {
  // A narrow window starts with the sidebar collapsed whatever was stored, since the stored choice
  // is read only when `narrow` is missing or does not match. The drafts are spread last, so their
  // keys win over same-named ones above.
  const store = createStore(
    initialChatState({
      sidebarCollapsed: narrow?.matches || loadSidebarCollapsed(storage),
      collapsedGroups: loadCollapsedGroups(storage),
      ...loadDrafts(storage),
    }),
  );
  // One mutable object is handed to the slices by reference, and `start` writes `nextChat` on it
  // too. Passing a copy to one of them would cut it off from later changes to these fields.
  const context: RootContext = {
    api,
    store,
    storage,
    schedule,
    foreground: { id: "", rows: [] },
    nextChat: null,
    sentAside: null,
    voiceTurn: false,
    ask,
    dropTriggerOpener() {},
    focusComposer,
    isComposerFocused,
    narrow,
  };
  const signIn = createSignIn(api);
  const voice = createVoice(context);
  const drafts = createDrafts(context);
  const environment = createComposerEnvironment(context, drafts);
  const sends = createSends(context, drafts);
  const navigation = createNavigation(context, environment, drafts);
  const toolRuns = createToolRuns(context, navigation, sends, drafts);
  const sidebar = createSidebarActions(context);
  const agentQuestions = createAgentQuestions(api, navigation.closeSettings);
  const feedback = createFeedback(api);
  const account = createAccountActions(context, navigation, drafts);
  const notifications = createNotificationActions(context, navigation, agentQuestions);
  const triggers = createTriggerActions(context, {
    startNewChat: navigation.startNewChat,
    drafts,
  });
  // `||` also falls back when the first approval has an empty session id. With an empty list
  // `first` is undefined and the foreground session is used; with neither, nothing is offered.
  const approvals = createApprovals(api, store, async ([first]) => {
    const target = first?.sessionId || store.get().foregroundSession;
    // The settings stay open, for what is being written there: they tell of the decision, and lead to it.
    if (target) await navigation.offer(target);
  });

  /** A window that opens later finds what already runs and waits. */
  async function restorePending(): Promise<void> {
    const { busy, sessionId, approvals: waiting } = await api.pendingApprovals();
    // Messages that wait for a turn which has ended meanwhile would wait for ever.
    for (const [id, { queue }] of store.get().drafts) {
      // Only the queue of the chat whose turn still runs is kept. If "a" is busy and both "a" and
      // "b" have queued messages, "b" is taken back; if nothing is busy, both are.
      if (queue.length > 0 && (!busy || id !== sessionId)) sends.takeBack(id);
    }
    if (busy && sessionId) {
      store.set({ busy: true, foregroundSession: sessionId });
      await navigation.bringUp(sessionId);
      // Asked a second time because approvals may have been decided while the chat was brought up,
      // which makes `waiting` out of date. The other branch has awaited nothing since the first
      // answer and can use it directly.
      const { approvals: left } = await api.pendingApprovals();
      if (left.length > 0) await approvals.showApprovals(left);
    } else if (waiting.length > 0) await approvals.showApprovals(waiting);
  }

  // The slices are flattened into one object by spreading, so if two share a method name the later
  // one wins, and `stop` and `start` win over them all.
  return {
    api,
    store,
    signIn,
    voice,
    agentQuestions,
    feedback,
    // The shown session is read when the form is asked for, and no shown chat is passed as an
    // empty string.
    openFeedback: () => feedback.ask({ sessionId: store.get().shownSession ?? "" }),
    ...drafts,
    ...environment,
    ...sends,
    ...navigation,
    ...toolRuns,
    ...sidebar,
    ...account,
    ...notifications,
    ...triggers,
    ...approvals,
    stop() {
      const { shownSession } = store.get();
      // `api.stop` takes no session, so this check keeps a stop pressed in an idle chat from
      // ending a turn that runs in another.
      if (!shownSession || !isShownTurnRunning(store.get())) return;
      // Queued messages are taken back before the stop is sent, so that the end of the turn does
      // not find them still waiting.
      sends.takeBack(shownSession);
      void api.stop();
    },
    start() {
      // Each entry must be a function that ends its follow, because the returned closer calls them
      // all in this order.
      const ends = [
        followBusy(api, store),
        followSettings(api, store),
        signIn.follow(),
        voice.follow(),
        agentQuestions.follow(),
        feedback.follow(),
        api.onShowFeedback(() => {
          // A message that asked for the form begins no chat.
          context.nextChat = null;
        }),
        navigation.followConversation(),
        sends.followTurns(),
        approvals.followApprovals(),
        sidebar.followSessions(),
        triggers.followTriggers(),
        sidebar.followWidth(),
        account.followAccount(),
        notifications.followNotifications(),
        followNotices(api, store, drafts),
        drafts.followDrafts(),
        followTools(context),
        environment.followTarget(),
      ];
      // Runs after the followers are in place, so changes that arrive during its requests are
      // heard. It is not awaited: `start` returns at once, and a failed request leaves the state
      // as far as it had got.
      void restorePending().catch(() => {});
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
