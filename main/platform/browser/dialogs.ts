/** Message boxes and the choice of files and folders, over a window that the user sees or in one of their own. */
import { mkdir, readdir, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import type { Overlay } from "../../../common/hostMessages.ts";
import type { ShellDialogs, ShellWindow } from "../desktopShell.ts";
import type { BrowserWindow } from "./browserWindow.ts";
import type { Overlays } from "./overlays.ts";

export interface DialogsOptions {
  overlays: Overlays;
  home: string;
  windows(): BrowserWindow[];
  /** Opens a small window for a dialog that has none to stand over. */
  openWindow(): BrowserWindow;
}

interface PathQuestion {
  title: string;
  confirm: string;
  folder: string;
  /** Left out, a folder is chosen. */
  fileName?: string;
}

export function createDialogs({ overlays, home, windows, openWindow }: DialogsOptions): ShellDialogs {
  /** Asks over the given window or the one used last; null when the user closes it. */
  async function withWindow<T>(
    parent: ShellWindow | undefined,
    ask: (window: BrowserWindow) => Promise<T>,
  ): Promise<T | null> {
    const rank = (window: BrowserWindow) => (window === parent ? 2 : window.focused ? 1 : 0);
    const seen = windows().filter((window) => window.visible && !window.minimized);
    for (const window of seen.sort((a, b) => rank(b) - rank(a))) {
      if (await window.connects()) return ask(window);
    }
    const own = openWindow();
    if (!(await own.connects())) return null;
    return ask(own).finally(() => own.destroy());
  }

  /** Lets the user walk through folders until there is a path that may be used, or null. */
  function choosePath(parent: ShellWindow | undefined, question: PathQuestion): Promise<string | null> {
    return withWindow(parent, async (window) => {
      let { folder, fileName } = question;
      const isAgreed = async (message: string, button: string) =>
        (await overlays.show(window, plainMessage(message, [button, "Cancel"]))) === 0;
      const tell = (message: string) => overlays.show(window, plainMessage(message, ["OK"]));
      for (;;) {
        const overlay = await pathOverlay({ ...question, folder, fileName });
        const answer = (await overlays.show(window, overlay)) as PathAnswer | null;
        if (!answer) return null;
        folder = absolute(answer.folder, home);
        fileName = answer.fileName;
        if (answer.isLook) continue;
        if ((await kindOf(folder)) !== "folder") {
          if (!(await isAgreed(`There is no folder “${folder}”. Create it?`, "Create"))) continue;
          const failure = await mkdir(folder, { recursive: true }).then(() => "", String);
          if (failure) await tell(`The folder could not be created.\n${failure}`);
          if (failure) continue;
        }
        if (fileName === undefined) return folder;
        // Only a name: the folder was chosen above it.
        const name = basename(fileName.trim());
        if (!name || name === "." || name === "..") continue;
        const path = join(folder, name);
        const there = await kindOf(path);
        if (there === "folder") await tell(`There is a folder named “${name}” already.`);
        else if (!there || (await isAgreed(`“${name}” exists already. Replace it?`, "Replace"))) return path;
      }
    });
  }

  return {
    async message(
      { title = "", message, detail = "", buttons = ["OK"], defaultButton = 0, cancelButton },
      parent,
    ) {
      const cancel = cancelButton ?? buttons.length - 1;
      const overlay: Overlay = {
        type: "message",
        title,
        message,
        detail,
        buttons,
        defaultButton,
        cancelButton: cancel,
      };
      const answer = await withWindow(parent, (window) => overlays.show(window, overlay));
      return typeof answer === "number" ? answer : cancel;
    },
    saveFile({ title = "Save", suggested = "" }, parent) {
      const folder = isAbsolute(suggested) ? dirname(suggested) : home;
      return choosePath(parent, { title, confirm: "Save", folder, fileName: basename(suggested) });
    },
    chooseFolder({ title = "Choose a folder", startIn = home }, parent) {
      return choosePath(parent, { title, confirm: "Choose", folder: startIn });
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

function plainMessage(message: string, buttons: string[]): Overlay {
  const last = buttons.length - 1;
  return {
    type: "message",
    title: "",
    message,
    detail: "",
    buttons,
    defaultButton: last,
    cancelButton: last,
  };
}

function absolute(path: string, home: string): string {
  const text = path.trim();
  return resolve(home, text === "~" || text.startsWith("~/") ? join(home, text.slice(1)) : text);
}

async function kindOf(path: string): Promise<"folder" | "file" | null> {
  const found = await stat(path).catch(() => null);
  return found && (found.isDirectory() ? "folder" : "file");
}
