/** The desktop in memory: windows remember what they are told, and a test plays the user and the pages. */
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { PageApi } from "../common/pages/channels/pageChannels.ts";
import { errorText } from "../common/records.ts";
import { canonicalChord, hasRequiredModifier, parseChord } from "../common/shortcuts/chords.ts";
import { createChannels } from "../main/platform/channels.ts";
import { DesktopRefusal } from "../main/platform/desktopRefusal.ts";
import type {
  AppEvents,
  DesktopShell,
  Display,
  MenuItem,
  MessageOptions,
  PowerEvents,
  ShellFolder,
  ShellWindow,
  UpdaterEvents,
} from "../main/platform/desktopShell.ts";
import { Emitter } from "../main/platform/emitter.ts";
import { createPageApi } from "../renderer/bridge/bridge.ts";
import type { BridgePort } from "../renderer/bridge/bridgePort.ts";
import { acrossTheWire, noImage, TestWindow } from "./testWindow.ts";

/** All that a desktop tells of by itself. */
interface DesktopEvents extends AppEvents, PowerEvents, UpdaterEvents {}

export interface TestShellOptions {
  folders?: Partial<Record<ShellFolder, string>>;
  platform?: NodeJS.Platform;
  argv?: string[];
  displays?: Display[];
  isPackaged?: boolean;
  /** Whether the desktop has a tray, global shortcuts and secure storage; default true. */
  complete?: boolean;
  /** Completes when the user unlocks their keyring; left out, it is open. */
  keyring?: Promise<unknown>;
}

export interface TestShell extends DesktopShell {
  /** Fires an event of the program, the power supply or the updater. */
  fire<E extends keyof DesktopEvents>(event: E, ...values: DesktopEvents[E]): void;
  /** The `mivo` object of a window's page; throws for a window without the bridge. */
  page(window: ShellWindow): PageApi;
  /** The newest window with a page. */
  windowOf(page: string): TestWindow | undefined;
  /** Presses an item of the application menu or the tray by its label, or of a pop-up while it is open. */
  press(label: string): void;
  pressShortcut(accelerator: string): void;
  /** Has the desktop take a shortcut back that it seemed to give. */
  refuseShortcut(accelerator: string): void;
  /** From now on the desktop doesn't allow pictures of the screen. */
  refusePictures(): void;
  clickTray(): void;
  /** What was shown to the user, newest last; `answers` are taken one after another. */
  readonly dialogsShown: MessageOptions[];
  readonly answers: unknown[];
  readonly noticesShown: { title: string; body: string; click(): void }[];
  readonly opened: string[];
  readonly quitCalls: number;
}

/**
 * The default display is 1000 high, so 40 of its rows lie outside the work area.
 */
const workArea = { x: 0, y: 0, width: 1600, height: 960 };

