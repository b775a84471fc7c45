/** The program's main window: made when it is needed, forgotten when it is closed. */
import type { WindowBounds } from "../../../common/settings/settings.ts";
import type { Rect, ShellWindow } from "../../platform/desktopShell.ts";
import type { Program } from "../process/programFrame.ts";
import { persistWindowBounds, restoredBounds } from "./windowBounds.ts";

const defaultSize = { width: 980, height: 720 };

export interface ChatWindowOptions {
  savedBounds(): WindowBounds | undefined;
  saveBounds(bounds: Rect): void;
  /** Each time its page has loaded. */
  onPageLoaded(): void;
}

export interface ChatWindow {
  /**
   * Makes it when there is none; with `show` false it stays where it is. What the program has to say by itself is shown
   * with `quiet`: whoever types into another program goes on typing there.
   */
  showChatWindow(options?: { show?: boolean; quiet?: boolean }): void;
  /** Brings it up with the settings open. */
  showSettingsScreen(): void;
  /** The same with the tools. */
  showToolsScreen(): void;
}

export function createChatWindow(
  { shell, windows, tell, atQuit }: Program,
  { savedBounds, saveBounds, onPageLoaded }: ChatWindowOptions,
): ChatWindow {
  let isQuitting = false;
  atQuit("windows", () => {
    isQuitting = true;
  });

  function create(visible: boolean): ShellWindow {
    const bounds = restoredBounds(savedBounds(), defaultSize, shell.displays.all());
    const isMac = shell.app.platform === "darwin";
    const window = shell.windows.create({
      ...bounds,
      minWidth: 720,
      minHeight: 480,
      title: "Morvane Mivo",
      visible,
      titleBar: isMac ? "hiddenInset" : "hidden",
      ...(isMac && { buttonPosition: { x: 14, y: 18 } }),
      bridge: true,
    });
    windows.add("chat", window);
    persistWindowBounds(window, saveBounds);
    window.on("pageLoaded", onPageLoaded);
    window.on("maximized", () => tell("windowMaximized", true));
    window.on("restored", () => tell("windowMaximized", false));
    void window.loadPage("chat");
    return window;
  }

  const chatWindow: ChatWindow = {
    showChatWindow({ show = true, quiet = false } = {}) {
      if (isQuitting) return;
      const takesFocus = !quiet || shell.windows.focusedWindow() !== null;
      const window = windows.get("chat") ?? create(show && takesFocus);
      if (!show) return;
      if (!takesFocus) return window.showWithoutFocus();
      if (window.minimized) window.restore();
      window.show();
      window.focus();
    },
    showSettingsScreen() {
      chatWindow.showChatWindow();
      tell("showSettings");
    },
    showToolsScreen() {
      chatWindow.showChatWindow();
      tell("showTools");
    },
  };
  return chatWindow;
}
