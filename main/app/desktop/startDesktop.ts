/** How the program is reached from everywhere: by its tray icon, its menus and its shortcuts. */
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import { textOf, trimmed } from "../../../common/records.ts";
import { boundModeHotkeys, shortcutBindings } from "../../../common/shortcuts/shortcutBindings.ts";
import type { DesktopSight } from "../captures/desktopSight.ts";
import type { OverlayCaptures } from "../captures/overlayCaptures.ts";
import type { ChatsArea } from "../chats/startChats.ts";
import { cancelTriggerDraft } from "../chats/triggerDrafts.ts";
import type { LiveConversations } from "../companion/liveConversations.ts";
import type { SuggestionsArea } from "../context/startSuggestions.ts";
import type { FeedbackArea } from "../feedback/startFeedback.ts";
import { type Program, traceOf } from "../process/programFrame.ts";
import { screenCaptureHotkey } from "../settings/hotkeys.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import { startTriggers } from "../triggers/startTriggers.ts";
import type { UpdatesArea } from "../updates/startUpdates.ts";
import type { ChatWindow } from "../windows/chatWindow.ts";
import { createMiniWindow } from "../windows/miniWindow.ts";
import { createAmbientWindow } from "./ambientWindow.ts";
import { createGlobalShortcuts, type ModeHotkeyId } from "./globalShortcuts.ts";
import { buildAppMenu, buildTrayMenu, type MenuActions } from "./menus.ts";
import { registerMiniHandlers } from "./miniHandlers.ts";
import { createShortcutRest } from "./shortcutRest.ts";

export interface DesktopOptions {
  settings: SettingsArea;
  telemetry: TelemetryArea;
  chats: ChatsArea;
  captures: OverlayCaptures;
  sight: DesktopSight;
  suggestions: SuggestionsArea;
  chatWindow: ChatWindow;
  /** Null where nobody can speak with the program. */
  live: LiveConversations | null;
  updates: UpdatesArea;
  feedback: FeedbackArea;
  /** Where the program's icon is, in the size of a tray. */
  iconPath: string;
}

/**
 * The mini window comes first because its handlers, the triggers and the ambient window all
 * receive it through withMini. The menus and shortcuts come after these parts, since they call
 * functions the parts return. Nothing here is awaited, so shortcuts and tray may still be settling
 * when this returns.
 */
