/** Keeps the window in step with the main process. */
import type {
  ApprovalRequest,
  BusyState,
  SessionEventMessage,
} from "../../../../common/pages/pageRecords.ts";
import { continuedSession, pickedFolder } from "./chatState.ts";
import type { ComposerEnvironment } from "./composerEnvironment.ts";
import type { Navigation } from "./navigation.ts";
import type { RootContext } from "./rootContext.ts";
import type { Sends } from "./sends.ts";
import { mergeSearchResults } from "./sessionSearch.ts";

export interface EventParts {
  environment: ComposerEnvironment;
  navigation: Navigation;
  sends: Sends;
  refreshSessions(): void;
}

/** Subscribes and asks for the present state; the returned function ends it. */
export function followMainProcess(context: RootContext, parts: EventParts): () => void {
  const { api, store } = context;
  const { environment, navigation, sends, refreshSessions } = parts;
  /** Approvals whose session is still being opened; an answer that comes meanwhile takes them out. */
  const awaited = new Set<string>();

  // Does two things with an event: it gathers the rows of the foreground session, shown or not,
  // and decides whether the window shows the event, changes to its session or leaves it at that.
  function onEvent({ sessionId, event, foreground }: SessionEventMessage): void {
    // Such events are added to a chat that is shown, but don't make theirs the current one.
    const isAside = event.type === "file_rewind" || event.type.startsWith("trace_");
    const isForeground = foreground === true && !isAside;
    const { shownSession, events } = store.get();
    if (isForeground && context.foreground.id !== sessionId) {
      // The rows start from what is shown, if that is this session. They are a copy, because they
      // are pushed to below while the store's array must stay as it is.
      context.foreground = { id: sessionId, rows: sessionId === shownSession ? [...events] : [] };
    }
    const { id, rows } = context.foreground;
    if (id === sessionId) rows.push(event);
    if (sessionId === shownSession) {
      store.set({ events: [...events, event], ...(isForeground && { foregroundSession: sessionId }) });
      return;
    }
    if (!isForeground) return;
    store.set({ foregroundSession: sessionId });
    // A new prompt ends the leaving. Until then the events of a session that was left are gathered
    // but don't bring it up.
    if (event.type === "user_prompt") context.left.delete(sessionId);
    if (context.left.has(sessionId)) return;
    refreshSessions();
    // Rows that begin with the session's start are complete and can be shown without loading
    // anything.
    if (rows[0]?.type !== "session_started") {
      // A resumed chat: the window hasn't seen how it began.
      void navigation.showSession(sessionId);
      return;
    }
    // Given as a copy, since later events are pushed onto rows.
    store.set({
      shownSession: sessionId,
      view: "session",
      composeNew: false,
      events: rows.slice(),
      hookProvenance: null,
    });
  }

  function onBusy({ sessionId, busy, state, escalation }: BusyState): void {
    // An escalation belongs to work in progress, so it goes when that ends.
    store.set({ busy, escalation: busy ? (escalation ?? null) : null });
    refreshSessions();
    if (state === "stopping") sends.dropQueue();
    if (busy) {
      if (sessionId) store.set({ foregroundSession: sessionId });
      return;
    }
    if (!sessionId) return;
    // A session that no longer works has nothing left to approve.
    store.set(({ approvals }) => ({
      approvals: approvals.filter((approval) => approval.sessionId !== sessionId),
    }));
    // What waits is sent on for the session that is current, whether or not it is the one shown.
    if (sessionId === store.get().foregroundSession) void sends.sendQueued();
  }

  /** Brings up the chat that asks before it shows what is asked. */
  async function showApprovals(requests: readonly ApprovalRequest[], target: string | null): Promise<void> {
    // Noted before the first await, so that an answer arriving while the chat opens can take a
    // request out.
    for (const { id } of requests) awaited.add(id);
    const { view, shownSession } = store.get();
    if (target && (view !== "session" || target !== shownSession)) await navigation.showSession(target);
    // Deleting answers true just for ids that are still awaited. A request that was resolved
    // meanwhile is left out, and so is one that a parallel call has already taken.
    const open = requests.filter(({ id }) => awaited.delete(id));
    store.set(({ approvals }) => {
      // Keyed by id, so a request that is told twice replaces itself and keeps its place.
      const known = new Map(approvals.map((approval) => [approval.id, approval]));
      for (const request of open) known.set(request.id, request);
      return { approvals: [...known.values()] };
    });
  }

  async function restoreApprovals(): Promise<void> {
    let pending = await api.pendingApprovals();
    if (pending.busy && pending.sessionId) {
      store.set({ busy: true, foregroundSession: pending.sessionId });
      await navigation.showSession(pending.sessionId);
      // Asked again, because approvals can come or be answered while the chat is being opened.
      pending = await api.pendingApprovals();
    }
    const [first] = pending.approvals;
    if (!first) return;
    // While something runs no chat is opened for the approvals. Otherwise it is the first
    // request's session, or else the one that was reported.
    const target = pending.busy ? null : first.sessionId || pending.sessionId;
    await showApprovals(pending.approvals, target);
  }

  function refreshPickers(): void {
    void environment.resolveDraftFolder();
    void environment.refreshModel();
    void environment.refreshApproval();
  }

  /** The composer's pickers follow the chat that the next message goes to, its branches the chosen folder. */
  let settledFor = continuedSession(store.get());
  let branchesOf: string | null = null;
  function onStateChange(): void {
    const session = continuedSession(store.get());
    const isOther = session !== settledFor;
    if (isOther) {
      // Set before the pickers are refreshed, so that a store change of theirs doesn't count as
      // another chat again.
      settledFor = session;
      refreshPickers();
    }
    const folder = pickedFolder(store.get());
    const chosen = folder?.source === "chosen" ? folder.path : null;
    // This runs on any change of the store; the check keeps the branches from being read again for
    // the same chat and folder.
    if (!isOther && chosen === branchesOf) return;
    branchesOf = chosen;
    void environment.readGitContext(chosen);
  }

  const subscriptions = [
    store.subscribe(onStateChange),
    api.onEvent(onEvent),
    api.onBusy(onBusy),
    api.onJobs(({ running }) => {
      const { runningJobs, view, shownSession } = store.get();
      // Compared with the former set, which is why this comes before the store gets the new one.
      const hasEnded = shownSession && runningJobs.has(shownSession) && !running.includes(shownSession);
      // Who saw it end has read it; a session is marked as read when it is loaded.
      if (hasEnded && view === "session") void api.loadSession(shownSession).catch(() => {});
      store.set({ runningJobs: new Set(running) });
      refreshSessions();
    }),
    api.onApproval((request) => {
      // A request that names no session is taken to belong to the current one.
      void showApprovals([request], request.sessionId || store.get().foregroundSession);
    }),
    api.onApprovalResolved(({ id }) => {
      // Reaches a request whose chat is still opening; the filter below reaches one that is
      // already shown.
      awaited.delete(id);
      store.set(({ approvals }) => ({ approvals: approvals.filter((approval) => approval.id !== id) }));
    }),
    api.onSessionsChanged(({ sessions }) => store.set({ sessions })),
    api.onSessionSearchResults((batch) =>
      store.set(({ search }) => ({ search: mergeSearchResults(search, batch) })),
    ),
    api.onSettingsChanged((settings) => {
      store.set({ settings });
      void environment.refreshModel();
    }),
    api.onSessionApprovalChanged(({ id, mode, folder }) => {
      // A chat that hasn't begun has no id here but goes by an empty one in the message.
      if (id === (continuedSession(store.get()) ?? "")) store.set({ sessionApproval: { mode, folder } });
    }),
    api.onNewChat(() => void navigation.startNewChat()),
  ];

  // Asked for after subscribing, so a change that comes in between isn't missed.
  void api
    .getSettings()
    .then((settings) => store.set({ settings }))
    .catch(() => {});
  void restoreApprovals().catch(() => {});
  refreshSessions();
  refreshPickers();

  return () => {
    for (const end of subscriptions) end();
  };
}
