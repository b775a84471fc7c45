/*
 * Builds the chat part of the program and connects it to its pages. Session events come first,
 * then the services for turns, the approvals with their decider, the tasks beside the chat, and
 * last the runner and the page handlers that use them all. They share one chat state, one memory
 * of denials and one map of running tasks, so a change made by one is seen by the others. A
 * request from outside waits for its window's page, then goes to the runner, which answers with a
 * start or an error.
 */
import type { HistoryRow } from "../../../common/sessions/sessionRecords.ts";
import type { BackgroundProcess } from "../../../common/tools/services.ts";
import type { KnownHooks } from "../../automation/hooks/knownHooks.ts";
import { createTriggerDraftStore } from "../../automation/triggers/triggerDrafts.ts";
import { createDiagnosticProbes } from "../../tools/incidents/diagnosticProbes.ts";
import { createSkillLibrary } from "../../tools/skills/skillLibrary.ts";
import { createApprovalDecider } from "../../turn/approval/approvalDecider.ts";
import { createApprovalWaitNotifier } from "../../turn/approval/approvalWaitNotifier.ts";
import { DenialMemory } from "../../turn/approval/denialMemory.ts";
import { PendingApprovals } from "../../turn/approval/pendingApprovals.ts";
import type { ChatSession } from "../../turn/runners/chatSession.ts";
import type { ChatTurnRequest, FeedbackRouting } from "../../turn/runners/chatTurnPreparation.ts";
import { createChatTurnRunner } from "../../turn/runners/chatTurnRunner.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { TurnCapabilities } from "../../turn/state/turnRequest.ts";
import type { OverlayCaptures } from "../captures/overlayCaptures.ts";
import type { ContextArea } from "../context/startContext.ts";
import type { JobsArea } from "../jobs/startJobs.ts";
import type { NotificationsArea } from "../notifications/startNotifications.ts";
import { type Program, traceOf } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import type { ToolTrials } from "../tools/startUserTools.ts";
import type { ToolRegistryService } from "../tools/toolRegistryService.ts";
import type { ChatWindow } from "../windows/chatWindow.ts";
import { desktopCapabilities } from "../windows/desktopCapabilities.ts";
import { whenLoaded } from "../windows/whenLoaded.ts";
import { registerChatChoiceHandlers } from "./chatChoiceHandlers.ts";
import { agreedCopiedText } from "./copiedTextQuestion.ts";
import { createSeparateTasks, type SeparateTasks } from "./separateTasks.ts";
import { createSessionEvents } from "./sessionEvents.ts";
import { registerSessionHandlers, type SessionRemoval } from "./sessionHandlers.ts";
import type { SessionsArea } from "./startSessions.ts";
import { cancelTriggerDraft, type TriggerDrafts } from "./triggerDrafts.ts";
import { createTurnEndQuestion } from "./turnEndQuestion.ts";
import { registerTurnHandlers } from "./turnHandlers.ts";

export interface ChatsOptions {
  settings: SettingsArea;
  telemetry: TelemetryArea;
  sessions: SessionsArea;
  tools: ToolRegistryService;
  chatWindow: ChatWindow;
  jobs: JobsArea;
  context: ContextArea;
  /** Null when users can't have tools of their own. */
  toolTrials: ToolTrials | null;
  connectors?: TurnServices["connectors"];
  notifications: Pick<NotificationsArea, "add">;
  captures: OverlayCaptures;
  /** Of a chat that is about no window. */
  baseContext: TurnServices["baseContext"];
  hooks?: KnownHooks;
  feedback: FeedbackRouting;
  routineSkill?: TurnServices["routineSkill"];
}

export interface ChatsArea {
  /** What turns outside the chat use as well. */
  services: TurnServices;
  approvals: PendingApprovals;
  /** Past chats, newest first. */
  sessionListRows(): HistoryRow[];
  removal: SessionRemoval;
  triggerDraftStore: TriggerDrafts;
  tasks: SeparateTasks;
  currentSession(): ChatSession | null;
  stopCurrentTurn(): void;
  /** Whether a new chat with this prompt may end the turn that works. */
  mayEndTurn(prompt: string): Promise<boolean>;
  /** Starts a turn once a window's page can show it. */
  startIn(window: "chat" | "mini", request: ChatTurnRequest): void;
  /** The same in the chat window, with the text that was copied if the user agrees. */
  startWithCopied(request: ChatTurnRequest, copiedText?: string): void;
  /** The same in the chat window for another program: the user goes on typing where they are. */
  startQuietly(request: ChatTurnRequest): void;
}

