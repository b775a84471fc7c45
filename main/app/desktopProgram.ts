/** The program as users start it. */
import { join } from "node:path";
import { builtinConnectorCatalog } from "../connectors/catalog/builtinCatalog.ts";
import { loadHttpClient } from "../core/http/httpPool.ts";
import type { DesktopHost } from "../platform/desktopShell.ts";
import { consoleUrl } from "./account/consoleRequests.ts";
import { runProgram } from "./program.ts";

/** `appDir` is the folder of the built main process. */
export async function runDesktopProgram(host: DesktopHost, appDir: string): Promise<void> {
  runProgram(host, process.env, {
    projectPath: join(appDir, "../.."),
    iconPath: join(appDir, "../build/trayIcon.png"),
    connectorCatalog: builtinConnectorCatalog(consoleUrl(process.env)),
  });
  // Nothing of the demo is kept, so that there is nothing to come back to after its window.
  if (process.argv.includes("--demo")) {
    host.app.on("ready", () => {
      const window = host.windows.all().find(({ visible }) => visible);
      window?.on("closed", host.app.quit);
    });
  }
  await loadHttpClient();
}
