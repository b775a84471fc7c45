/** The life of the program: what it prepares, what it builds when the desktop is ready, and how it ends. */
import { resolve } from "node:path";
import type { DesktopShell } from "../platform/desktopShell.ts";
import { createPageHandlers } from "./pageHandlers.ts";

export function runProgram(shell: DesktopShell, env: NodeJS.ProcessEnv): void {
  applyUserDataOverride(shell, env);
  const pages = createPageHandlers(shell.channels);
  pages.handle("workingDirectory", () => ({ label: shell.app.folder("home") }));
  shell.app.on("ready", () => {
    const t = shell.windows.create({ width: 980, height: 720, title: "Morvane Mivo", bridge: true });
    void t.loadPage("chat");
  });
}

/** Moves the whole state of the program before anything has read it. */
export function applyUserDataOverride(shell: DesktopShell, env: NodeJS.ProcessEnv): void {
  const folder = env.MORVANE_MIVO_USER_DATA?.trim();
  if (!folder) return;
  shell.app.setFolder("userData", resolve(folder));
  shell.app.setFolder("sessionData", resolve(folder));
}
