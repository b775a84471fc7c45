import { findBrowser } from "../../scripts/findBrowser.mjs";
import { type BrowserShellOptions, createBrowserShell } from "./browser/browserShell.ts";
import type { DesktopHost } from "./desktopShell.ts";

/** The desktop that this machine has for the program. Fails, in words for the user, when it has none. */
export function chooseHost(options: Omit<BrowserShellOptions, "executable">): DesktopHost {
  const executable = findBrowser(options.env ?? process.env);
  if (!executable)
    throw new Error("Mivo shows its windows with Chromium, Chrome or Edge. Please install one of them.");
  return createBrowserShell({ ...options, executable });
}
