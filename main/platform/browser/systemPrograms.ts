/** What the host leaves to programs of the system: the clipboard, opening things, and staying awake. */
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import type { PrivacyPane, ShellClipboard } from "../desktopShell.ts";

type Command = readonly [program: string, ...args: string[]];

const clipboardPrograms: Partial<Record<NodeJS.Platform, { read: Command; write: Command }[]>> = {
  darwin: [{ read: ["pbpaste"], write: ["pbcopy"] }],
  win32: [
    {
      read: ["powershell.exe", "-NoProfile", "-Command", "Get-Clipboard -Raw"],
      write: ["powershell.exe", "-NoProfile", "-Command", "Set-Clipboard -Value ([Console]::In.ReadToEnd())"],
    },
  ],
  linux: [
    { read: ["wl-paste", "--no-newline"], write: ["wl-copy"] },
    {
      read: ["xclip", "-selection", "clipboard", "-out"],
      write: ["xclip", "-selection", "clipboard", "-in"],
    },
    { read: ["xsel", "--clipboard", "--output"], write: ["xsel", "--clipboard", "--input"] },
  ],
};

const clipboardTimeoutMs = 2000;

/** The system's clipboard; where no program reaches it, only what the program itself has copied. */
export function createClipboard(platform: NodeJS.Platform): ShellClipboard {
  const programs = clipboardPrograms[platform] ?? [];
  let own = "";
  const attempt = ([program, ...args]: Command, input?: string) =>
    spawnSync(program, args, {
      input,
      encoding: "utf8",
      timeout: clipboardTimeoutMs,
      // A program that goes on serving the clipboard must not keep us waiting for its output.
      stdio: ["pipe", input === undefined ? "pipe" : "ignore", "ignore"],
    });
  return {
    readText() {
      for (const { read } of programs) {
        const { status, stdout } = attempt(read);
        if (status === 0) return stdout;
      }
      return own;
    },
    writeText(text) {
      own = text;
      programs.some(({ write }) => attempt(write, text).status === 0);
    },
  };
}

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
  if (platform === "win32") return start(["explorer.exe", `/select,${path}`]);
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

const awakePrograms: Partial<Record<NodeJS.Platform, Command>> = {
  darwin: ["caffeinate", "-i"],
  linux: [
    "systemd-inhibit",
    "--what=sleep:idle",
    "--who=Morvane Mivo",
    "--why=Working in the background",
    "sleep",
    "infinity",
  ],
};

/** Keeps the system awake as long as the returned process runs. */
export function keepAwake(platform: NodeJS.Platform): ChildProcess | null {
  const command = awakePrograms[platform];
  if (!command) return null;
  const [program, ...args] = command;
  const child = spawn(program, args, { stdio: "ignore" });
  child.on("error", () => {});
  child.unref();
  return child;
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
