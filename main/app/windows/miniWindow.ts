/** A small window that stays on top and takes the place of the chat window. */
import type { ShellWindow } from "../../platform/desktopShell.ts";
import type { Program } from "../process/programFrame.ts";
import type { ChatWindow } from "./chatWindow.ts";

const size = { width: 460, height: 116 };
/** To the edges of the screen. */
const margin = 24;

export interface MiniWindow {
  show(): void;
  /** Goes back to the chat window. */
  exit(): void;
  toggle(): void;
  /** Runs when it has appeared, and when it is gone. */
  onMoved(run: () => void): void;
}

export interface MiniWindowOptions {
  chatWindow: ChatWindow;
  /** Something waits for the user's word, which only the chat window can ask for. */
  hasApprovals(): boolean;
}

export function createMiniWindow(
  { shell, windows }: Program,
  { chatWindow, hasApprovals }: MiniWindowOptions,
): MiniWindow {
  const followers: (() => void)[] = [];
  const tellMoved = () => followers.forEach((run) => void run());
  /** The chat window stepped aside for it, and comes back after it. */
  let replacesChat = false;

  function create(): void {
    const chatWasVisible = windows.get("chat")?.visible === true;
    let isClosing = false;
    const window = shell.windows.create({
      ...size,
      title: "Morvane Mivo — Mini mode",
      visible: false,
      frame: false,
      resizable: false,
      maximizable: false,
      fullScreenable: false,
      alwaysOnTop: true,
      inTaskbar: false,
      background: "#ffffff",
      bridge: true,
    });
    window.onAllWorkspaces(true, { overFullScreen: true });
    windows.add("mini", window);
    window.on("readyToShow", async () => {
      await place(window);
      if (isClosing) return;
      window.show();
      const chat = windows.get("chat");
      if (chatWasVisible || chat?.visible) {
        chat?.hide();
        replacesChat = chatWasVisible;
      }
      tellMoved();
    });
    window.on("closing", () => {
      isClosing = true;
      const bringsBack = replacesChat || hasApprovals();
      replacesChat = false;
      if (bringsBack) chatWindow.show();
    });
    window.on("closed", tellMoved);
    void window.loadPage("mini");
  }

  /** At the top right of the screen that the user points at. */
  async function place(window: ShellWindow): Promise<void> {
    const { workArea } = shell.displays.nearestTo(await shell.displays.cursor());
    window.setBounds({
      x: workArea.x + workArea.width - size.width - margin,
      y: workArea.y + margin,
    });
  }

  function show(): void {
    const window = windows.get("mini");
    if (window?.minimized) window.restore();
    if (window) window.show();
    else create();
  }

  function exit(): void {
    replacesChat = false;
    windows.get("mini")?.close();
    chatWindow.show();
  }

  return {
    show,
    exit,
    toggle: () => (windows.get("mini") ? exit() : show()),
    onMoved: (run) => void followers.push(run),
  };
}
