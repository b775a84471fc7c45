/** On Windows the installer starts the program to tell it of its own installation. */
import { spawn } from "node:child_process";
import { win32 } from "node:path";

const shortcutFlags: Record<string, string | null> = {
  "--squirrel-install": "--createShortcut",
  "--squirrel-updated": "--createShortcut",
  "--squirrel-uninstall": "--removeShortcut",
  "--squirrel-obsolete": null,
};
/** How long the updater needs the program to stay. */
const quitDelayMs = 1000;

export interface InstallerEventOptions {
  platform: NodeJS.Platform;
  argv: readonly string[];
  execPath: string;
  quit(): void;
  /** Starts a program that outlives this one. */
  launch?: (program: string, args: string[]) => void;
  schedule?: (action: () => void, ms: number) => void;
}

/** Whether the installer started the program, which then only does what it is told and ends. */
export function handleInstallerEvent({
  platform,
  argv,
  execPath,
  quit,
  launch = launchDetached,
  schedule = setTimeout,
}: InstallerEventOptions): boolean {
  const [, event = ""] = argv;
  if (platform !== "win32" || !Object.hasOwn(shortcutFlags, event)) return false;
  const flag = shortcutFlags[event];
  if (flag) {
    launch(win32.join(win32.dirname(execPath), "..", "Update.exe"), [flag, win32.basename(execPath)]);
    schedule(quit, quitDelayMs);
  } else quit();
  return true;
}

function launchDetached(program: string, args: string[]): void {
  spawn(program, args, { detached: true, stdio: "ignore" })
    .on("error", () => {})
    .unref();
}
