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

/**
 * The browser's program file, or null. MORVANE_MIVO_BROWSER, a path or a name on the PATH, goes before all others.
 * @param {NodeJS.ProcessEnv} env
 * @param {{platform?: NodeJS.Platform, exists?: (path: string) => boolean}} [options]
 * @returns {string | null}
 */
export function findBrowser(env, { platform = process.platform, exists = existsSync } = {}) {
  const onPath = (name) =>
    (env.PATH ?? "")
      .split(delimiter)
      .map((folder) => join(folder, name))
      .find(exists);
  const chosen = env.MORVANE_MIVO_BROWSER?.trim();
  if (chosen) return (isAbsolute(chosen) ? [chosen].find(exists) : onPath(chosen)) ?? null;
  if (platform === "darwin") {
    const places = ["/Applications", join(env.HOME ?? "/", "Applications")];
    return (
      places
        .flatMap((folder) => macApps.map((app) => `${folder}/${app}.app/Contents/MacOS/${app}`))
        .find(exists) ?? null
    );
  }
  if (platform === "win32") {
    const places = [env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA].filter(Boolean);
    return (
      places.flatMap((folder) => windowsPrograms.map((program) => `${folder}\\${program}`)).find(exists) ??
      null
    );
  }
  return (
    names.map(onPath).find(Boolean) ??
    ["/snap/bin/chromium", "/opt/google/chrome/chrome"].find(exists) ??
    null
  );
}
