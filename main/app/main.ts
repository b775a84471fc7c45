/** Starts the program on the desktop that this machine has. */
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { errorText } from "../../common/records.ts";
import { findBrowser } from "../../scripts/findBrowser.mjs";
import { builtinConnectorCatalog } from "../connectors/catalog/builtinCatalog.ts";
import { createBrowserShell } from "../platform/browser/browserShell.ts";
import { consoleUrl } from "./account/consoleRequests.ts";
import { runProgram } from "./program.ts";

/** This file's folder once built: `out/main`. */
const appDir = dirname(fileURLToPath(import.meta.url));
const { version } = JSON.parse(readFileSync(join(appDir, "../../package.json"), "utf8")) as {
  version: string;
};

const executable = findBrowser(process.env);
if (!executable) {
  console.error("Mivo shows its windows with Chromium, Chrome or Edge. Please install one of them.");
  process.exit(1);
}
const shell = createBrowserShell({
  executable,
  built: join(appDir, ".."),
  name: "Morvane Mivo",
  id: "morvane-mivo",
  version,
});
runProgram(shell, process.env, {
  projectPath: join(appDir, "../.."),
  iconPath: join(appDir, "../build/icon.png"),
  connectorCatalog: builtinConnectorCatalog(consoleUrl(process.env)),
});
shell.start().catch((error) => {
  console.error(`The browser could not be started: ${errorText(error)}`);
  process.exit(1);
});