export function startDesktop(program: Program, options: DesktopOptions): void {
  const { shell, env, writeLog, pages, tell, atQuit } = program;
  const { settings, chats, captures, suggestions, chatWindow, live, updates } = options;
  const { showChatWindow } = chatWindow;
  const { platform, name } = shell.app;
  const miniWindow = createMiniWindow(program, {
    chatWindow,
    hasApprovals: () => chats.approvals.list().length > 0,
    currentSessionId: () => chats.currentSession()?.id ?? null,
  });
  const withMini = { ...options, miniWindow };
  registerMiniHandlers(program, withMini);
  const triggers = startTriggers(program, withMini);
  const ambientWindow = createAmbientWindow(program, withMini);
  // The answer tells the page whether a chat was started. It is false for a blank prompt, and
  // false when mayEndTurn declines, by which time the chat window is already in front. The
  // destination is noted only once the run goes ahead, so a declined run leaves no outcome behind.
  pages.handle("ambientRun", async (_, given, place) => {
    const prompt = trimmed(given);
    if (!prompt) return false;
    showChatWindow();
    if (!(await chats.mayEndTurn(prompt))) return false;
    suggestions.noteDestinationOutcome(place);
    const destination = textOf(place);
    chats.startIn("chat", { prompt, destination, forceNew: true, speculationSurface: "ambient" });
    return true;
  });

  const actions: MenuActions = {
    ...chatWindow,
    ...miniWindow,
    toggleLive() {
      // Ending returns before the window is shown; only starting brings it forward. Where live is
      // null this test fails too, and the action merely shows the chat window.
      if (live?.running()) return void live.endLive();
      showChatWindow();
      void live?.startLive();
    },
    checkForUpdatesFromMenu: () => void updates.checkForUpdatesFromMenu(),
    newChat() {
      // The trigger draft is dropped before the page hears of the new chat.
      cancelTriggerDraft(chats.triggerDraftStore);
      showChatWindow();
      tell("newChat");
      suggestions.sendSuggestions();
    },
    captureToOverlay: () => void captures.captureToOverlay("screen"),
    captureInvestigation: () => void captures.captureInvestigation(),
    forceSuggestions: ambientWindow.forceSuggestions,
    openFeedbackForm: options.feedback.openFeedbackForm,
    openUseCases: () => void shell.desktop.openInBrowser(makerEndpoints.useCases).catch(() => {}),
    stopCurrentTurn: chats.stopCurrentTurn,
    quit: shell.app.quit,
  };

  // The callback is wrapped because registerShortcuts is declared just below. It may run only
  // after that declaration, as an earlier call would throw a ReferenceError.
  const isResting = createShortcutRest(program, () => void registerShortcuts());
  const registerShortcuts = createGlobalShortcuts({
    shortcuts: shell.shortcuts,
    platform,
    env,
    // Settings and bindings are passed as functions, so each registration can read the present
    // state instead of what held at start.
    settings: () => settings.store.load(),
    bindings: () => shortcutBindings(settings.store.load().toolShortcuts, triggers.currentTriggers()),
    modes: {
      "mini-mode": miniWindow.toggleMiniMode,
      investigate: actions.captureInvestigation,
      "force-suggestions": ambientWindow.forceSuggestions,
    },
    capture: (mode) => void captures.captureToOverlay(mode),
    runToolShortcut: (target) =>
      void (target.kind === "trigger"
        ? triggers.pullTrigger(target.id)
        : captures.captureForTool(target.tool)),
    // A trigger may have gone from the current list while its shortcut is still being named; its
    // id then stands in for the name.
    labelOf: (target) =>
      target.kind === "tool"
        ? `Ask Mivo to use ${target.tool}`
        : (triggers.currentTriggers().find(({ id }) => id === target.id)?.name ?? target.id),
    onRegistered(failures) {
      // The comparison must come before the assignment, or it would find the lists equal each
      // time. Going by JSON text, it takes the same failures in another order as a change. Pages
      // are told only of a change, so repeated registrations with the same outcome stay quiet.
      const isKnown = JSON.stringify(failures) === JSON.stringify(settings.shortcuts.failures);
      settings.shortcuts.failures = failures;
      if (!isKnown) tell("settingsChanged", settings.currentSettingsView());
    },
    isResting,
    log: writeLog,
  });
  // Changed shortcuts are registered anew through the same function, which also has to be called
  // once by hand for those in force at start.
  settings.changes.on("shortcuts", registerShortcuts);
  void registerShortcuts();

  // One reading of the settings serves the three hotkeys shown in the application menu.
  const atStart = settings.store.load();
  const boundModeHotkey = (mode: ModeHotkeyId) =>
    boundModeHotkeys(atStart).find(({ id }) => id === mode)?.bound ?? "";
  shell.menus.setApplicationMenu(
    buildAppMenu({ platform, name }, actions, {
      capture: screenCaptureHotkey(atStart, env),
      investigate: boundModeHotkey("investigate"),
      suggest: boundModeHotkey("force-suggestions"),
    }),
  );
  pages.listen("popupAppMenu", (sender, position) => {
    const window = shell.windows.ofSender(sender);
    const { x, y } = position ?? {};
    // The position comes from a page and may hold anything. Fractions are rounded, so 10.6 becomes
    // 11, while NaN, text or a missing coordinate becomes undefined.
    const whole = (value: unknown) => (Number.isFinite(value) ? Math.round(value as number) : undefined);
    if (window) shell.menus.popUpApplicationMenu(window, { x: whole(x), y: whole(y) });
  });

  async function createTray(): Promise<void> {
    const icon = await shell.images.fromFile(options.iconPath);
    const tray = await shell.tray.create({ icon, tip: name, onClick: () => showChatWindow() });
    let isLive = false;
    // The menu is built whole from isLive, so a change of that flag shows only after setMenu runs
    // again.
    const setMenu = () => tray.setMenu(buildTrayMenu(actions, isLive));
    setMenu();
    live?.onChange(() => {
      // Changes that leave a conversation running, or leave none running, return here without
      // rebuilding the menu. With isLive false and running() no longer null, the two sides differ,
      // so the flag flips to true and the menu is set once.
      if (isLive === (live.running() !== null)) return;
      isLive = !isLive;
      setMenu();
    });
    // The icon goes at once, and not when the last window is gone.
    atQuit("tray icon", tray.remove);
  }
  ambientWindow.syncAmbientWindow();
  // A tray that can't be made is logged and the rest of the program carries on.
  createTray().catch((error) => writeLog(`morvane-mivo: tray unavailable: ${traceOf(error)}`));
}
