import type { ShellWindow } from "../../platform/desktopShell.ts";
import type { Program } from "../process/programFrame.ts";

const size = { width: 640, height: 320 };
/** The overlays whose user is just asked for the microphone: the system's question takes the focus. */
const overlayMicPromptOpen = new WeakSet<ShellWindow>();

/** Asks over the desktop what is to be done with a capture. It goes when the user turns to something else. */
export function showOverlayWindow({ shell, windows }: Pick<Program, "shell" | "windows">): ShellWindow {
  const window = shell.windows.create({
    ...size,
    visible: false,
    frame: false,
    resizable: false,
    alwaysOnTop: true,
    inTaskbar: false,
    bridge: true,
  });
  windows.add("overlay", window);
  window.on("readyToShow", async () => {
    const { workArea } = shell.displays.nearestTo(await shell.displays.cursor());
    window.setBounds({
      x: Math.round(workArea.x + (workArea.width - size.width) / 2),
      y: Math.round(workArea.y + (workArea.height - size.height) / 3),
    });
    window.show();
  });
  window.on("blurred", () => {
    if (!overlayMicPromptOpen.has(window)) window.close();
  });
  void window.loadPage("overlay");
  return window;
}

/** The overlay stays until the system has its answer. */
export async function keepOverlayDuring<Answer>(
  overlay: ShellWindow,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  overlayMicPromptOpen.add(overlay);
  try {
    return await ask();
  } finally {
    overlayMicPromptOpen.delete(overlay);
  }
}
