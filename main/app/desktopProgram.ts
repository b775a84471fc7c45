/** The program as users start it. */
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { builtinConnectorCatalog } from "../connectors/catalog/builtinCatalog.ts";
import { loadHttpClient } from "../core/http/httpPool.ts";
import { holdsSealedSecrets } from "../core/settings/settingsStore.ts";
import type { DesktopHost } from "../platform/desktopShell.ts";
import { consoleUrl } from "./account/consoleRequests.ts";
import { runProgram } from "./program.ts";
import { keychainSecretBox, lockedAfterMs } from "./settings/keychainSecretBox.ts";

const terminalHint =
  "Mivo runs on when its window is closed: start it again to see the window, or press Ctrl+C to end it.";

/** `appDir` is the folder of the built main process. Completes when the program can begin with what is stored. */
export async function runDesktopProgram(host: DesktopHost, appDir: string): Promise<void> {
  runProgram(host, process.env, {
    projectPath: join(appDir, "../.."),
    iconPath: join(appDir, "../build/trayIcon.png"),
    connectorCatalog: builtinConnectorCatalog(consoleUrl(process.env)),
  });
  host.app.on("ready", () => {
    // While the browser still starts, as it would hold up the first question.
    void loadHttpClient();
    if (process.argv.includes("--demo")) host.app.on("displaysKnown", () => endWithWindow(host));
    else if (process.stdout.isTTY) console.log(terminalHint);
  });
  if (!holdsSealedSecrets(host.app.folder("userData"))) return;
  await Promise.race([keychainSecretBox(host.secureStorage, process.env)?.ask(), wait(lockedAfterMs)]);
}

/** Nothing of the demo is kept, so that there is nothing to come back to after its window. */
function endWithWindow({ app, windows }: DesktopHost): void {
  const window = windows.all().find(({ visible }) => visible);
  window?.on("closed", app.quit);
}
