/** The life of the program: what it prepares, what it builds when the desktop is ready, and how it ends. */
import { randomUUID } from "node:crypto";
import { join, resolve } from "node:path";
import type { EventName } from "../../common/pages/pageChannels.ts";
import { errorText } from "../../common/records.ts";
import type { DesktopContext } from "../../common/sessions/desktopContext.ts";
import type { ToolRegistry } from "../../common/tools/toolRegistry.ts";
import { ensureLoginShellEnv } from "../core/process/loginShellEnv.ts";
import { RetentionPolicy } from "../core/sessions/retentionPolicy.ts";
import { SessionStore } from "../core/sessions/sessionStore.ts";
import { FileSnapshotStore } from "../core/sessions/snapshots/fileSnapshots.ts";
import { SettingsStore } from "../core/settings/settingsStore.ts";
import type { DesktopShell } from "../platform/desktopShell.ts";
import { scheduleConfinementProbe } from "../safety/confinement/confinementProbes.ts";
import { buildToolRegistry } from "../tools/registry/toolAssembly.ts";
import type { BackgroundProcess } from "../tools/shell/backgroundSpawner.ts";
import { createApprovalDecider } from "../turn/approval/approvalDecider.ts";
import { createApprovalWaitNotifier } from "../turn/approval/approvalWaitNotifier.ts";
import { DenialMemory } from "../turn/approval/denialMemory.ts";
import { PendingApprovals } from "../turn/approval/pendingApprovals.ts";
import type { SessionApproval } from "../turn/approval/sessionApproval.ts";
import { createChatState } from "../turn/runners/chatSession.ts";
import { createChatTurnRunner } from "../turn/runners/chatTurnRunner.ts";
import type { TurnServices } from "../turn/runners/turnServices.ts";
import { registerChatChoiceHandlers } from "./chats/chatChoiceHandlers.ts";
import { createSessionEvents } from "./chats/sessionEvents.ts";
import { registerSessionHandlers } from "./chats/sessionHandlers.ts";
import { registerTurnHandlers } from "./chats/turnHandlers.ts";
import { createBackgroundJobs } from "./jobs/backgroundJobs.ts";
import { handleInstallerEvent } from "./process/installerEvents.ts";
import { createWriteLog, logFilePath, type WriteLog } from "./process/programLog.ts";
import { keychainSecretBox } from "./settings/keychainSecretBox.ts";
import { createModelConnection } from "./settings/modelConnection.ts";
import { registerSettingsHandlers } from "./settings/settingsHandlers.ts";
import { buildSettingsView } from "./settings/settingsView.ts";
import { createChatWindow } from "./windows/chatWindow.ts";
import { desktopCapabilities } from "./windows/desktopCapabilities.ts";
import { createKeepAwakeHolder } from "./windows/keepAwake.ts";
import { createPageHandlers, type EventPayload, sendEvent } from "./windows/pageHandlers.ts";
import { registerWindowHandlers } from "./windows/windowHandlers.ts";

/** Under which Windows groups the program's windows and notices. */
const windowsAppId = "ai.olvan.morvane-mivo";

export function runProgram(shell: DesktopShell, env: NodeJS.ProcessEnv): void {
  applyUserDataOverride(shell, env);
  if (handleInstallerEvent(shell.app)) return;
  const writeLog = createWriteLog(() => logFilePath(shell.app.folder("logs"), env));
  scheduleConfinementProbe();
  shell.app.on("uncaughtError", (error) => {
    writeLog(`morvane-mivo: uncaught error: ${traceOf(error)}`);
  });
  shell.app.on("ready", () => {
    shell.app.setWindowsAppId(windowsAppId);
    if (shell.app.takeSingleInstanceLock()) startProgram(shell, env, writeLog);
    else shell.app.quit();
  });
}

/** Moves the whole state of the program before anything has read it. */
export function applyUserDataOverride(shell: DesktopShell, env: NodeJS.ProcessEnv): void {
  const folder = env.MORVANE_MIVO_USER_DATA?.trim();
  if (!folder) return;
  shell.app.setFolder("userData", resolve(folder));
  shell.app.setFolder("sessionData", resolve(folder));
}

