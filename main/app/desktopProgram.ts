/** The program as users start it. */
import { join } from "node:path";
import { builtinConnectorCatalog } from "../connectors/catalog/builtinCatalog.ts";
import { loadHttpClient } from "../core/http/httpPool.ts";
import type { DesktopHost } from "../platform/desktopShell.ts";
import { consoleUrl } from "./account/consoleRequests.ts";
import { runProgram } from "./program.ts";

/** `appDir` is the folder of the built main process. */
export function runDesktopProgram(host: DesktopHost, appDir: string): void {
  runProgram(host, process.env, {
    projectPath: join(appDir, "../.."),
    iconPath: join(appDir, "../build/trayIcon.png"),
    connectorCatalog: builtinConnectorCatalog(consoleUrl(process.env)),
  });
  host.app.on("ready", () => {
    // While the browser still starts, as it would hold up the first question.
    void loadHttpClient();
    if (process.argv.includes("--demo")) host.app.on("displaysKnown", () => endWithWindow(host));
  });
}

/** Nothing of the demo is kept, so that there is nothing to come back to after its window. */
function endWithWindow({ app, windows }: DesktopHost): void {
  const window = windows.all().find(({ visible }) => visible);
  window?.on("closed", app.quit);
}
