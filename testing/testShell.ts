/** The desktop in memory: windows remember what they are told, and a test plays the user and the pages. */
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { PageApi } from "../common/pageChannels.ts";
import { fromWire, toWire } from "../common/wire.ts";
import type {
  AppEvents,
  DesktopShell,
  Display,
  MenuItem,
  MessageOptions,
  PowerEvents,
  Rect,
  Sender,
  ShellFolder,
  ShellImage,
  ShellWindow,
  UpdaterEvents,
  WindowEvents,
  WindowOptions,
} from "../main/platform/desktopShell.ts";
import { Emitter } from "../main/platform/emitter.ts";
import { createPageApi } from "../renderer/bridge/bridge.ts";
import type { BridgePort } from "../renderer/bridge/bridgePort.ts";

export interface TestShellOptions {
  folders?: Partial<Record<ShellFolder, string>>;
  platform?: NodeJS.Platform;
  argv?: string[];
  displays?: Display[];
  isPackaged?: boolean;
  /** Whether the desktop has a tray, global shortcuts and secure storage; default true. */
  complete?: boolean;
}

export interface TestShell extends DesktopShell {
  /** Fires an event of the desktop. */
  fire<E extends keyof AppEvents>(event: E, ...values: AppEvents[E]): void;
  /** The `mivo` object of a window's page. */
  page(window: ShellWindow): PageApi;
  /** The newest window with a page. */
  windowOf(page: string): TestWindow | undefined;
  /** Presses an item of the application menu or the tray by its label, or of a pop-up while it is open. */
  press(label: string): void;
  pressShortcut(accelerator: string): void;
  /** What was shown to the user, newest last; `answers` are taken one after another. */
  readonly dialogsShown: MessageOptions[];
  readonly answers: unknown[];
  readonly noticesShown: { title: string; body: string; click(): void }[];
  readonly opened: string[];
  readonly quitCalls: number;
}

const workArea = { x: 0, y: 0, width: 1600, height: 960 };

