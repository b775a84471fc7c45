// Finds the Chromium-family browser that shows the program's windows. Without dependencies: the set-up needs it
// before any package is there.
import { existsSync } from "node:fs";
import { delimiter, isAbsolute, join } from "node:path";

const names = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge-stable",
  "microsoft-edge",
];

const macApps = ["Google Chrome", "Chromium", "Microsoft Edge"];
const windowsPrograms = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Chromium\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];

/** The browser's program file, or null. MORVANE_MIVO_BROWSER, a path or a name on the PATH, goes before all others. */
export function findBrowser(env) {
  const chosen = env.MORVANE_MIVO_BROWSER?.trim();
  const places = chosen ? [isAbsolute(chosen) ? chosen : findOnPath(chosen, env)] : usualPlaces(env);
  return places.find((file) => file && existsSync(file)) ?? null;
}

function usualPlaces(env) {
  if (process.platform === "darwin") {
    return ["/Applications", join(env.HOME ?? "/", "Applications")].flatMap((folder) =>
      macApps.map((app) => `${folder}/${app}.app/Contents/MacOS/${app}`),
    );
  }
  if (process.platform === "win32") {
    return [env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA]
      .filter(Boolean)
      .flatMap((folder) => windowsPrograms.map((program) => `${folder}\\${program}`));
  }
  const onPath = names.map((name) => findOnPath(name, env));
  return [...onPath, "/snap/bin/chromium", "/opt/google/chrome/chrome"];
}

/** The first file of that name in the folders of the PATH. */
export function findOnPath(name, env) {
  return (env.PATH ?? "")
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, name))
    .find(existsSync);
}
