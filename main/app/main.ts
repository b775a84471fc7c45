/** Starts the program on the desktop that this machine has. */
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { errorText } from "../../common/records.ts";
import { builtinConnectorCatalog } from "../connectors/catalog/builtinCatalog.ts";
import { loadHttpClient } from "../core/http/httpPool.ts";
import { connectionVariables } from "../core/settings/serviceConnection.ts";
import { chooseHost } from "../platform/chooseHost.ts";
import { consoleUrl } from "./account/consoleRequests.ts";
import { runProgram } from "./program.ts";

/** This file's folder once built: `out/main`. */
const appDir = dirname(fileURLToPath(import.meta.url));
const { version } = JSON.parse(readFileSync(join(appDir, "../../package.json"), "utf8")) as {
  version: string;
};

try {
  const host = chooseHost({
    built: join(appDir, ".."),
    name: "Morvane Mivo",
    id: "morvane-mivo",
    version,
    handedOver: connectionVariables,
    meanwhile: () => void loadHttpClient(),
  });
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
  await host.start();
} catch (error) {
  console.error(errorText(error));
  process.exit(1);
}
