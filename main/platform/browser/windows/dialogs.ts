/** Message boxes and the choice of files and folders, over a window that the user sees or in one of their own. */
import { mkdir, readdir, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import type { Overlay } from "../../../../common/pages/hostMessages.ts";
import type { MessageOptions, ShellDialogs, ShellWindow } from "../../desktopShell.ts";
import type { BrowserWindow } from "./browserWindow.ts";
import type { Overlays } from "./overlays.ts";

export interface DialogsOptions {
  overlays: Overlays;
  home: string;
  windows(): BrowserWindow[];
  /** Opens a small window for a dialog that has none to stand over; a quiet one leaves the focus to whoever has it. */
  openWindow(options: { quiet: boolean }): BrowserWindow;
}

interface PathQuestion {
  title: string;
  confirm: string;
  folder: string;
  /** Left out, a folder is chosen. */
  fileName?: string;
}

export function createDialogs({ overlays, home, windows, openWindow }: DialogsOptions): ShellDialogs {
  /**
   * Asks over the given window or the one used last; null when the user closes it. A quiet question comes over no other
   * window than the given one, which it brings to the front without the focus.
   */
  async function withWindow<T>(
    parent: ShellWindow | undefined,
    show: (window: BrowserWindow) => Promise<T>,
    quiet = false,
  ): Promise<T | null> {
    const rank = (window: BrowserWindow) => (window === parent ? 2 : window.focused ? 1 : 0);
    const seen = windows().filter(
      (window) => window.visible && !window.minimized && (!quiet || window === parent),
    );
    for (const window of seen.sort((a, b) => rank(b) - rank(a))) {
      if (!(await window.connects())) continue;
      if (quiet && !window.focused) window.showWithoutFocus();
      return show(window);
    }
    const own = openWindow({ quiet });
    try {
      return (await own.connects()) ? await show(own) : null;
    } finally {
      own.destroy();
    }
  }

  const ask = (window: BrowserWindow, options: MessageOptions) => overlays.show(window, messageOf(options));

  /** Lets the user walk through folders until there is a path that may be used, or null. */
  async function choosePath(window: BrowserWindow, question: PathQuestion): Promise<string | null> {
    let { folder, fileName } = question;
    for (;;) {
      const overlay = await pathOverlay({ ...question, folder, fileName });
      const answer = (await overlays.show(window, overlay)) as PathAnswer | null;
      if (!answer) return null;
      folder = absolute(answer.folder, home);
      fileName = answer.fileName;
      if (answer.isLook || !(await canUseFolder(window, folder))) continue;
      if (fileName === undefined) return folder;
      // Only a name: the folder was chosen above it.
      const name = basename(fileName.trim());
      if (name && name !== "." && name !== ".." && (await canUseFile(window, join(folder, name))))
        return join(folder, name);
    }
  }

  /** Whether the folder is there; the user may have it created. */
  async function canUseFolder(window: BrowserWindow, folder: string): Promise<boolean> {
    if ((await kindOf(folder)) === "folder") return true;
    const message = `There is no folder “${folder}”. Create it?`;
    if ((await ask(window, { message, buttons: ["Create", "Cancel"] })) !== 0) return false;
    const failure = await mkdir(folder, { recursive: true }).then(() => "", String);
    if (failure) await ask(window, { message: "The folder could not be created.", detail: failure });
    return !failure;
  }

  /** Whether nothing is there, or a file that the user wants to replace. */
  async function canUseFile(window: BrowserWindow, path: string): Promise<boolean> {
    const there = await kindOf(path);
    if (!there) return true;
    const message = `“${basename(path)}” exists already.`;
    if (there === "folder") {
      await ask(window, { message });
      return false;
    }
    const buttons = ["Replace", "Cancel"];
    return (await ask(window, { message: `${message} Replace it?`, buttons, defaultButton: 1 })) === 0;
  }

  return {
    async message(options, parent) {
      const overlay = messageOf(options);
      const answer = await withWindow(parent, (window) => overlays.show(window, overlay), options.quiet);
      return typeof answer === "number" ? answer : overlay.cancelButton;
    },
    saveFile({ title = "Save", suggested = "" }, parent) {
      const folder = isAbsolute(suggested) ? dirname(suggested) : home;
      const question = { title, confirm: "Save", folder, fileName: basename(suggested) };
      return withWindow(parent, (window) => choosePath(window, question));
    },
    chooseFolder({ title = "Choose a folder", startIn = home }, parent) {
      const question = { title, confirm: "Choose", folder: startIn };
      return withWindow(parent, (window) => choosePath(window, question));
    },
  };
}

/** `isLook` when the user only wants to see what is in the folder. */
interface PathAnswer {
  folder: string;
  fileName?: string;
  isLook: boolean;
}

/** The question with what lies in its folder, or in the nearest one above it that exists. */
async function pathOverlay({ fileName, ...question }: PathQuestion): Promise<Overlay> {
  let { folder } = question;
  while ((await kindOf(folder)) !== "folder" && dirname(folder) !== folder) folder = dirname(folder);
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const folders = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith("."))
    .map((entry) => entry.name)
    .sort((a, b) => a.localeCompare(b));
  const parent = dirname(folder) === folder ? "" : dirname(folder);
  return { ...question, type: "path", folder, folders, parent, ...(fileName !== undefined && { fileName }) };
}

function messageOf({
  title = "",
  message,
  detail = "",
  buttons = ["OK"],
  defaultButton = 0,
  cancelButton = buttons.length - 1,
  quiet = false,
}: MessageOptions): Extract<Overlay, { type: "message" }> {
  return { type: "message", title, message, detail, buttons, defaultButton, cancelButton, quiet };
}

function absolute(path: string, home: string): string {
  const text = path.trim();
  return resolve(home, /^~(?:$|[\\/])/.test(text) ? join(home, text.slice(1)) : text);
}

async function kindOf(path: string): Promise<"folder" | "file" | null> {
  const found = await stat(path).catch(() => null);
  return found && (found.isDirectory() ? "folder" : "file");
}
