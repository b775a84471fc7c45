/*
 * Puts a tray icon on the native desktop and translates the shell's menus for it. Creating one
 * waits for the desktop, fails if that has no trays, and turns the icon into raw pixels by way of
 * PNG. Each menu is translated recursively, keeping separators and labelled items with an action
 * or a submenu.
 */
import type { MenuItem, ShellImage, ShellTrays } from "../desktopShell.ts";
import type { NativeDesktop, NativeMenuItem } from "../nativeDesktop.ts";
import { decodePicture } from "../pictures.ts";

export interface TraysOptions {
  desktop(): Promise<NativeDesktop>;
  toPng(image: ShellImage): Promise<Uint8Array>;
}

/** Icons in the panel of the desktop. */
export function createTrays({ desktop, toPng }: TraysOptions): ShellTrays {
  return {
    async create({ icon, tip, onClick }) {
      const { createTray } = await desktop();
      if (!createTray) throw new Error("This desktop has no place for a tray icon.");
      const picture = icon.isEmpty
        ? { width: 0, height: 0, pixels: new Uint8Array() }
        : await decodePicture(await toPng(icon));
      const tray = await createTray({ icon: picture, tip, onClick });
      return {
        setMenu: (items) => tray.setMenu(nativeItems(items)),
        remove: () => void tray.remove(),
      };
    },
  };
}

/** Items that only a window can answer are left out. */
function nativeItems(items: MenuItem[]): NativeMenuItem[] {
  return items.flatMap((item): NativeMenuItem[] => {
    if (item.type === "separator") return [item];
    const { label } = item;
    if (!label) return [];
    // A submenu stays even when none of its own items are kept.
    if (item.type === "submenu") return [{ type: "submenu", label, items: nativeItems(item.items) }];
    const { run, enabled = true } = item;
    return run ? [{ type: "item", label, enabled, run }] : [];
  });
}
