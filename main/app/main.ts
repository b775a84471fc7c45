/** Starts the program on the desktop that this machine has. */
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { errorText } from "../../common/records.ts";
import { connectionVariables } from "../core/settings/serviceConnection.ts";
import { chooseHost } from "../platform/chooseHost.ts";
import { applyUserDataOverride } from "./process/userDataOverride.ts";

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
    // The browser takes longer to start than the program to load, so it begins first.
    prepare: async () => (await import("./desktopProgram.ts")).runDesktopProgram(host, appDir),
  });
  applyUserDataOverride(host, process.env);
  await host.start();
} catch (error) {
  console.error(errorText(error));
  process.exit(1);
}
