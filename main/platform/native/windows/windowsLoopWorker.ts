/**
 * The thread that talks with Windows: hot keys, the tray icon and news of locks belong to the thread that asked for
 * them, and an open menu blocks it.
 */
import { parentPort, receiveMessageOnPort } from "node:worker_threads";
import type { Rect } from "../../desktopShell.ts";
import type { Picture } from "../../nativeDesktop.ts";
import * as system from "./systemCalls.ts";
import { takePicture } from "./windowsPictures.ts";

export interface WindowStyle {
  frame: boolean;
  onTop: boolean;
  inTaskbar: boolean;
  focusable: boolean;
  passPointer: boolean;
}

/** A tray menu, whose items are numbered from 1 on. */
export type LoopMenu = ({ label: string; enabled: boolean; id: number; items?: LoopMenu } | null)[];

export type LoopEvent =
  | { type: "ready"; window: number }
  | { type: "answer"; call: number; value: unknown; error?: string }
  | { type: "key"; id: number }
  | { type: "iconClicked" }
  | { type: "itemClicked"; id: number }
  | { type: "noticeClicked" }
  | { type: "lock"; locked: boolean };

export interface LoopCall {
  call: number;
  name: keyof LoopCommands;
  args: unknown[];
}

export type LoopCommands = typeof commands;

/**
 * The number for calls has to equal the one that windowsDesktop.ts posts to wake this thread.
 */
const messages = { hotKey: 0x312, session: 0x2b1, calls: 0x8000, icon: 0x8001 };
const iconEvents = { leftUp: 0x202, rightUp: 0x205, noticeClicked: 0x405 };
const styles = { frame: 0xcf0000, layered: 0x80000, passPointer: 0x20, tool: 0x80, inert: 0x8000000 };
const sessionLocked = 7;
const sessionUnlocked = 8;

let menu: LoopMenu = [];
/**
 * Kept after the icon is shown, because later changes and the removal need its window and id to
 * name the icon. null means that there is none.
 */
let icon: Record<string, unknown> | null = null;
const tell = (event: LoopEvent) => parentPort?.postMessage(event);

const commands = {
  /** The window with a title that a process has open; 0 when there is none. */
  find(title: string, pid: number): number {
    // Any class, but the whole title. A window of that title in another process counts as none.
    const window = Number(system.findWindow(null, title));
    const owner = [0];
    if (window) system.processOf(window, owner);
    return owner[0] === pid ? window : 0;
  },
  style(window: number, { frame, onTop, inTaskbar, focusable, passPointer }: WindowStyle): void {
    const plain = Number(system.getLong(window, -16));
    const extended = Number(system.getLong(window, -20));
    const wanted =
      (inTaskbar ? 0 : styles.tool) |
      (focusable ? 0 : styles.inert) |
      (passPointer ? styles.layered | styles.passPointer : 0);
    // Only these four bits are replaced; the other extended ones stay as they were. Without a
    // taskbar entry and with the pointer going through, wanted is 0x80 | 0x80000 | 0x20 = 0x800a0.
    const ours = styles.tool | styles.inert | styles.layered | styles.passPointer;
    system.setLong(window, -16, frame ? plain | styles.frame : plain & ~styles.frame);
    system.setLong(window, -20, (extended & ~ours) | wanted);
    // A window that has just become layered isn't drawn until its attributes are set; 255 makes it
    // fully opaque.
    if (passPointer) system.setLayered(window, 0, 255, 2);
    // Neither moved, sized nor activated; the frame is drawn anew.
    system.setPosition(window, onTop ? -1 : -2, 0, 0, 0, 0, 0x33);
  },
  show(window: number, withFocus: boolean): void {
    system.showWindow(window, withFocus ? 5 : 8);
    if (withFocus) system.setForeground(window);
  },
  hide: (window: number): void => system.showWindow(window, 0),
  place(window: number): Rect {
    const { left, top, right, bottom } = placeOf(window);
    return { x: left, y: top, width: right - left, height: bottom - top };
  },
  // Neither sized, raised nor activated.
  move: (window: number, x: number, y: number): void => system.setPosition(window, 0, x, y, 0, 0, 0x15),
  shape(window: number, parts: readonly Rect[] | null): void {
    // null leaves whole undefined, so that 0 is passed below and the window gets its full form
    // back. An empty list is different: whole stays an empty region, and nothing of the window is
    // drawn.
    const regions = parts?.map(({ x, y, width, height }) =>
      system.createRectangle(x, y, x + width, y + height),
    );
    const whole = regions && system.createRectangle(0, 0, 0, 0);
    for (const region of regions ?? []) {
      system.combineRegions(whole, whole, region, 2);
      system.deleteObject(region);
    }
    // The region belongs to Windows from now on.
    system.setRegion(window, whole ?? 0, true);
  },
  grabKey: (id: number, modifiers: number, key: number): boolean =>
    system.registerHotKey(own, id, modifiers, key),
  releaseKey: (id: number): boolean => system.unregisterHotKey(own, id),
  pointer() {
    const place = { x: 0, y: 0 };
    system.cursorPosition(place);
    return { ...place, isPressed: [1, 2, 4].some((button) => system.keyState(button) < 0) };
  },
  idleMs(): number {
    const input = { size: 8, time: 0 };
    system.lastInput(input);
    // Both times are 32-bit counters that wrap after about 49.7 days; the shift brings the
    // difference back into range. With the input at 0xffffff00 and the count at 0x100 it gives
    // 0x200, so 512 ms.
    return (system.tickCount() - input.time) >>> 0;
  },
  /** Holds as long as this thread lives. */
  keepAwake: (on: boolean): void => system.setExecutionState(on ? 0x80000001 : 0x80000000),
  showIcon({ width, height, pixels }: Picture, tip: string): boolean {
    // Each mask row has one bit a pixel, padded to 16 bits: a width of 20 takes 2 * 2 = 4 bytes.
    const mask = new Uint8Array(Math.ceil(width / 16) * 2 * height);
    // CreateIcon wants blue, green, red, while the picture has red first: bytes 0 and 2 of each
    // pixel change places, 1 and 3 stay.
    const colours = pixels.map((_, i) => pixels[i % 4 === 0 ? i + 2 : i % 4 === 2 ? i - 2 : i] as number);
    const image = system.createIcon(0, width, height, 1, 32, mask, colours);
    icon = { ...emptyIcon, hwnd: own, message: messages.icon, flags: 7, icon: image, tip };
    return system.notifyIcon(0, icon);
  },
  setMenu(next: LoopMenu): void {
    menu = next;
  },
  removeIcon(): void {
    if (icon) system.notifyIcon(2, icon);
    icon = null;
  },
  // Changes the existing icon instead of adding one, which is why it is false without an icon. The
  // flags in the copy limit the change to the notice.
  notify: (title: string, info: string): boolean =>
    icon !== null && system.notifyIcon(1, { ...icon, flags: 0x10, title, info }),
  windows(): { id: number; title: string }[] {
    const found: { id: number; title: string }[] = [];
    system.enumWindows((window: number) => {
      // Room for 299 characters and the closing zero; longer titles are cut.
      const text = new Uint16Array(300);
      const length = system.textOf(window, text, text.length);
      if (length > 0 && system.isVisible(window))
        found.push({ id: Number(window), title: String.fromCharCode(...text.subarray(0, length)) });
      return true;
    }, 0);
    return found;
  },
  picture: takePicture,
  end(): void {
    commands.removeIcon();
    system.postQuit(0);
  },
};

