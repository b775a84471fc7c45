/** The program's main window: made when it is needed, forgotten when it is closed. */
import type { EventName } from "../../../common/pages/pageChannels.ts";
import type { WindowBounds } from "../../../common/settings/settings.ts";
import type { DesktopShell, Rect, ShellWindow } from "../../platform/desktopShell.ts";
import { type EventPayload, sendEvent } from "./pageHandlers.ts";
import { persistWindowBounds, restoredBounds } from "./windowBounds.ts";

const defaultSize = { width: 980, height: 720 };

export interface ChatWindowOptions {
  shell: DesktopShell;
  savedBounds(): WindowBounds | undefined;
  saveBounds(bounds: Rect): void;
  /** Each time its page has loaded. */
  onPageLoaded(): void;
}

export interface ChatWindow {
  /** Null while it is closed. */
  window(): ShellWindow | null;
  /** Makes it when there is none; with `show` false it stays where it is. */
  show(options?: { show?: boolean }): void;
  /** Sends at once where a loaded page listens, else once it does. */
  sendWhenLoaded<Name extends EventName>(name: Name, ...payload: EventPayload<Name>): void;
  /** The program ends: nothing opens any more. */
  retire(): void;
}

export function createChatWindow({
  shell,
  savedBounds,
  saveBounds,
  onPageLoaded,
}: ChatWindowOptions): ChatWindow {
  let current: ShellWindow | null = null;
  let isRetired = false;
  const alive = () => (current && !current.destroyed ? current : null);

  function create(visible: boolean): void {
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
    current = window;
    persistWindowBounds(window, saveBounds);
    window.on("pageLoaded", onPageLoaded);
    window.on("maximized", () => sendEvent(window, "windowMaximized", true));
    window.on("restored", () => sendEvent(window, "windowMaximized", false));
    window.on("closed", () => {
      if (current === window) current = null;
    });
    void window.loadPage("chat");
  }

  return {
    window: alive,
    show({ show = true } = {}) {
      if (isRetired) return;
      const window = alive();
      if (!window) create(show);
      else if (show) {
        if (window.minimized) window.restore();
        window.show();
        window.focus();
      }
    },
    sendWhenLoaded(name, ...payload) {
      const window = alive();
      if (!window) return;
      if (!window.pageLoading) return sendEvent(window, name, ...payload);
      const stop = window.on("pageLoaded", () => {
        stop();
        sendEvent(window, name, ...payload);
      });
    },
    retire() {
      isRetired = true;
    },
  };
}
