/** The application menu and pop-up menus, drawn over the page of a window. */
import type { MenuEntry, Zoom } from "../../../../common/pages/hostMessages.ts";
import type { MenuItem, MenuRole, Point, ShellMenus, ShellWindow } from "../../desktopShell.ts";
import { acceleratorLabel, chordOf } from "./accelerators.ts";
import type { BrowserWindow } from "./browserWindow.ts";
import type { Overlays } from "./overlays.ts";

export interface MenusOptions {
  platform: NodeJS.Platform;
  appName: string;
  overlays: Overlays;
  /**
   * Asked anew whenever the application menu is set, so the keys go to the windows open at that
   * moment.
   */
  windows(): BrowserWindow[];
  quit(): void;
  about(): void;
}

export interface BrowserMenus extends ShellMenus {
  /** Runs the item of an accelerator that was pressed in a window. */
  runAccelerator(window: BrowserWindow, accelerator: string): void;
  /** Tells a newly connected page which keys to hear. */
  tellKeys(window: BrowserWindow): void;
}

/** What the item of a role says and does; roles that aren't here are left out: the browser has no such thing. */
const roles: Partial<Record<MenuRole, { label: string; accelerator?: string; isNative?: true }>> = {
  about: { label: "About" },
  quit: { label: "Quit", accelerator: "CmdOrCtrl+Q" },
  close: { label: "Close Window", accelerator: "CmdOrCtrl+W" },
  // The browser itself hears the keys of editing.
  undo: { label: "Undo", accelerator: "CmdOrCtrl+Z", isNative: true },
  redo: { label: "Redo", accelerator: "Shift+CmdOrCtrl+Z", isNative: true },
  cut: { label: "Cut", accelerator: "CmdOrCtrl+X", isNative: true },
  copy: { label: "Copy", accelerator: "CmdOrCtrl+C", isNative: true },
  paste: { label: "Paste", accelerator: "CmdOrCtrl+V", isNative: true },
  selectAll: { label: "Select All", accelerator: "CmdOrCtrl+A", isNative: true },
  reload: { label: "Reload", accelerator: "CmdOrCtrl+R" },
  resetZoom: { label: "Actual Size", accelerator: "CmdOrCtrl+0" },
  zoomIn: { label: "Zoom In", accelerator: "CmdOrCtrl+Plus" },
  zoomOut: { label: "Zoom Out", accelerator: "CmdOrCtrl+-" },
  toggleFullScreen: { label: "Toggle Full Screen", accelerator: "F11" },
  minimize: { label: "Minimize", accelerator: "CmdOrCtrl+M" },
  zoom: { label: "Zoom" },
  window: { label: "Window" },
  help: { label: "Help" },
};

const isZoom = (role: MenuRole): role is Zoom =>
  role === "resetZoom" || role === "zoomIn" || role === "zoomOut";

export function createMenus({
  platform,
  appName,
  overlays,
  windows,
  quit,
  about,
}: MenusOptions): BrowserMenus {
  // The menu as last set. Keys are looked up in it at each press, so a new menu counts at once.
  let application: MenuItem[] = [];

  function tellKeys(window: BrowserWindow): void {
    // An item whose accelerator gives no chord is left out, and the others are still sent.
    const chords = heardItems(application).flatMap((item) => chordOf(acceleratorOf(item), platform) ?? []);
    window.post({ type: "accelerators", chords });
  }

  async function popUp(window: ShellWindow, items: MenuItem[], position: Partial<Point> = {}): Promise<void> {
    // The answer is the path of indices that `entriesOf` gave the chosen entry. It is looked up in
    // the same `items` that were shown, even if another application menu has been set meanwhile.
    const answer = await overlays.show(window, { type: "menu", ...position, entries: entriesOf(items, []) });
    // A menu that ends without a choice, as when the window closes, answers with null and runs
    // nothing.
    if (Array.isArray(answer)) run(window as BrowserWindow, itemAt(items, answer as number[]));
  }

  function entriesOf(items: MenuItem[], path: number[]): MenuEntry[] {
    return items.flatMap((item, index): MenuEntry[] => {
      if (item.type === "separator") return [{ type: "separator" }];
      const label = item.label ?? (item.role && roles[item.role]?.label);
      // A role that `roles` doesn't know has no label unless the item brings one. A submenu
      // dropped here takes its whole content with it.
      if (!label) return [];
      // The index counts dropped items and separators too, since `itemAt` walks the unfiltered
      // list. With a separator, an unknown role and then a submenu, the submenu's first item gets
      // the path [2, 0].
      const here = [...path, index];
      if (item.type === "submenu") return [{ type: "submenu", label, entries: entriesOf(item.items, here) }];
      const keys = acceleratorLabel(acceleratorOf(item), platform);
      return [{ type: "item", label, keys, enabled: item.enabled !== false, path: here }];
    });
  }

  function run(window: BrowserWindow, item: MenuItem | undefined): void {
    if (!item || item.type === "separator" || item.type === "submenu") return;
    const { role } = item;
    // An item's own action goes before that of its role, which then lends only its label and
    // accelerator.
    if (item.run) item.run();
    else if (role === "quit") quit();
    else if (role === "about") about();
    else if (role === "close") window.close();
    else if (role === "minimize") window.minimize();
    else if (role === "zoom") window.maximized ? window.restore() : window.maximize();
    else if (role === "toggleFullScreen") window.toggleFullScreen();
    else if (role === "reload") window.reload();
    else if (role && isZoom(role)) window.post({ type: "zoom", change: role });
    else if (role && roles[role]?.isNative) window.edit(role);
  }

  return {
    setApplicationMenu(items) {
      // Stored before the windows are told, because `tellKeys` reads it.
      application = items;
      for (const window of windows()) tellKeys(window);
    },
    popUpApplicationMenu(window, position) {
      // Naming a submenu keeps order and length, so the paths of the answer still fit.
      if (application.length > 0) void popUp(window, withName(application, appName), position);
    },
    popUp: (window, items, position) => void popUp(window, items, position),
    runAccelerator(window, accelerator) {
      run(
        window,
        heardItems(application).find((item) => acceleratorOf(item) === accelerator),
      );
    },
    tellKeys,
  };
}

type Action = Extract<MenuItem, { run?: () => void }>;

function acceleratorOf({ accelerator, role }: Action): string {
  // The item's own accelerator replaces that of its role.
  return accelerator ?? (role && roles[role]?.accelerator) ?? "";
}

/** The items whose keys the page must hear. */
function heardItems(items: MenuItem[]): Action[] {
  return items.flatMap((item): Action[] => {
    if (item.type === "submenu") return heardItems(item.items);
    if (item.type === "separator" || item.enabled === false || !acceleratorOf(item)) return [];
    // Copy without an accelerator of its own is left to the browser. Given another one, such as
    // "F6", it must be heard here, and `run` then passes it to `window.edit`.
    return item.role && roles[item.role]?.isNative && !item.accelerator ? [] : [item];
  });
}

/** The first menu of macOS carries the program's name. */
function withName(items: MenuItem[], appName: string): MenuItem[] {
  // Without a name, `entriesOf` would drop this submenu. The copy leaves the caller's item
  // unnamed.
  return items.map((item) =>
    item.type === "submenu" && !item.label && !item.role ? { ...item, label: appName } : item,
  );
}

function itemAt(items: MenuItem[], [first, ...rest]: number[]): MenuItem | undefined {
  const item = first === undefined ? undefined : items[first];
  // For [2, 0] this takes item 2 and looks for [0] within it.
  return rest.length > 0 && item?.type === "submenu" ? itemAt(item.items, rest) : item;
}
