/** The entries of the tray icon and of the application menu. */
import type { MenuItem, MenuRole } from "../../platform/desktopShell.ts";

/**
 * The menus take these functions off the object and hand them on as they are, so none of them may
 * depend on `this`.
 */
export interface MenuActions {
  showChatWindow(): void;
  /** Begins a spoken conversation, or ends it. */
  toggleLive(): void;
  /**
   * Offered in the program's own menu, which exists on macOS alone.
   */
  checkForUpdatesFromMenu(): void;
  showMiniWindow(): void;
  /**
   * Stands in the View menu, while the tray has showMiniWindow, which opens and doesn't toggle.
   */
  toggleMiniMode(): void;
  newChat(): void;
  captureToOverlay(): void;
  captureInvestigation(): void;
  forceSuggestions(): void;
  showSettingsScreen(): void;
  showToolsScreen(): void;
  openUseCases(): void;
  openFeedbackForm(): void;
  stopCurrentTurn(): void;
  /**
   * Run from the tray. The application menu quits through the role "quit" instead.
   */
  quit(): void;
}

/**
 * One object stands in several places of both menus, so it must not be changed for one of them.
 */
const separator: MenuItem = { type: "separator" };
/**
 * Makes entries that carry nothing but a role, in the order given. Label, keys and action are left
 * to the desktop.
 */
const roles = (...names: MenuRole[]): MenuItem[] => names.map((role) => ({ role }));

/**
 * The label for Live is chosen while the menu is built, so the menu has to be built anew when a
 * conversation begins or ends.
 */
export function buildTrayMenu(actions: MenuActions, isLive: boolean): MenuItem[] {
  return [
    { label: "Open Mivo", run: actions.showChatWindow },
    { label: "Open Mini Mode", run: actions.showMiniWindow },
    { label: isLive ? "End Live" : "Start Live", run: actions.toggleLive },
    { label: "Capture Screen…", run: actions.captureToOverlay },
    { label: "Investigate Incident…", run: actions.captureInvestigation },
    { label: "Settings…", run: actions.showSettingsScreen },
    separator,
    { label: "Quit", run: actions.quit },
  ];
}

/** The keys that work everywhere are only named here, as they were when the program started. */
export function buildAppMenu(
  { platform, name }: { platform: NodeJS.Platform; name: string },
  actions: MenuActions,
  keys: Record<"capture" | "investigate" | "suggest", string>,
): MenuItem[] {
  const isMac = platform === "darwin";
  // Put into the program's menu on macOS and into File elsewhere, so each platform has these
  // entries once.
  const settings: MenuItem[] = [
    { label: "Settings…", accelerator: isMac ? "Cmd+," : "CmdOrCtrl+,", run: actions.showSettingsScreen },
    { label: "Tools…", run: actions.showToolsScreen },
  ];
  // Built on every platform, but used below only on macOS.
  const ofProgram: MenuItem = {
    type: "submenu",
    label: name,
    items: [
      ...roles("about"),
      { label: "Check for Updates…", run: actions.checkForUpdatesFromMenu },
      separator,
      ...settings,
      separator,
      ...roles("hide", "hideOthers", "unhide"),
      separator,
      ...roles("quit"),
    ],
  };
  // macOS shows the first menu under the program's name, so that one must lead the list. As it
  // already holds "quit", File ends with "close" there and with "quit" elsewhere.
  return [
    ...(isMac ? [ofProgram] : []),
    {
      type: "submenu",
      label: "File",
      items: [
        { label: "New Chat", accelerator: "CmdOrCtrl+N", run: actions.newChat },
        ...(isMac ? [] : settings),
        { label: "Capture Screen…", accelerator: keys.capture, run: actions.captureToOverlay },
        { label: "Investigate Incident…", accelerator: keys.investigate, run: actions.captureInvestigation },
        { label: "Force Suggestions", accelerator: keys.suggest, run: actions.forceSuggestions },
        { label: "Stop", accelerator: "Shift+CmdOrCtrl+.", run: actions.stopCurrentTurn },
        separator,
        ...roles(isMac ? "close" : "quit"),
      ],
    },
    {
      type: "submenu",
      label: "Edit",
      items: [...roles("undo", "redo"), separator, ...roles("cut", "copy", "paste", "selectAll")],
    },
    {
      type: "submenu",
      label: "View",
      items: [
        { label: "Toggle Mini Mode", run: actions.toggleMiniMode },
        separator,
        ...roles("reload", "toggleDevTools"),
        separator,
        ...roles("resetZoom", "zoomIn", "zoomOut", "toggleFullScreen"),
      ],
    },
    { type: "submenu", role: "window", items: roles("minimize", "zoom", "front") },
    {
      type: "submenu",
      role: "help",
      items: [
        { label: "Mivo Use Cases", run: actions.openUseCases },
        { label: "Send Feedback…", run: actions.openFeedbackForm },
      ],
    },
  ];
}
