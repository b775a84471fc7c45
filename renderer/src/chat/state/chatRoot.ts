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
import { createDrafts } from "./drafts.ts";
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

export interface ChatRootOptions {
  api: PageApi;
  storage?: PageStorage;
  schedule?: RootContext["schedule"];
  ask?: RootContext["ask"];
  focusComposer?: () => void;
  leaveComposer?: () => void;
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
    TriggerActions {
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

export function createChatRoot({
  api,
  storage,
  schedule = (action, ms) => {
    const timer = setTimeout(action, ms);
    return () => clearTimeout(timer);
  },
  ask = async () => false,
  focusComposer = () => {},
  leaveComposer = () => {},
  narrow,
}: ChatRootOptions): ChatRoot {
  const store = createStore(
    initialChatState({
      sidebarCollapsed: narrow?.matches || loadSidebarCollapsed(storage),
      collapsedGroups: loadCollapsedGroups(storage),
    }),
  );
  const context: RootContext = {
    api,
    store,
    storage,
    schedule,
    foreground: { id: "", rows: [] },
    awaitsOwnChat: false,
    voiceTurn: false,
    ask,
    dropTriggerOpener() {},
    focusComposer,
    leaveComposer,
    narrow,
  };
  const signIn = createSignIn(api);
  const voice = createVoice(context);
  const environment = createComposerEnvironment(context);
  const sends = createSends(context, environment.changeDraft);
  const drafts = createDrafts(context, environment.changeDraft);
  const navigation = createNavigation(context, environment, sends.dropQueue, drafts);
  const toolRuns = createToolRuns(context, navigation, sends, environment.changeDraft);
  const sidebar = createSidebarActions(context);
  const agentQuestions = createAgentQuestions(api, navigation.closeSettings);
  const feedback = createFeedback(api);
  const account = createAccountActions(context, navigation);
  const notifications = createNotificationActions(context, navigation, agentQuestions);
  const triggers = createTriggerActions(context, {
    startNewChat: navigation.startNewChat,
    changeDraft: environment.changeDraft,
    drafts,
  });
  const approvals = createApprovals(api, store, async ([first]) => {
    const target = first?.sessionId || store.get().foregroundSession;
    // The settings stay open, for what is being written there: they tell of the decision, and lead to it.
    if (target) await navigation.bringUp(target);
  });

  /** A window that opens later finds what already runs and waits. */
  async function restorePending(): Promise<void> {
    const { busy, sessionId, approvals: waiting } = await api.pendingApprovals();
    if (busy && sessionId) {
      store.set({ busy: true, foregroundSession: sessionId });
      await navigation.bringUp(sessionId);
      const { approvals: left } = await api.pendingApprovals();
      if (left.length > 0) await approvals.showApprovals(left);
    } else if (waiting.length > 0) await approvals.showApprovals(waiting);
  }

  return {
    api,
    store,
    signIn,
    voice,
    agentQuestions,
    feedback,
    openFeedback: () => feedback.ask({ sessionId: store.get().shownSession ?? "" }),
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
      if (!isShownTurnRunning(store.get())) return;
      sends.dropQueue();
      void api.stop();
    },
    start() {
      const ends = [
        followBusy(api, store),
        followSettings(api, store),
        signIn.follow(),
        voice.follow(),
        agentQuestions.follow(),
        feedback.follow(),
        api.onShowFeedback(() => {
          // A message that asked for the form begins no chat.
          context.awaitsOwnChat = false;
        }),
        navigation.followConversation(),
        sends.followTurns(),
        approvals.followApprovals(),
        sidebar.followSessions(),
        triggers.followTriggers(),
        sidebar.followWidth(),
        account.followAccount(),
        notifications.followNotifications(),
        followNotices(api, store),
        followTools(context),
        environment.followTarget(),
      ];
      void restorePending().catch(() => {});
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