export function createTestShell({
  folders = {},
  platform = "linux",
  argv = ["mivo"],
  displays = [{ id: 1, bounds: { ...workArea, height: 1000 }, workArea, scale: 1 }],
  isPackaged = false,
  complete = true,
  keyring,
}: TestShellOptions = {}): TestShell {
  // One emitter serves the program, the power supply and the updater, so `fire` reaches listeners
  // registered through any of their `on` methods.
  const events = new Emitter<DesktopEvents>();
  // Copied, so that `setFolder` doesn't change the caller's object.
  const paths = { ...folders };
  // Closed windows stay in this list. That keeps ids unique, as they come from its length, and
  // lets a test still read what a closed window was sent; lookups for the program filter them out.
  const windows: TestWindow[] = [];
  const channels = createChannels();
  let refusesPictures = false;
  const shortcuts = new Map<string, { action(): void; onRefused?(): void }>();
  const blockers = new Set<number>();
  const dialogsShown: MessageOptions[] = [];
  const answers: unknown[] = [];
  const noticesShown: TestShell["noticesShown"] = [];
  const opened: string[] = [];
  let applicationMenu: MenuItem[] = [];
  let popUpMenu: MenuItem[] = [];
  let trayMenu: MenuItem[] = [];
  let clickTray = () => {};
  let clipboard = "";
  let lastBlocker = 0;
  let quitCalls = 0;
  let isReady = false;
  // Without a `keyring` promise the storage counts as unlocked from the start.
  let isAnswered = !keyring;
  let isQuitting = false;

  // Plays the page's end of the bridge for one window. All that passes goes through
  // `acrossTheWire`, so handlers and pages get what a real crossing would leave of a value.
  const portOf = (window: TestWindow): BridgePort => ({
    platform,
    async request(channel, args) {
      const sent = acrossTheWire(args) as unknown[];
      try {
        // The answer is converted inside the `try`, so one that can't be carried rejects this
        // request alone, like a handler's own error.
        return acrossTheWire(await channels.answer({ windowId: window.id }, channel, sent));
      } catch (error) {
        // Only the message crosses.
        throw new Error(errorText(error));
      }
    },
    send: (channel, args) =>
      channels.tell({ windowId: window.id }, channel, acrossTheWire(args) as unknown[]),
    subscribe: (channel, handler) => window.hear(channel, handler),
  });

  return {
    fire(event, ...values) {
      if (event === "ready") {
        // A program that quit before it was ready never becomes ready.
        if (quitCalls > 0) return;
        // Set before the listeners run, so that one of them that quits already gets "beforeQuit"
        // and "willQuit".
        isReady = true;
      }
      events.emit(event, ...values);
      if (event === "ready") events.emit("displaysKnown");
    },
    page(window) {
      if (!(window instanceof TestWindow) || !window.options.bridge)
        throw new Error("This window's page has no bridge.");
      return createPageApi(portOf(window));
    },
    windowOf: (page) => windows.findLast((window) => window.page === page),
    press(label) {
      // Pop-up items come first, so they win when the application menu or the tray has an item
      // with the same label.
      const menus = [...popUpMenu, ...applicationMenu, ...trayMenu];
      const item = itemsOf(menus).find((item) => item.label === label && item.enabled !== false);
      if (!item?.run) throw new Error(`There is no menu item "${label}" to press.`);
      // The pop-up closes before its item runs; the other way round, a pop-up opened by that item
      // would be wiped out.
      popUpMenu = [];
      item.run();
    },
    pressShortcut: (accelerator) => shortcuts.get(canonicalChord(accelerator, platform))?.action(),
    refusePictures() {
      refusesPictures = true;
    },
    refuseShortcut: (accelerator) => shortcuts.get(canonicalChord(accelerator, platform))?.onRefused?.(),
    clickTray: () => clickTray(),
    dialogsShown,
    answers,
    noticesShown,
    opened,
    // A getter, since a plain property would keep the 0 from the shell's creation. The arrays
    // above are shared and need none.
    get quitCalls() {
      return quitCalls;
    },
    app: {
      argv,
      execPath: "/opt/mivo/mivo",
      scriptRuntime: process.execPath,
      platform,
      arch: "x64",
      isPackaged,
      version: "1.2.3",
      name: "Morvane Mivo",
      windowNames: ["Morvane Mivo"],
      // A folder that was set wins, even for home and temp. Any other name leads to a path below
      // the system's temporary folder, which isn't created here.
      folder: (name) =>
        paths[name] ??
        (name === "home" ? homedir() : name === "temp" ? tmpdir() : join(tmpdir(), "mivo-test", name)),
      setFolder(name, path) {
        paths[name] = path;
      },
      setWindowsAppId() {},
      takeSingleInstanceLock: () => true,
      registerUrlScheme: () => complete,
      quit() {
        // Each call is counted, but only the first one acts.
        quitCalls++;
        if (isQuitting) return;
        // Set before the windows close, so that the last of them doesn't fire "allWindowsClosed"
        // and a listener can't open a new window meanwhile.
        isQuitting = true;
        if (isReady) events.emit("beforeQuit");
        // Iterates over a copy, because a "closing" listener that calls `create` adds to the list.
        for (const window of [...windows]) window.close();
        if (isReady) events.emit("willQuit");
      },
      on: (event, listener) => events.on(event, listener),
    },
    windows: {
      create(options) {
        const window = new TestWindow(windows.length + 1, options, {
          focusing() {
            // `blur` does nothing to a window without the focus, so at most one "blurred" event
            // comes of this.
            for (const other of windows) if (other !== window) other.blur();
          },
          closed() {
            // The closing window has marked itself destroyed before it calls this, so it no longer
            // counts as left.
            const left = windows.filter((other) => !other.destroyed);
            if (left.length === 0 && !isQuitting) events.emit("allWindowsClosed");
          },
        });
        windows.push(window);
        // While quitting, the caller gets a dead window instead of an error. It never has the
        // focus and fires no "closed".
        if (isQuitting) window.destroyed = true;
        else if (window.visible && options.focusable !== false) window.focus();
        return window;
      },
      all: () => windows.filter((window) => !window.destroyed),
      canSeeThrough: async () => complete,
      focusedWindow: () => windows.find((window) => window.focused) ?? null,
      ofSender: ({ windowId }) =>
        windows.find((window) => window.id === windowId && !window.destroyed) ?? null,
    },
    channels,
    menus: {
      setApplicationMenu(items) {
        applicationMenu = items;
      },
      popUpApplicationMenu() {
        // Pressing an item then closes the pop-up only; the application menu keeps its items.
        popUpMenu = applicationMenu;
      },
      popUp(_, items) {
        popUpMenu = items;
      },
    },
    tray: {
      async create({ onClick }) {
        if (!complete) throw new Error("There is no tray.");
        clickTray = onClick;
        return {
          setMenu(items) {
            trayMenu = items;
          },
          remove() {
            trayMenu = [];
            clickTray = () => {};
          },
        };
      },
    },
    shortcuts: {
      async register(accelerator, action, { onRefused } = {}) {
        const chord = parseChord(accelerator);
        const keys = canonicalChord(accelerator, platform);
        // Refuses what can't be parsed, lacks a required modifier or is taken. The key is the
        // canonical form: once "Alt+Shift+F9" is held, "shift+option+f9" finds the same entry and
        // gets false.
        if (!complete || !chord || !hasRequiredModifier(chord) || shortcuts.has(keys)) return false;
        shortcuts.set(keys, { action, onRefused });
        return true;
      },
      unregisterAll: () => shortcuts.clear(),
    },
    dialogs: {
      async message(options) {
        dialogsShown.push(options);
        // Takes the next queued answer, else the cancel button, else the last button: with three
        // buttons and nothing queued that is 3 - 1 = 2, with no buttons given 1 - 1 = 0. A queued
        // 0 counts, since `??` skips only null and undefined.
        return (
          (answers.shift() as number | undefined) ??
          options.cancelButton ??
          (options.buttons?.length ?? 1) - 1
        );
      },
      // All dialogs draw on the same queue, so a test must queue its answers in the order the
      // dialogs will open. An empty queue gives null.
      saveFile: async () => (answers.shift() as string | undefined) ?? null,
      chooseFolder: async () => (answers.shift() as string | undefined) ?? null,
    },
    desktop: {
      async openInBrowser(url) {
        opened.push(url);
      },
      async openPrivacyPane(pane) {
        opened.push(pane);
        return platform === "darwin";
      },
      async revealFile(path) {
        opened.push(path);
      },
    },
    privacy: {
      mediaStatus: () => "granted",
      accessibilityTrusted: () => true,
      askMicrophone: async () => true,
    },
    secureStorage: {
      get available() {
        // Null means that the user hasn't answered yet, unlike false, which means that there is no
        // storage.
        return isAnswered ? complete : null;
      },
      async ask() {
        // If the `keyring` promise rejects, so does this call, and the storage stays locked.
        await keyring;
        isAnswered = true;
        return complete;
      },
      seal(text) {
        if (!complete || !isAnswered) throw new Error("There is no keychain.");
        // XOR with the same byte undoes itself: "A" is 0x41, is sealed as 0x1b and opens as 0x41
        // again. Sealed bytes thus differ from the text's, and a test notices a missing `open`.
        return Buffer.from(text).map((byte) => byte ^ 0x5a);
      },
      open(sealed) {
        if (!complete || !isAnswered) throw new Error("There is no keychain.");
        return Buffer.from(sealed.map((byte) => byte ^ 0x5a)).toString();
      },
    },
    clipboard: {
      readText: async () => clipboard,
      async writeText(text) {
        clipboard = text;
      },
    },
    images: {
      fromFile: async () => noImage,
      fromPng: async () => noImage,
      resize: async (image) => image,
      crop: async (image) => image,
      toPng: async () => new Uint8Array(),
      toJpeg: async () => new Uint8Array(),
    },
    displays: {
      primary: () => displays[0] as Display,
      all: () => displays,
      // Position and rectangle are ignored here and below: the first display is the answer.
      nearestTo: () => displays[0] as Display,
      matching: () => displays[0] as Display,
      cursor: async () => ({ x: 100, y: 100 }),
    },
    capture: {
      async sources() {
        if (refusesPictures) throw new DesktopRefusal();
        return [];
      },
    },
    power: {
      blockSuspension() {
        // Handles count up from 1 and aren't used again after a release, so an old handle never
        // matches a newer blocker.
        blockers.add(++lastBlocker);
        return lastBlocker;
      },
      isBlocking: (handle) => blockers.has(handle),
      release: (handle) => void blockers.delete(handle),
      idleState: () => "active",
      on: (event, listener) => events.on(event, listener),
    },
    notices: {
      supported: () => true,
      // The notice is kept with its click handler, so a test can click it later, even when none
      // was given.
      show: (notice, onClick = () => {}) => void noticesShown.push({ ...notice, click: onClick }),
    },
    updater: {
      setFeed() {},
      // Answers before `check` returns, so a listener must be registered earlier to hear it.
      check: () => events.emit("upToDate"),
      quitAndInstall() {},
      on: (event, listener) => events.on(event, listener),
    },
  };
}

/**
 * Flattens menus to the items that can be pressed, in order and at any depth. A submenu is
 * replaced by its contents, so its own label can't be pressed.
 */
function itemsOf(items: MenuItem[]): Exclude<MenuItem, { type: "separator" | "submenu" }>[] {
  return items.flatMap((item) => {
    if (item.type === "submenu") return itemsOf(item.items);
    return item.type === "separator" ? [] : [item];
  });
}
