/** The life of the program: what it prepares, what it builds when the desktop is ready, and how it ends. */
import type { ConnectorCatalogEntry } from "../../common/connectors/connectorEntry.ts";
import { createSharedRoutines } from "../automation/routines/store/sharedRoutines.ts";
import type { RemoteService } from "../companion/remote/remoteService.ts";
import { ensureLoginShellEnv } from "../core/process/loginShellEnv.ts";
import type { AgentQuery } from "../jobs/agents/agentRuntime.ts";
import type { DesktopShell } from "../platform/desktopShell.ts";
import { scheduleConfinementProbe } from "../safety/confinement/confinementProbes.ts";
import { startAccount } from "./account/startAccount.ts";
import { registerRoutineIpc } from "./automation/routineHandlers.ts";
import { openHooks, startHooks } from "./automation/startHooks.ts";
import { startRoutines } from "./automation/startRoutines.ts";
import { startToolbelts } from "./automation/startToolbelts.ts";
import { createDesktopSight } from "./captures/desktopSight.ts";
import { createOverlayCaptures } from "./captures/overlayCaptures.ts";
import { startChats } from "./chats/startChats.ts";
import { startSessions } from "./chats/startSessions.ts";
import { startPersonalAgent } from "./companion/startPersonalAgent.ts";
import { startRemote } from "./companion/startRemote.ts";
import { startVoice } from "./companion/startVoice.ts";
import { startConnectors } from "./connectors/startConnectors.ts";
import { startContext } from "./context/startContext.ts";
import { startDesktop } from "./desktop/startDesktop.ts";
import { registerDevDataHandlers } from "./developer/devDataHandlers.ts";
import { startCrashReports } from "./feedback/startCrashReports.ts";
import { startFeedback } from "./feedback/startFeedback.ts";
import { startFeeds } from "./feeds/startFeeds.ts";
import { startDelegation } from "./jobs/startDelegation.ts";
import { startJobs } from "./jobs/startJobs.ts";
import { startWatches } from "./jobs/startWatches.ts";
import { startNotifications } from "./notifications/startNotifications.ts";
import { startAgentServer } from "./outside/startAgentServer.ts";
import { handleInstallerEvent } from "./process/installerEvents.ts";
import { createProgram, type Program, traceOf } from "./process/programFrame.ts";
import { createWriteLog, logFilePath } from "./process/programLog.ts";
import { applyUserDataOverride } from "./process/userDataOverride.ts";
import { screenCaptureHotkey } from "./settings/hotkeys.ts";
import { connectModel, startSettings } from "./settings/startSettings.ts";
import { startTelemetry } from "./telemetry/startTelemetry.ts";
import { countInventory } from "./tools/countInventory.ts";
import { startTools } from "./tools/startTools.ts";
import { startUserTools } from "./tools/startUserTools.ts";
import { startUpdates } from "./updates/startUpdates.ts";
import { type ChatWindow, createChatWindow } from "./windows/chatWindow.ts";
import { type Onboarding, startOnboarding } from "./windows/onboarding.ts";
import { registerWindowHandlers } from "./windows/windowHandlers.ts";

/** Under which Windows groups the program's windows and notices. */
const windowsAppId = "ai.olvan.morvane-mivo";

export interface ProgramContents {
  /** The connectors that users can have. */
  connectorCatalog?: readonly ConnectorCatalogEntry[];
  /** In place of the library that runs coding agents within the program. */
  agentQuery?: AgentQuery;
  /** Where the program stands, for a system that starts it from there. */
  projectPath?: string;
  /** The picture that stands for the program in the tray. */
  iconPath?: string;
}

export function runProgram(
  shell: DesktopShell,
  env: NodeJS.ProcessEnv,
  contents: ProgramContents = {},
): void {
  leaveDeletedFolder(shell.app.folder("home"));
  applyUserDataOverride(shell, env);
  if (handleInstallerEvent(shell.app)) return;
  const writeLog = createWriteLog(() => logFilePath(shell.app.folder("logs"), env));
  scheduleConfinementProbe();
  shell.app.on("uncaughtError", (error) => writeLog(`morvane-mivo: uncaught error: ${traceOf(error)}`));
  shell.app.on("ready", () => {
    shell.app.setWindowsAppId(windowsAppId);
    if (!shell.app.takeSingleInstanceLock()) return shell.app.quit();
    const program = createProgram(shell, env, writeLog);
    onAppReady(program, contents);
  });
}