export function createTestShell({
  folders = {},
  platform = "linux",
  argv = ["mivo"],
  displays = [{ id: 1, bounds: { ...workArea, height: 1000 }, workArea, scale: 1 }],
  isPackaged = false,
  complete = true,
}: TestShellOptions = {}): TestShell {
  const events = new Emitter<AppEvents>();
  const power = new Emitter<PowerEvents>();
  const updater = new Emitter<UpdaterEvents>();
  const paths = { ...folders };
  const windows: TestWindow[] = [];
  const handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  const listeners = new Map<string, Set<(sender: Sender, ...args: unknown[]) => void>>();
  const shortcuts = new Map<string, () => void>();
  const blockers = new Set<number>();
  const dialogsShown: MessageOptions[] = [];
  const answers: unknown[] = [];
  const noticesShown: TestShell["noticesShown"] = [];
  const opened: string[] = [];
  let applicationMenu: MenuItem[] = [];
  let trayMenu: MenuItem[] = [];
  let clipboard = "";
  let quitCalls = 0;
  let isReady = false;
  let isQuitting = false;

  const portOf = (window: TestWindow): BridgePort => ({
    platform,
    async request(channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nothing answers ${channel} yet.`);
      // Through the wire and back, so that a test notices what would be lost on the way.
      return copy(await handler({ windowId: window.id }, ...(copy(args) as unknown[])));
    },
    send(channel, args) {
      for (const listener of listeners.get(channel) ?? [])
        listener({ windowId: window.id }, ...(copy(args) as unknown[]));
    },
    subscribe: (channel, handler) => window.hear(channel, handler),
  });

  return {
    fire(event, ...values) {
      if (event === "ready") {
        if (quitCalls > 0) return;
        isReady = true;
      }
      events.emit(event, ...values);
    },
    page: (window) => createPageApi(portOf(window as TestWindow)),
    windowOf: (page) => windows.findLast((window) => window.page === page),
    press(label) {
      const item = itemsOf([...applicationMenu, ...trayMenu]).find((item) => item.label === label);
      if (!item?.run) throw new Error(`There is no menu item "${label}".`);
      item.run();
    },
    pressShortcut: (accelerator) => shortcuts.get(accelerator)?.(),
    dialogsShown,
    answers,
    noticesShown,
    opened,
    get quitCalls() {
      return quitCalls;
    },
    app: {
      argv,
      execPath: "/opt/mivo/mivo",
      platform,
      arch: "x64",
      isPackaged,
      version: "1.2.3",
      name: "Morvane Mivo",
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
        quitCalls++;
        if (isQuitting) return;
        isQuitting = true;
        if (isReady) events.emit("beforeQuit");
        for (const window of [...windows]) window.close();
        if (isReady) events.emit("willQuit");
      },
      on: (event, listener) => events.on(event, listener),
    },
    windows: {
      create(options) {
        const window = new TestWindow(windows.length + 1, options, () => {
          const left = windows.filter((other) => !other.destroyed);
          if (left.length === 0 && !isQuitting) events.emit("allWindowsClosed");
        });
        window.destroyed = isQuitting;
        windows.push(window);
        return window;
      },
      all: () => windows.filter((window) => !window.destroyed),
      focusedWindow: () => windows.find((window) => window.focused) ?? null,
      ofSender: ({ windowId }) =>
        windows.find((window) => window.id === windowId && !window.destroyed) ?? null,
    },
    channels: {
      handle(channel, handler) {
        if (handlers.has(channel)) throw new Error(`${channel} has a handler already.`);
        handlers.set(channel, handler);
        return () => void handlers.delete(channel);
      },
      listen(channel, listener) {
        const heard = listeners.get(channel) ?? new Set();
        listeners.set(channel, heard.add(listener));
        return () => void heard.delete(listener);
      },
    },
    menus: {
      setApplicationMenu(items) {
        applicationMenu = items;
      },
      popUpApplicationMenu() {},
      popUp() {},
    },
    tray: {
      create() {
        if (!complete) throw new Error("There is no tray.");
        return {
          setMenu(items) {
            trayMenu = items;
          },
          remove() {
            trayMenu = [];
          },
        };
      },
    },
    shortcuts: {
      register(accelerator, action) {
        if (!complete || !/^[^+]+(\+[^+]+)*$/.test(accelerator) || shortcuts.has(accelerator)) return false;
        shortcuts.set(accelerator, action);
        return true;
      },
      unregisterAll: () => shortcuts.clear(),
    },
    dialogs: {
      async message(options) {
        dialogsShown.push(options);
        return (
          (answers.shift() as number | undefined) ??
          options.cancelButton ??
          (options.buttons?.length ?? 1) - 1
        );
      },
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
      available: () => complete,
      seal: (text) => Buffer.from(text).map((byte) => byte ^ 0x5a),
      open(sealed) {
        if (!complete) throw new Error("There is no keychain.");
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
      fromFile: () => noImage,
      fromPng: () => noImage,
      resize: (image) => image,
      crop: (image) => image,
      toPng: () => new Uint8Array(),
      toJpeg: () => new Uint8Array(),
    },
    displays: {
      primary: () => displays[0] as Display,
      all: () => displays,
      nearestTo: () => displays[0] as Display,
      matching: () => displays[0] as Display,
      cursor: () => ({ x: 100, y: 100 }),
    },
    capture: { sources: async () => [] },
    power: {
      blockSuspension() {
        const handle = blockers.size + 1;
        blockers.add(handle);
        return handle;
      },
      isBlocking: (handle) => blockers.has(handle),
      release: (handle) => void blockers.delete(handle),
      idleState: () => "active",
      on: (event, listener) => power.on(event, listener),
    },
    notices: {
      supported: () => true,
      show: (notice, onClick = () => {}) => void noticesShown.push({ ...notice, click: onClick }),
    },
    updater: {
      setFeed() {},
      check() {},
      quitAndInstall() {},
      on: (event, listener) => updater.on(event, listener),
    },
  };
}

const noImage: ShellImage = { isEmpty: true, size: { width: 0, height: 0 } };

export class TestWindow implements ShellWindow {
  readonly id: number;
  readonly options: WindowOptions;
  readonly hasSystemTitleBar = false;
  readonly #events = new Emitter<WindowEvents>();
  readonly #closed: () => void;
  readonly #heard = new Map<string, Set<(payload: unknown) => void>>();
  #wasReadyToShow = false;
  /** The page it shows, or "". */
  page = "";
  url = "";
  /** All that it was told, oldest first. */
  readonly sent: { channel: string; payload: unknown }[] = [];
  destroyed = false;
  visible: boolean;
  focused = false;
  minimized = false;
  maximized = false;
  pageLoading = false;
  bounds: Rect;

  constructor(id: number, options: WindowOptions, closed: () => void) {
    this.id = id;
    this.options = options;
    this.#closed = closed;
    this.visible = options.visible !== false;
    this.focused = this.visible;
    this.bounds = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height };
  }

  on<E extends keyof WindowEvents>(event: E, listener: (...values: WindowEvents[E]) => void) {
    return this.#events.on(event, listener);
  }

  hear(channel: string, handler: (payload: unknown) => void): () => void {
    const own = (payload: unknown) => handler(payload);
    const heard = this.#heard.get(channel) ?? new Set();
    this.#heard.set(channel, heard.add(own));
    return () => void heard.delete(own);
  }

  loadPage(name: string): Promise<void> {
    this.page = name;
    return this.#load();
  }

  loadUrl(url: string): Promise<void> {
    if (this.options.bridge)
      return Promise.reject(new Error("This window only shows the program's own pages."));
    this.url = url;
    return this.#load();
  }

  async #load(): Promise<void> {
    this.pageLoading = true;
    this.#events.emit("pageLoading");
    await new Promise((resolve) => setImmediate(resolve));
    if (this.destroyed) return;
    this.pageLoading = false;
    this.#events.emit("pageLoaded");
    if (!this.#wasReadyToShow) this.#events.emit("readyToShow");
    this.#wasReadyToShow = true;
  }

  capturePage = async () => noImage;

  show(): void {
    this.showWithoutFocus();
    this.focus();
  }

  showWithoutFocus(): void {
    this.visible = !this.destroyed;
  }

  hide(): void {
    this.visible = false;
    this.#blur();
  }

  focus(): void {
    this.focused = this.visible;
  }

  #blur(): void {
    if (!this.focused) return;
    this.focused = false;
    this.#events.emit("blurred");
  }

  minimize(): void {
    this.minimized = true;
    this.#blur();
  }

  maximize(): void {
    if (this.maximized) return;
    this.maximized = true;
    this.#events.emit("maximized");
  }

  restore(): void {
    if (this.minimized) {
      this.minimized = false;
      return;
    }
    if (!this.maximized) return;
    this.maximized = false;
    this.#events.emit("restored");
  }

  close(): void {
    if (this.destroyed) return;
    this.#events.emit("closing");
    this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.visible = false;
    this.focused = false;
    this.#events.emit("closed");
    this.#closed();
  }

  setBounds(bounds: Partial<Rect>): void {
    if (this.maximized) this.#events.emit("restored");
    this.maximized = false;
    const before = this.bounds;
    this.bounds = { ...before, ...bounds };
    if (before.x !== this.bounds.x || before.y !== this.bounds.y) this.#events.emit("moved");
    if (before.width !== this.bounds.width || before.height !== this.bounds.height)
      this.#events.emit("resized");
  }

  onAllWorkspaces(): void {}
  passPointer(): void {}

  send(channel: string, payload?: unknown): void {
    if (this.destroyed) return;
    const arrived = copy(payload);
    this.sent.push({ channel, payload: arrived });
    for (const handler of [...(this.#heard.get(channel) ?? [])]) handler(arrived);
  }
}

function copy(value: unknown): unknown {
  return fromWire(toWire(value));
}

function itemsOf(items: MenuItem[]): { label?: string; run?: () => void }[] {
  return items.flatMap((item) => {
    if (item.type === "submenu") return itemsOf(item.items);
    return item.type === "separator" ? [] : [item];
  });
}
