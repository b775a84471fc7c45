import type { ShellWindow } from "../../platform/desktopShell.ts";
import type { Program } from "../process/programFrame.ts";

/** Asks over the desktop what is to be done with a capture. It goes when the user turns to something else. */
export function openOverlay({ shell, windows }: Pick<Program, "shell" | "windows">): ShellWindow {
  const window = shell.windows.create({
    width: 640,
    height: 320,
    visible: false,
    frame: false,
    resizable: false,
    alwaysOnTop: true,
    inTaskbar: false,
    bridge: true,
  });
  windows.add("overlay", window);
  window.on("readyToShow", () => window.show());
  window.on("blurred", () => window.close());
  void window.loadPage("overlay");
  return window;
}
