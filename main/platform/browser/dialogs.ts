/** Message boxes and the choice of files and folders, over the window that asks or in one of their own. */
import { readdir, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import type { Overlay } from "../../../common/hostMessages.ts";
import type { ShellDialogs, ShellWindow } from "../desktopShell.ts";
import type { Overlays } from "./overlays.ts";

export interface DialogsOptions {
  overlays: Overlays;
  home: string;
  /** Any window that shows a page of ours. */
  anyWindow(): ShellWindow | null;
  /** A small window for a dialog that has none to stand over. */
  openWindow(): Promise<ShellWindow>;
}

export function createDialogs({ overlays, home, anyWindow, openWindow }: DialogsOptions): ShellDialogs {
  async function withWindow<T>(
    parent: ShellWindow | undefined,
    ask: (window: ShellWindow) => Promise<T>,
  ): Promise<T> {
    const standing = parent && !parent.destroyed ? parent : anyWindow();
    if (standing) return ask(standing);
    const own = await openWindow();
    return ask(own).finally(() => own.destroy());
  }

  /** Lets the user walk through folders; the chosen folder with the file name, or null. */
  async function choosePath(
    parent: ShellWindow | undefined,
    question: { title: string; confirm: string; startIn: string; fileName?: string },
  ): Promise<{ folder: string; fileName: string } | null> {
    return withWindow(parent, async (window) => {
      let folder = question.startIn;
      for (;;) {
        const answer = (await overlays.show(
          window,
          await pathOverlay(folder, question),
        )) as PathAnswer | null;
        if (!answer) return null;
        if ("look" in answer) {
          folder = answer.look;
          continue;
        }
        const chosen = absolute(answer.folder, home);
        if (await isFolder(chosen)) return { folder: chosen, fileName: answer.fileName ?? "" };
        // A folder that isn't there is shown again, as far as it exists.
        folder = chosen;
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
    async saveFile({ title = "Save", suggested = "" }, parent) {
      const startIn = isAbsolute(suggested) ? dirname(suggested) : home;
      const answer = await choosePath(parent, {
        title,
        confirm: "Save",
        startIn,
        fileName: basename(suggested),
      });
      // Only a name: the folder was chosen above it.
      const fileName = basename(answer?.fileName.trim() ?? "");
      return answer && fileName ? join(answer.folder, fileName) : null;
    },
    async chooseFolder({ title = "Choose a folder", startIn = home }, parent) {
      const answer = await choosePath(parent, { title, confirm: "Choose", startIn });
      return answer?.folder ?? null;
    },
  };
}

type PathAnswer = { look: string } | { folder: string; fileName?: string };

async function pathOverlay(
  startIn: string,
  { title, confirm, fileName }: { title: string; confirm: string; fileName?: string },
): Promise<Overlay> {
  let folder = startIn;
  while (!(await isFolder(folder)) && dirname(folder) !== folder) folder = dirname(folder);
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const folders = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith("."))
    .map((entry) => entry.name)
    .sort((a, b) => a.localeCompare(b));
  const parent = dirname(folder) === folder ? "" : dirname(folder);
  return {
    type: "path",
    title,
    confirm,
    folder,
    folders,
    parent,
    ...(fileName !== undefined && { fileName }),
  };
}

function absolute(path: string, home: string): string {
  const text = path.trim();
  return resolve(home, text === "~" || text.startsWith("~/") ? join(home, text.slice(1)) : text);
}

async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isDirectory() === true;
}
