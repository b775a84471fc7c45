import type { DesktopShell, ShellWindow } from "../../platform/desktopShell.ts";
import type { Program } from "../process/programFrame.ts";
import { whenLoaded } from "./whenLoaded.ts";

const size = { width: 640, height: 320 };
/** Overlays whose user is being asked for the microphone. They stay, although the system's question takes the focus. */
const overlayMicPromptOpen = new WeakSet<ShellWindow>();

/**
 * Opens the overlay, which asks what is to be done with a capture. It is seen from `revealOverlay` on, and goes when the
 * user turns to something else.
 */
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
  window.on("blurred", () => {
    if (!overlayMicPromptOpen.has(window)) window.close();
  });
  void window.loadPage("overlay");
  return window;
}

/** To be called once the page's text box has the keyboard: what is typed before that is lost. */
export function revealOverlay({ displays }: Pick<DesktopShell, "displays">, overlay: ShellWindow): void {
  whenLoaded(overlay, async () => {
    const { workArea } = displays.nearestTo(await displays.cursor());
    overlay.setBounds({
      x: Math.round(workArea.x + (workArea.width - size.width) / 2),
      y: Math.round(workArea.y + (workArea.height - size.height) / 3),
    });
    overlay.show();
  });
}

/** Keeps the overlay open while the system asks the user. */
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
