/** Opens things with the programs that the system has for them. */
import { spawn } from "node:child_process";
import type { PrivacyPane } from "../desktopShell.ts";

export type Command = readonly [program: string, ...args: string[]];

const openers: Partial<Record<NodeJS.Platform, Command>> = {
  darwin: ["open"],
  // Not `start`: that is a word of the shell, which would read the address.
  win32: ["rundll32.exe", "url.dll,FileProtocolHandler"],
};

/** Opens a file, folder or address with the program that the user has for it. */
export function openWithSystem(platform: NodeJS.Platform, target: string): Promise<void> {
  return start([...(openers[platform] ?? (["xdg-open"] as const)), target]);
}

export function revealWithSystem(platform: NodeJS.Platform, path: string, folder: string): Promise<void> {
  if (platform === "darwin") return start(["open", "-R", path]);
  if (platform === "win32") return start(["explorer.exe", "/select,", path]);
  return openWithSystem(platform, folder);
}

const privacyPanes: Partial<Record<NodeJS.Platform, Partial<Record<PrivacyPane, string>>>> = {
  darwin: {
    screenRecording: "x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture",
    microphone: "x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone",
    accessibility: "x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility",
  },
  win32: { microphone: "ms-settings:privacy-microphone" },
};

export async function openPrivacyPane(platform: NodeJS.Platform, pane: PrivacyPane): Promise<boolean> {
  const address = privacyPanes[platform]?.[pane];
  if (!address) return false;
  await openWithSystem(platform, address);
  return true;
}

function start([program, ...args]: Command): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: "ignore", detached: true });
    child.once("error", reject);
    child.once("spawn", () => {
      child.unref();
      resolve();
    });
  });
}
