/** Keeps the window in step with the main process. */
import type { ApprovalRequest, BusyState, SessionEventMessage } from "../../../../common/pageRecords.ts";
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
  /** Answered while their session was still being opened. */
  const resolved = new Set<string>();

  function onEvent({ sessionId, event, foreground }: SessionEventMessage): void {
    const isAside = event.type === "file_rewind" || event.type.startsWith("trace_");
    if (foreground === true && !isAside) {
      if (context.foreground.id !== sessionId) context.foreground = { id: sessionId, rows: [] };
      context.foreground.rows.push(event);
    }
    const { shownSession } = store.get();
    if (sessionId === shownSession) {
      store.set(({ events }) => ({
        events: [...events, event],
        ...(foreground === true && !isAside && { foregroundSession: sessionId }),
      }));
      return;
    }
    if (foreground !== true || isAside) return;
    store.set({
      foregroundSession: sessionId,
      shownSession: sessionId,
      view: "session",
      composeNew: false,
      events: context.foreground.rows.slice(),
      hookProvenance: null,
    });
    void environment.refreshApproval();
    void environment.refreshModel();
    refreshSessions();
  }

  function onBusy({ sessionId, busy, state, escalation }: BusyState): void {
    store.set({ busy, escalation: busy ? (escalation ?? null) : null });
    refreshSessions();
    if (state === "stopping") sends.dropQueue();
    if (busy) {
      if (sessionId) store.set({ foregroundSession: sessionId });
      return;
    }
    if (!sessionId) return;
    store.set(({ approvals }) => ({
      approvals: approvals.filter((approval) => approval.sessionId !== sessionId),
    }));
    if (sessionId === store.get().foregroundSession) sends.sendQueued();
  }

  async function onApproval(request: ApprovalRequest): Promise<void> {
    const { view, shownSession, foregroundSession } = store.get();
    const target = request.sessionId || foregroundSession;
    if (target && (view !== "session" || target !== shownSession)) await navigation.showSession(target);
    if (resolved.delete(request.id)) return;
    addApprovals([request]);
  }

  function addApprovals(requests: readonly ApprovalRequest[]): void {
    store.set(({ approvals }) => {
      const known = new Map(approvals.map((approval) => [approval.id, approval]));
      for (const request of requests) known.set(request.id, request);
      return { approvals: [...known.values()] };
    });
  }

  async function restoreApprovals(): Promise<void> {
    let pending = await api.pendingApprovals();
    if (pending.busy && pending.sessionId) {
      store.set({ busy: true, foregroundSession: pending.sessionId });
      await navigation.showSession(pending.sessionId);
      pending = await api.pendingApprovals();
    }
    const [first] = pending.approvals;
    if (!first) return;
    const target = first.sessionId || pending.sessionId;
    if (!pending.busy && target) await navigation.showSession(target);
    addApprovals(pending.approvals);
  }

  const subscriptions = [
    api.onEvent(onEvent),
    api.onBusy(onBusy),
    api.onJobs(({ running }) => {
      store.set({ runningJobs: new Set(running) });
      refreshSessions();
    }),
    api.onApproval((request) => void onApproval(request)),
    api.onApprovalResolved(({ id }) => {
      const { approvals } = store.get();
      if (approvals.some((approval) => approval.id === id)) {
        store.set({ approvals: approvals.filter((approval) => approval.id !== id) });
      } else resolved.add(id);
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
      if (id === (store.get().shownSession ?? "")) store.set({ sessionApproval: { mode, folder } });
    }),
  ];

  void api
    .getSettings()
    .then((settings) => store.set({ settings }))
    .catch(() => {});
  void restoreApprovals().catch(() => {});
  refreshSessions();
  void environment.resolveDraftFolder();
  void environment.readGitContext(null);
  void environment.refreshModel();
  void environment.refreshApproval();

  return () => {
    for (const end of subscriptions) end();
  };
}
