/** The whole state of the program can lie elsewhere. Where it usually lies, nobody else on the machine looks into it. */
import { chmodSync, mkdirSync } from "node:fs";
import { resolve } from "node:path";
import type { DesktopShell } from "../../platform/desktopShell.ts";

/** To be called before anything has read the state. */
export function applyUserDataOverride(shell: DesktopShell, env: NodeJS.ProcessEnv): void {
  const folder = env.MORVANE_MIVO_USER_DATA?.trim();
  if (folder) {
    shell.app.setFolder("userData", resolve(folder));
    shell.app.setFolder("sessionData", resolve(folder));
  } else keepPrivate(shell.app.folder("userData"));
}

function keepPrivate(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    chmodSync(folder, 0o700);
  } catch {
    // Whoever needs the folder says what is wrong with it.
  }
}
