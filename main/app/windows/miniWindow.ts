/** A small window that stays on top and takes the place of the chat window. */
import type { PrefillMessage } from "../../../common/pages/pageRecords.ts";
import type { ShellWindow } from "../../platform/desktopShell.ts";
import type { Program } from "../process/programFrame.ts";
import type { ChatWindow } from "./chatWindow.ts";

const size = { width: 460, height: 116 };
/** To the edges of the screen. */
const margin = 24;

export interface MiniWindow {
  showMiniWindow(): void;
  /** Goes back to the chat window, also when there is no small one. */
  exitMiniMode(): void;
  toggleMiniMode(): void;
  /** Leaves the chat window as it is, unless it stepped aside for this one. */
  closeMiniWindow(): void;
  /** Puts what a trigger has prepared where the user writes. */
  prefillMini(message: PrefillMessage): void;
  /** The same in the chat window, which takes the place of the small one. */
  prefillComposer(message: PrefillMessage): void;
  /** Remembers what the user has written in it. The chat window gets that when the small one closes. */
  keepLine(text: string): void;
  /** Hands that over to a caller who brings it to the chat window in another way. */
  takeLine(): string;
  /** Runs when it has appeared, and when it is gone. */
  onMoved(run: () => void): void;
}

export interface MiniWindowOptions {
  chatWindow: ChatWindow;
  /** Something waits for the user's word, which only the chat window can ask for. */
  hasApprovals(): boolean;
  /** The chat that goes on with what is written there. */
  currentSessionId(): string | null;
}

export function createMiniWindow(
  { shell, windows, tell }: Program,
  { chatWindow: { showChatWindow }, hasApprovals, currentSessionId }: MiniWindowOptions,
): MiniWindow {
  const followers: (() => void)[] = [];
  const tellMoved = () => followers.forEach((run) => void run());
  /** The chat window stepped aside for it, and comes back after it. */
  let replacesChat = false;
  let line = "";

  function takeLine(): string {
    const text = line;
    line = "";
    return text;
  }

  function passLineOn(): void {
    const text = takeLine();
    if (!text.trim()) return;
    if (!windows.get("chat")) showChatWindow({ show: false });
    tell("composerLine", { text, sessionId: currentSessionId() });
  }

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
      if (bringsBack) showChatWindow();
    });
    window.on("closed", () => {
      passLineOn();
      tellMoved();
    });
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

  function showMiniWindow(): void {
    const window = windows.get("mini");
    if (window?.minimized) window.restore();
    if (window) window.show();
    else create();
  }

  function exitMiniMode(): void {
    replacesChat = false;
    closeMiniWindow();
    showChatWindow();
  }

  const closeMiniWindow = () => windows.get("mini")?.close();

  return {
    showMiniWindow,
    exitMiniMode,
    toggleMiniMode: () => (windows.get("mini") ? exitMiniMode() : showMiniWindow()),
    closeMiniWindow,
    prefillMini(message) {
      const isOpen = windows.get("mini") !== null;
      // It takes the place of what stands there.
      passLineOn();
      showMiniWindow();
      // A new window asks for it.
      if (isOpen) tell("miniPrefill", message);
    },
    prefillComposer(message) {
      exitMiniMode();
      tell("composerPrefill", message);
    },
    keepLine(text) {
      line = text;
    },
    takeLine,
    onMoved: (run) => void followers.push(run),
  };
}
