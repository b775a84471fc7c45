/** The whole state of the program can lie elsewhere. */
import { resolve } from "node:path";
import type { DesktopShell } from "../../platform/desktopShell.ts";

/** To be called before anything has read the state. */
export function applyUserDataOverride(shell: DesktopShell, env: NodeJS.ProcessEnv): void {
  const folder = env.MORVANE_MIVO_USER_DATA?.trim();
  if (!folder) return;
  shell.app.setFolder("userData", resolve(folder));
  shell.app.setFolder("sessionData", resolve(folder));
}