/** The folder that the program was started in may be gone, and then much fails that only asks for it. */
function leaveDeletedFolder(home: string): void {
  try {
    process.cwd();
  } catch {
    process.chdir(home);
  }
}

/**
 * Starts the program's areas, each after those that it builds on, and opens the first window, whatever fails. What
 * the program can do without starts through `attempt`.
 */
function onAppReady(program: Program, contents: ProgramContents): void {
  const { connectorCatalog = [], agentQuery, projectPath, iconPath = "" } = contents;
  const { shell, env, writeLog, pages } = program;
  const loginShell = ensureLoginShellEnv({ env, onLog: (line) => writeLog(`morvane-mivo: ${line}`) });
  registerWindowHandlers(pages, shell);
  const settings = startSettings(program, connectorCatalog);
  const telemetry = startTelemetry(program, settings);
  startCrashReports(program, { settings, telemetry });
  registerDevDataHandlers(program, settings);
  const notifications = startNotifications(program, settings);
  const jobs = startJobs(program, { settings: settings.store, notifications });
  const onChatPage: (() => void)[] = [jobs.broadcastJobs];
  const chatWindow = createChatWindow(program, {
    savedBounds: () => settings.store.load().chatBounds ?? undefined,
    saveBounds: (chatBounds) => settings.tryToSave({ chatBounds }),
    onPageLoaded: () => onChatPage.forEach((run) => void run()),
  });
  const onboarding = startOnboarding(program, { settings, telemetry, chatWindow });
  const account = program.attempt("account", () => startAccount(program, { settings, telemetry }));
  const sight = createDesktopSight(program, telemetry);
  const captures = createOverlayCaptures(program, { settings, notifications, sight });
  const updates = startUpdates(program, { telemetry, notifications });
  program.attempt("chats", () => {
    const sessions = startSessions(program, settings.store);
    const tools = startTools(program);
    tools.feed(() => ({ jobs: jobs.registry }));
    settings.changes.on("retention", ({ after }) => {
      sessions.retentionPolicy.setRetentionDays(after.sessionRetentionDays);
    });
    settings.changes.on("tools", tools.rebuildToolRegistry);
    void loginShell.then(({ source }) => {
      if (source === "none") return;
      // Programs and coding agents that only the login shell finds count from now on.
      program.attempt("tools of the login shell", tools.rebuildToolRegistry);
      program.tell("settingsChanged", settings.currentSettingsView(), "all");
    });
    const sharedRoutines = createSharedRoutines();
    const feeds = program.attempt("feeds", () =>
      startFeeds(program, {
        settings,
        account,
        telemetry,
        notifications,
        routines: sharedRoutines.routinesFeedHandler,
      }),
    );
    feeds?.follow("intelligence", tools.rebuildToolRegistry);
    feeds?.follow("models", settings.model.rebuildModelClient);
    const agents = program.attempt("delegation", () =>
      startDelegation(program, { settings, jobs, tools, agentQuery }),
    );
    const toolTrials = program.attempt("tools of the user", () =>
      startUserTools(program, { settings, telemetry, tools }),
    );
    const connectors = program.attempt("connectors", () =>
      startConnectors(program, {
        settings,
        tools,
        account: account ?? undefined,
        catalog: connectorCatalog,
        feeds: feeds ?? undefined,
        projectPath,
      }),
    );
    const context = startContext(program, {
      settings,
      telemetry,
      account,
      notifications,
      retentionPolicy: sessions.retentionPolicy,
      captures,
      chat: sessions.chat,
      tools,
    });
    const { suggestions } = context;
    onChatPage.push(() => suggestions.sendSuggestions());
    const routines = program.attempt("routines", () =>
      startRoutines(program, { settings, tools, chosenAgent: agents?.chosen }),
    );
    const hooks = program.attempt("stored hooks", () => openHooks(program, settings.store));
    const feedback = startFeedback(program, { telemetry, sessions, captures, chatWindow, context });
    const chats = startChats(program, {
      settings,
      telemetry,
      sessions,
      tools,
      chatWindow,
      jobs,
      toolTrials,
      connectors: connectors ?? undefined,
      context,
      notifications,
      captures,
      baseContext: sight.baseContext,
      hooks: hooks ?? undefined,
      feedback: feedback.routing,
      routineSkill: routines?.routineSkillForTools,
    });
    const { services } = chats;
    const { tellCatalog } = registerRoutineIpc(program, {
      engine: routines,
      shared: sharedRoutines,
      tools,
      services,
      chat: sessions.chat,
    });
    feeds?.follow("routines", tellCatalog);
    if (hooks) {
      program.attempt("hooks", () =>
        startHooks(program, { hooks, settings, chats, chatWindow, notifications }),
      );
    }
    program.attempt("watches", () => startWatches(program, { jobs, tools, services }));
    // The tools that it sees first don't count as new, so all of them have to be there.
    const toolbelts = program.attempt("toolbelts", () => startToolbelts(program, { tools, toolTrials }));
    countInventory({ telemetry, tools, connected: () => connectors?.connected() ?? 0 });
    const { destinationClearsBar } = context;
    let remote: RemoteService | null = null;
    const live = program.attempt("voice", () =>
      startVoice(program, {
        settings,
        services,
        jobs,
        destinationClearsBar,
        isBusyElsewhere: () => remote?.liveAudioActive() ?? false,
      }),
    );
    remote = program.attempt("remote devices", () =>
      startRemote(program, {
        settings,
        services,
        jobs,
        agents,
        account,
        destinationClearsBar,
        busy: () => live?.running() != null,
      }),
    );
    const personalAgent = program.attempt("personal agent", () =>
      startPersonalAgent(program, {
        settings,
        services,
        notifications,
        remote,
        retentionPolicy: sessions.retentionPolicy,
        routines,
        recentEpisodes: context.recentEpisodes,
      }),
    );
    program.attempt("desktop", () =>
      startDesktop(program, {
        settings,
        telemetry,
        chats,
        captures,
        sight,
        suggestions,
        chatWindow,
        live,
        updates,
        feedback,
        iconPath,
      }),
    );
    program.attempt("agent server", () =>
      startAgentServer(program, {
        settings,
        chats,
        context,
        connectors,
        toolbelts,
        personalAgent,
      }),
    );
  });
  program.attempt("model service", () => connectModel(settings));
  const { onboarded, settingsRecovery } = settings.store.load();
  notifications.announceFeatures(onboarded);
  followDesktop(program, chatWindow, onboarding);
  shell.app.on("displaysKnown", () => {
    // A user whose settings can't be read isn't a new one.
    if (onboarded || settingsRecovery) chatWindow.showChatWindow();
    else onboarding.showOnboardingWindow();
    void updates.checkForUpdate();
    telemetry.record("app_open", {
      configured: settings.model.client().configured,
      onboarded,
      platform: shell.app.platform,
    });
    writeLog(`morvane-mivo: ready — press ${screenCaptureHotkey(settings.store.load(), env)} to capture`);
  });
}

/** Brings the program back when the user asks for it, and lets go of the keyboard at the end. */
function followDesktop({ shell, windows }: Program, chatWindow: ChatWindow, onboarding: Onboarding): void {
  const comeBack = () => {
    const mini = windows.get("mini");
    if (windows.get("onboarding")) onboarding.showOnboardingWindow();
    else if (mini) mini.show();
    else chatWindow.showChatWindow();
  };
  // Until then the first window is still to come.
  shell.app.on("displaysKnown", () => {
    shell.app.on("activate", comeBack);
    shell.app.on("secondInstance", comeBack);
  });
  shell.app.on("willQuit", () => shell.shortcuts.unregisterAll());
}