/**
 * Declared after the commands that use it, which works because none of them runs before the
 * message loop at the end.
 */
const emptyIcon = {
  size: system.notifyIconDataSize,
  id: 1,
  state: 0,
  mask: 0,
  info: "",
  version: 0,
  title: "",
  infoFlags: 0,
  guid: new Array(16).fill(0),
  balloon: 0,
};

function placeOf(window: number) {
  const place = { left: 0, top: 0, right: 0, bottom: 0 };
  system.rectangleOf(window, place);
  return place;
}

function answerCalls(): void {
  if (!parentPort) return;
  // Reads the port directly, since its events can't fire while the message loop holds the thread.
  // One wake-up may take several calls, in the order they were sent; the wake-ups left over then
  // find the port empty.
  for (let got = receiveMessageOnPort(parentPort); got; got = receiveMessageOnPort(parentPort)) {
    const { call, name, args } = got.message as LoopCall;
    try {
      const command = commands[name] as (...args: unknown[]) => unknown;
      tell({ type: "answer", call, value: command(...args) });
    } catch (error) {
      // An error must become an answer, or the caller's promise would stay open and the exception
      // would leave through a callback of Windows.
      tell({ type: "answer", call, value: null, error: String(error) });
    }
  }
}

/**
 * A submenu is built first and its handle passed in place of an id. Destroying the outermost menu
 * destroys those within.
 */
function buildMenu(items: LoopMenu): number {
  const built = system.createMenu();
  for (const item of items) {
    if (!item) system.appendMenu(built, 0x800, 0, "");
    else if (item.items) system.appendMenu(built, 0x10, buildMenu(item.items), item.label);
    else system.appendMenu(built, item.enabled ? 0 : 1, item.id, item.label);
  }
  return built;
}

/** Returns when the menu has closed; the calls that come meanwhile are answered within. */
function openMenu(): void {
  const built = buildMenu(menu);
  const { x, y } = commands.pointer();
  // Else the menu would stay open when the user clicks elsewhere.
  system.setForeground(own);
  // 0x100 makes the call return the chosen id instead of posting it; 0 means closed without a
  // choice, so ids start at 1.
  const id = system.trackMenu(built, 0x100, x, y, 0, own, 0);
  system.destroyMenu(built);
  if (id) tell({ type: "itemClicked", id });
}

const procedure = system.windowProcedure((hwnd, message, w, l) => {
  const event = Number(l) & 0xffff;
  if (message === messages.calls) answerCalls();
  else if (message === messages.hotKey) tell({ type: "key", id: Number(w) });
  else if (message === messages.icon && event === iconEvents.leftUp) tell({ type: "iconClicked" });
  else if (message === messages.icon && event === iconEvents.rightUp) openMenu();
  else if (message === messages.icon && event === iconEvents.noticeClicked) tell({ type: "noticeClicked" });
  else if (message === messages.session && Number(w) === sessionLocked) tell({ type: "lock", locked: true });
  else if (message === messages.session && Number(w) === sessionUnlocked)
    tell({ type: "lock", locked: false });
  // Messages handled above go on to Windows as well; creating the window relies on these default
  // answers, too.
  return system.defaultProcedure(hwnd, message, w, l);
});
system.registerClass({
  style: 0,
  proc: procedure,
  classBytes: 0,
  windowBytes: 0,
  instance: 0,
  icon: 0,
  cursor: 0,
  brush: 0,
  menu: 0,
  name: "MivoDesktop",
});
/** Never shown: it only hears. */
const own = Number(system.createWindow(0, "MivoDesktop", "", 0, 0, 0, 0, 0, 0, 0, 0, 0));
system.hearSession(own, 0);
// Sent once the window exists and hears, since calls may come as soon as the other side knows it.
tell({ type: "ready", window: own });
const next = {};
// Holds the thread until end is called; each dispatch to the window runs procedure, from which the
// commands are called.
while (system.getMessage(next, 0, 0, 0) > 0) system.dispatchMessage(next);