/** Builds every long-lived object, in an order in which each finds what it needs, and opens the first window. */
function startProgram(shell: DesktopShell, env: NodeJS.ProcessEnv, writeLog: WriteLog): void {
  const home = shell.app.folder("home");
  const userDataDir = shell.app.folder("userData");
  const { isPackaged, version, platform, arch } = shell.app;

  void ensureLoginShellEnv({ env, onLog: (line) => writeLog(`morvane-mivo: ${line}`) });
  const settings = new SettingsStore(userDataDir, {
    secretBox: keychainSecretBox(shell.secureStorage, env),
    cwd: process.cwd(),
  });
  rememberInstallation(settings, writeLog);
  const retention = new RetentionPolicy(settings.load().sessionRetentionDays);
  const traceModel = () => settings.load().sessionModelTrace === true;
  const sessionsDir = env.MORVANE_MIVO_STATE_DIR || join(userDataDir, "sessions");
  const sessions = new SessionStore(sessionsDir, {
    modelTraceEnabled: traceModel,
    retentionPolicy: retention,
    cleanupOnStart: settings.hasStored("sessionRetentionDays"),
  });
  const snapshots = new FileSnapshotStore(sessionsDir);
  void snapshots.cleanup().catch(() => {});

  const chat = createChatState();
  const sessionApprovals = new Map<string, SessionApproval>();
  const denials = new DenialMemory();
  const helpers = new Set<BackgroundProcess>();
  const broadcast = <Name extends EventName>(name: Name, ...payload: EventPayload<Name>) => {
    for (const window of shell.windows.all()) sendEvent(window, name, ...payload);
  };
  const keepAwake = createKeepAwakeHolder(shell.power);
  const jobs = createBackgroundJobs({ onChange: () => tellJobs() });
  const tellJobs = () => {
    keepAwake.sync(jobs.running.size > 0);
    broadcast("jobs", jobs.snapshot());
  };
  const chatWindow = createChatWindow({
    shell,
    savedBounds: () => settings.load().chatBounds,
    saveBounds: (chatBounds) => tryToSave(settings, { chatBounds }, writeLog),
    onPageLoaded: tellJobs,
  });
  const events = createSessionEvents({
    store: sessions,
    chat,
    chatWindow,
    backgroundTasks: jobs.running,
    log: writeLog,
  });

  const settingsView = () =>
    buildSettingsView({ settings: settings.load(), client: model.client(), env, home, version, isPackaged });
  const model = createModelConnection({
    settings: () => settings.load(),
    env,
    home,
    audience: () => "public",
    allowsCustomModels: !isPackaged,
    hasFocus: () => shell.windows.focusedWindow() !== null,
    onModelsChanged: () => broadcast("settingsChanged", settingsView()),
  });
  let registry = buildToolRegistry();

  const services: TurnServices = {
    settings: () => settings.load(),
    client: model.client,
    registry: () => registry,
    sessions,
    snapshots,
    home,
    userDataDir,
    capabilities: desktopCapabilities(shell, helpers),
    baseContext: (): DesktopContext => ({ platform, arch, home, frontApp: "", windowTitle: "" }),
    createSession: events.createSession,
    appendEvent: events.appendEvent,
    traceModel,
    log: writeLog,
    record: () => {},
    recordTurnException: (error, place) => writeLog(`morvane-mivo: ${place}: ${traceOf(error)}`),
  };

  const waitNotifier = createApprovalWaitNotifier({
    notify: (notice) => {
      if (shell.notices.supported()) shell.notices.show(notice, () => chatWindow.show());
    },
    focused: () => shell.windows.focusedWindow() !== null,
  });
  const approvals = new PendingApprovals({
    home,
    notifier: waitNotifier,
    send(message) {
      const window = chatWindow.window();
      if ("approval" in message) sendEvent(window, "approval", message.approval);
      else sendEvent(window, "approvalResolved", message.approvalResolved);
    },
    ensureWindow: () => {
      if (!chatWindow.window()) chatWindow.show();
    },
    isForeground: (id) => chat.current?.id === id && chat.current.busy,
  });
  const decider = createApprovalDecider({
    registry: services.registry,
    loadSettings: services.settings,
    saveAllowlist: (rules) => void settings.addAllowlistRules(rules),
    envAuto: () => env.MORVANE_MIVO_AUTO_APPROVE === "1",
    log: writeLog,
    record: services.record,
    denials,
    deniedApprovals: (id) => sessions.deniedApprovals(id),
    rememberDeniedApproval: (id, key) => void sessions.rememberDeniedApproval(id, key),
    showApprovalSurface: () => chatWindow.show(),
    requestApproval: (fields, signal) => approvals.request(fields, signal),
  });
  const runner = createChatTurnRunner({
    services,
    state: chat,
    decider,
    denySessionApprovals: (id) => void approvals.denySession(id),
    broadcastBusy: events.broadcastBusy,
    onNewSession({ id, sessionApproval, cwdOverride }) {
      sessionApprovals.set(id, sessionApproval);
      if (cwdOverride) chat.chosenFolders.set(id, cwdOverride);
    },
  });

  const pages = createPageHandlers(shell.channels);
  registerWindowHandlers(pages, shell);
  registerTurnHandlers(pages, {
    services,
    store: sessions,
    events,
    chat,
    runner,
    approvals,
    sessionApprovals,
    decider,
    jobs,
  });
  registerSessionHandlers(pages, {
    shell,
    store: sessions,
    snapshots,
    events,
    chat,
    chatWindow,
    runner,
    denials,
    sessionApprovals,
    traceModel,
    announceSessions: (rows) => broadcast("sessionsChanged", { sessions: rows }),
  });
  const settingsChanges = registerSettingsHandlers(pages, {
    settings,
    retention,
    sessions,
    view: settingsView,
    rebuildModelClient: () => void model.rebuild(),
    rebuildToolRegistry: () => {
      registry = buildToolRegistry();
    },
    announce: (view) => sendEvent(chatWindow.window(), "settingsChanged", view),
  });
  registerChatChoiceHandlers(pages, {
    shell,
    services,
    store: sessions,
    chat,
    chatWindow,
    sessionApprovals,
    allowsCustomModels: !isPackaged,
    audience: () => "public",
    saveSettings: (patch) => void settingsChanges.save(patch),
    announceApproval: (view) => broadcast("sessionApprovalChanged", view),
  });
  pages.handle("listJobs", () => jobs.snapshot().jobs);
  pages.handle("listTools", () => toolRows(registry));
  pages.handle("warm", () => {
    model.warm();
    return true as const;
  });

  const { apiKey, managementToken } = model.rebuild();
  if (apiKey && !managementToken && settings.load().account) {
    // A key of its own doesn't belong to the account that once signed in.
    tryToSave(settings, { account: null }, writeLog);
  }
  model.startWarming();
  shell.app.on("activate", () => chatWindow.show());
  shell.app.on("secondInstance", () => chatWindow.show());
  shell.app.on("beforeQuit", () => {
    chatWindow.retire();
    runner.stopCurrentTurn();
    approvals.denyAll();
    waitNotifier.stop();
    for (const { controller } of jobs.running.values()) controller.abort();
    for (const helper of helpers) helper.kill();
  });
  shell.app.on("willQuit", () => shell.shortcuts.unregisterAll());
  chatWindow.show();
  writeLog("morvane-mivo: ready");
}

/** What went wrong, with the way there where that is known. */
function traceOf(error: unknown): string {
  return (error instanceof Error && error.stack) || errorText(error);
}

/** The tools as pages offer them. */
function toolRows(registry: ToolRegistry) {
  return [...registry.names()].map((name) => ({
    name,
    description: registry.get(name)?.description ?? "",
    enabled: registry.get(name)?.enabled !== false,
  }));
}

/** Names this installation once. Where that can't be stored, the next start tries again. */
function rememberInstallation(settings: SettingsStore, writeLog: WriteLog): void {
  const { installId, deviceId } = settings.load();
  if (installId && deviceId) return;
  tryToSave(settings, { installId: installId || randomUUID(), deviceId: deviceId || randomUUID() }, writeLog);
}

function tryToSave(
  settings: SettingsStore,
  patch: Parameters<SettingsStore["save"]>[0],
  writeLog: WriteLog,
): void {
  try {
    settings.save(patch);
  } catch (error) {
    writeLog(`morvane-mivo: settings not saved: ${errorText(error)}`);
  }
}
