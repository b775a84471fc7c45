/** The system's clipboard, reached by a program of the system or, where none is installed, through a page. */
import { spawn } from "node:child_process";
import type { ShellClipboard } from "../desktopShell.ts";
import type { Command } from "./systemPrograms.ts";

export interface ClipboardOptions {
  platform: NodeJS.Platform;
  /** A window whose page can reach the clipboard. */
  window(): { runFocused(expression: string): Promise<unknown> } | null;
}

interface ClipboardPrograms {
  read: Command;
  write?: Command;
  /** Whether a line break follows the text. */
  endsLine?: boolean;
  /** What goes in and comes out; the consoles of Windows garble anything but ASCII. */
  encoding?: "utf8" | "base64";
}

const programs: Partial<Record<NodeJS.Platform, ClipboardPrograms[]>> = {
  darwin: [{ read: ["pbpaste"], write: ["pbcopy"] }],
  win32: [
    {
      read: powershell(
        "[Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes([string](Get-Clipboard -Raw)))",
      ),
      write: powershell(
        "Set-Clipboard -Value ([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String([Console]::In.ReadToEnd())))",
      ),
      encoding: "base64",
    },
  ],
  linux: [
    { read: ["wl-paste", "--no-newline"], write: ["wl-copy"] },
    // KDE's own clipboard: there X11 is told of what was copied only while one of its windows is in front.
    { read: ["qdbus6", "org.kde.klipper", "/klipper", "getClipboardContents"], endsLine: true },
    {
      read: ["xclip", "-selection", "clipboard", "-out"],
      write: ["xclip", "-selection", "clipboard", "-in"],
    },
    { read: ["xsel", "--clipboard", "--output"], write: ["xsel", "--clipboard", "--input"] },
  ],
};

const timeoutMs = 2000;

export function createClipboard({ platform, window }: ClipboardOptions): ShellClipboard {
  const known = programs[platform] ?? [];
  return {
    async readText() {
      for (const { read, encoding = "utf8", endsLine } of known) {
        const output = await run(read);
        if (output !== null) return Buffer.from(endsLine ? output.slice(0, -1) : output, encoding).toString();
      }
      const text = await window()
        ?.runFocused("navigator.clipboard.readText()")
        .catch(() => "");
      return typeof text === "string" ? text : "";
    },
    async writeText(text) {
      for (const { write, encoding = "utf8" } of known) {
        if (write && (await run(write, Buffer.from(text).toString(encoding))) !== null) return;
      }
      const page = window();
      if (!page)
        throw new Error("No program that reaches the clipboard is installed, and no window is open.");
      await page.runFocused(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
    },
  };
}

function powershell(script: string): Command {
  return ["powershell.exe", "-NoProfile", "-Command", script];
}

/** What the program says; null when it is missing or fails. */
function run([program, ...args]: Command, input?: string): Promise<string | null> {
  return new Promise((resolve) => {
    const reads = input === undefined;
    const child = spawn(program, args, {
      stdio: ["pipe", reads ? "pipe" : "ignore", "ignore"],
      timeout: timeoutMs,
      // Without a locale the programs of macOS take text for something else than UTF-8.
      env: process.platform === "darwin" ? { ...process.env, LC_CTYPE: "UTF-8" } : process.env,
    });
    let output = "";
    child.stdout?.setEncoding("utf8").on("data", (piece) => {
      output += piece;
    });
    child.on("error", () => resolve(null));
    // A program may go on serving the clipboard after its work is done.
    child.on(reads ? "close" : "exit", (code) => resolve(code === 0 ? output : null));
    child.stdin?.on("error", () => {}).end(input);
  });
}