/** The chat that the user is in, the tasks beside it, and their word on what tools do. */
export function startChats(program: Program, options: ChatsOptions): ChatsArea {
  const { shell, env, home, userDataDir, writeLog, pages, windows, tell, atQuit } = program;
  const { settings, telemetry, sessions, tools, jobs, context, connectors, toolTrials } = options;
  const { notifications, captures, hooks, routineSkill } = options;
  const { sessionStore, fileSnapshots, chat, traceModel } = sessions;
  const { showChatWindow } = options.chatWindow;
  const { isPackaged } = shell.app;

  // One memory for the decider, which consults it, and for session removal, which clears a
  // session's part of it.
  const denialMemory = new DenialMemory();
  // Handed to the desktop capabilities and emptied of life at quitting, when each helper still in
  // it is killed.
  const trackedHelpers = new Set<BackgroundProcess>();
  const events = createSessionEvents({
    store: sessionStore,
    chat,
    tell,
    backgroundTasks: jobs.tasks.running,
    log: writeLog,
    hooks,
  });
  // Changed retention is applied at once, and pages get the new list only after the cleanup. If
  // that fails, they keep the list they have.
  settings.changes.on("retention", () => {
    void sessionStore
      .cleanup()
      .then(() => tell("sessionsChanged", { sessions: events.sessionListRows() }))
      .catch(() => {});
  });
  const turnCapabilities: TurnCapabilities = {
    ...desktopCapabilities(shell, trackedHelpers),
    probes: createDiagnosticProbes({ settings: () => settings.store.load(), env }),
    skills: createSkillLibrary(home),
  };

  const services: TurnServices = {
    // Settings are loaded at each call, so a change counts without building the services again.
    settings: () => settings.store.load(),
    client: settings.model.client,
    registry: tools.current,
    sessions: sessionStore,
    snapshots: fileSnapshots,
    home,
    userDataDir,
    capabilities: turnCapabilities,
    baseContext: options.baseContext,
    createSession: events.createSession,
    appendEvent: events.appendEvent,
    beginTurn: events.beginTurn,
    // Covers tasks, hook runs, the busy current chat and turns of other devices, not just the
    // turns begun through `beginTurn`.
    isWorking: (id) => events.workingIds().has(id),
    traceModel,
    log: writeLog,
    record: telemetry.record,
    // The log gets the error with its trace, and telemetry gets it as well.
    recordTurnException(error, place) {
      writeLog(`morvane-mivo: ${place}: ${traceOf(error)}`);
      telemetry.recordTurnException(error, place);
    },
    toolInvocationRecorder: telemetry.toolInvocationRecorder,
    connectors,
    routineSkill,
    ...context.forTurns,
  };

  const approvalWaitNotifier = createApprovalWaitNotifier({
    // Where the system has no notices, the wait goes unannounced here. A click on a notice brings
    // up the chat window.
    notify: (notice) => {
      if (shell.notices.supported()) shell.notices.show(notice, () => showChatWindow());
    },
    // Any window of the program counts, not only the chat's.
    focused: () => shell.windows.focusedWindow() !== null,
  });
  const approvals = new PendingApprovals({
    home,
    notifier: approvalWaitNotifier,
    // A message holds either a new question or the end of one, and the field it has decides which
    // event the pages get.
    send(message) {
      if ("approval" in message) tell("approval", message.approval);
      else tell("approvalResolved", message.approvalResolved);
    },
    // Either window will do. If there is neither, the chat window opens quietly, so the question
    // has a place to appear.
    ensureWindow: () => {
      if (!windows.get("chat") && !windows.get("mini")) showChatWindow({ quiet: true });
    },
    // Being the current chat isn't enough: once its turn is over, a question from that session is
    // no longer in the foreground.
    isForeground: (id) => chat.currentSession?.id === id && chat.currentSession.busy,
    onHookAlways: (request) => hooks?.approveForGood(request),
  });
  const approvalDecider = createApprovalDecider({
    registry: services.registry,
    loadSettings: services.settings,
    saveAllowlist: (rules) => void settings.store.addAllowlistRules(rules),
    // Read at each decision, and only the exact value "1" turns it on; "true" doesn't.
    envAuto: () => env.MORVANE_MIVO_AUTO_APPROVE === "1",
    log: writeLog,
    record: services.record,
    denials: denialMemory,
    // Denials are also kept with the session in the store, next to the memory above.
    deniedApprovals: (id) => sessionStore.deniedApprovals(id),
    rememberDeniedApproval: (id, key) => void sessionStore.rememberDeniedApproval(id, key),
    // The small window says that the other one is needed.
    showApprovalSurface: () => showChatWindow({ show: !windows.get("mini"), quiet: true }),
    requestApproval: (fields, signal) => approvals.requestApproval(fields, signal),
  });
  // Gets the same `jobs.tasks` whose running map the session events read, so a task started here
  // shows as working in the lists.
  const tasks = createSeparateTasks({ services, decider: approvalDecider, jobs: jobs.tasks, notifications });
  const triggerDraftStore: TriggerDrafts = createTriggerDraftStore({
    onResolved: (end) => tell("triggerDraftResolved", end),
  });
  const runner = createChatTurnRunner({
    services,
    state: chat,
    decider: approvalDecider,
    feedback: options.feedback,
    // `approvals` exists by now; the runner uses this to answer the questions of a session whose
    // turn it ends.
    denySessionApprovals: (id) => void approvals.denySessionApprovals(id),
    broadcastBusy: events.broadcastBusy,
    // A new chat claims the tools on trial, which `onPutAway` releases again, and connectors that
    // weren't reached get another try.
    onNewSession({ id }) {
      toolTrials?.claim(id);
      connectors?.retryUnreached?.();
    },
    cancelTriggerDraft: () => void cancelTriggerDraft(triggerDraftStore),
    // The runner doesn't wait for the session's id. The user learns of the move through the notice
    // that `tellWhy` adds.
    runInBackground: (request) => void tasks.startAsking(request, { tellWhy: true }),
  });
  // The window must exist when this is called, as it is looked up at once; only its loading is
  // waited for.
  const startIn: ChatsArea["startIn"] = (name, request) =>
    whenLoaded(windows.get(name), () => {
      const start = runner.startChatTurn(request);
      // A turn that was refused is told in a dialog, which stays quiet if the request was.
      if (start.ok) return;
      void shell.dialogs.message(
        { type: "error", message: start.error, buttons: ["OK"], quiet: request.quiet },
        windows.get("chat") ?? undefined,
      );
    });
  // The question about copied text waits for the page. `startIn` then looks the window up again,
  // because it may have changed while the user was answering.
  const startWithCopied: ChatsArea["startWithCopied"] = (request, copiedText) =>
    whenLoaded(windows.get("chat"), async () => {
      // Blank text asks nothing. The result replaces any `contextExtra` in the request, also when
      // it is empty.
      const contextExtra = copiedText?.trim() ? await agreedCopiedText(shell, copiedText) : "";
      startIn("chat", { ...request, contextExtra });
    });
  const startQuietly: ChatsArea["startQuietly"] = (request) => {
    // Comes first, because `startIn` needs the window to be there.
    showChatWindow({ quiet: true });
    // Beside a turn it doesn't become the current chat.
    if (!chat.currentSession?.busy) tell("unaskedChat");
    // The flag goes along with the request, so an error dialog doesn't take the focus either.
    startIn("chat", { ...request, quiet: true });
  };
  // The busy current chat is stopped through the runner, and any other id through the jobs. Open
  // questions are denied only if a job was really stopped, so that it doesn't hang on an answer
  // nobody will give.
  function stopJob(id: string): void {
    const { currentSession } = chat;
    if (id === currentSession?.id && currentSession.busy) runner.stopCurrentTurn();
    else if (jobs.stop(id)) approvals.denySessionApprovals(id);
  }
  atQuit("turns", () => runner.stopCurrentTurn());
  // Open questions are denied, so nothing goes on waiting for the user, and then the notifier
  // stops.
  atQuit("approvals", () => {
    approvals.denyAll();
    approvalWaitNotifier.stop();
  });
  atQuit("helper processes", () => {
    for (const helper of trackedHelpers) helper.kill();
  });

  // Made once and used both by the page handlers and by callers of the returned area, so both ask
  // the user in the same way.
  const mayEndTurn = createTurnEndQuestion({
    shell,
    chat,
    feedback: options.feedback,
    sessionListRows: events.sessionListRows,
  });
  registerTurnHandlers(pages, {
    services,
    mayEndTurn,
    pendingCapture: captures.pendingCapture,
    noteDestinationOutcome: context.suggestions.noteDestinationOutcome,
    takeCapture: captures.take,
    // The window is shown before the start, which looks it up.
    startShown(request, copiedText) {
      showChatWindow();
      startWithCopied(request, copiedText);
    },
    triggerDraftStore,
    tasks,
    store: sessionStore,
    events,
    chat,
    runner,
    approvals,
    stopJob,
  });
  // Gets the same `stopJob` and denial memory as above, so removing a session reaches its running
  // task and what was denied in it.
  const removal = registerSessionHandlers(pages, {
    shell,
    hooks,
    store: sessionStore,
    snapshots: fileSnapshots,
    events,
    chat,
    windows,
    tell,
    runner,
    denials: denialMemory,
    stopJob,
    // Runs for archived and deleted sessions alike, so neither keeps its claim on tools under
    // trial.
    onPutAway: (id) => toolTrials?.release(id),
    traceModel,
  });
  registerChatChoiceHandlers(pages, {
    shell,
    windows,
    tell,
    services,
    chat,
    isUnpackagedBuild: !isPackaged,
    audience: settings.currentAudience,
    changeSettings: settings.changes.change,
  });
  return {
    services,
    approvals,
    sessionListRows: events.sessionListRows,
    removal,
    triggerDraftStore,
    tasks,
    // A function and not a value, because the current chat is replaced and cleared while the
    // program runs.
    currentSession: () => chat.currentSession,
    stopCurrentTurn: runner.stopCurrentTurn,
    mayEndTurn,
    startIn,
    startWithCopied,
    startQuietly,
  };
}
