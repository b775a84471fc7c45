/**
 * The desktop behind an installed Chromium-family browser: its windows show the program's pages, and what a
 * browser can't give is refused in the way that the interface has for it.
 */
import { readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { FromPage } from "../../../common/hostMessages.ts";
import type {
  AppEvents,
  DesktopShell,
  Display,
  PowerEvents,
  Sender,
  ShellFolder,
  ShellWindow,
  Unsubscribe,
  UpdaterEvents,
} from "../desktopShell.ts";
import { Emitter } from "../emitter.ts";
import { type BrowserProcess, startBrowser } from "./browserProcess.ts";
import { BrowserWindow, type WindowHost } from "./browserWindow.ts";
import { createDialogs } from "./dialogs.ts";
import { createDisplays } from "./displays.ts";
import { createImages } from "./images.ts";
import { takeInstanceLock } from "./instanceLock.ts";
import { createMenus } from "./menus.ts";
import { createOverlays } from "./overlays.ts";
import { pageOrigin } from "./pageServer.ts";
import { createSecureStorage } from "./secureStorage.ts";
import {
  createClipboard,
  keepAwake,
  openPrivacyPane,
  openWithSystem,
  revealWithSystem,
} from "./systemPrograms.ts";

export interface BrowserShellOptions {
  /** The browser's program file. */
  executable: string;
  /** Folder of the built program: `renderer/dist`, `renderer/bridge.js` and `build/icon.png` lie in it. */
  built: string;
  name: string;
  /** The name of the program's folders and of its keychain entry. */
  id: string;
  version: string;
  env?: NodeJS.ProcessEnv;
  log?: (line: string) => void;
  /** Opens an address with the program that the user has for it. */
  openAddress?: (address: string) => Promise<void>;
  /** Ends the process; last of all. */
  exit?: (code: number) => void;
}

export interface BrowserShell extends DesktopShell {
  /** Starts the browser and reports `ready`, unless the program was told to quit before. */
  start(): Promise<void>;
}

export function createBrowserShell({
  executable,
  built,
  name,
  id,
  version,
  env = process.env,
  log = console.log,
  openAddress = (address) => openWithSystem(process.platform, address),
  exit = process.exit,
}: BrowserShellOptions): BrowserShell {
  const { platform, arch, argv, execPath } = process;
  const appEvents = new Emitter<AppEvents>();
  const moved: Partial<Record<ShellFolder, string>> = {};
  const windows: BrowserWindow[] = [];
  const handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  const listeners = new Map<string, Set<(sender: Sender, ...args: unknown[]) => void>>();
  const noticeClicks = new Map<number, (() => void) | undefined>();
  const blockers = new Map<number, ReturnType<typeof keepAwake>>();
  const images = createImages();
  const overlays = createOverlays();
  const headless = platform === "linux" && !env.DISPLAY && !env.WAYLAND_DISPLAY;
  let shown: Promise<BrowserProcess> | null = null;
  let captured: Promise<BrowserProcess> | null = null;
  let screens: Display[] = [];
  let phase: "loaded" | "running" | "quitting" = "loaded";
  let counter = 0;

  const home = env.HOME || homedir();
  const defaultFolders = foldersOf(id, home, env, platform);
  const folder = (which: ShellFolder) =>
    moved[which] ?? (which === "sessionData" ? moved.userData : undefined) ?? defaultFolders[which];

  /** One browser for all windows of the user; started again when it has ended. */
  function shownBrowser(): Promise<BrowserProcess> {
    if (shown) return shown;
    const starting = startBrowser({
      executable,
      profile: join(folder("userData"), "browser"),
      headless,
      env,
    });
    shown = starting;
    const forget = () => {
      if (shown === starting) shown = null;
    };
    starting.then((browser) => {
      browser.grant(pageOrigin, [
        "notifications",
        "audioCapture",
        "clipboardReadWrite",
        "clipboardSanitizedWrite",
      ]);
      void browser.ended.then(({ code, signal }) => {
        forget();
        if (phase === "running" && (signal || code))
          appEvents.emit("helperProcessGone", "browser", "crashed", code ?? 0);
      });
    }, forget);
    return starting;
  }

  /** A browser for pages that are only captured; it ends with its last page. */
  function capturingBrowser(): Promise<BrowserProcess> {
    captured ??= startBrowser({
      executable,
      profile: join(folder("userData"), "capture"),
      headless: true,
      env,
    });
    return captured;
  }

  const host: WindowHost = {
    browser: (kind) => (kind === "shown" ? shownBrowser() : capturingBrowser()),
    pages: join(built, "renderer/dist"),
    icon: join(built, "build/icon.png"),
    bridgeScript: once(() => readFileSync(join(built, "renderer/bridge.js"), "utf8")),
    openInBrowser,
    onMessage: hear,
    onPageGone: (reason, exitCode) => appEvents.emit("pageProcessGone", reason, exitCode),
    decodeImage: images.fromPng,
    onConnected(window) {
      menus.tellKeys(window);
      void refreshDisplays();
    },
    onClosed(window) {
      windows.splice(windows.indexOf(window), 1);
      if (windows.length > 0 || phase !== "running") return;
      void captured?.then((browser) => browser.close());
      captured = null;
      appEvents.emit("allWindowsClosed");
    },
  };

  function hear(window: BrowserWindow, message: FromPage): void {
    const sender: Sender = { windowId: window.id };
    switch (message.type) {
      case "request":
        void answer(window, sender, message);
        return;
      case "send":
        for (const listener of [...(listeners.get(message.channel) ?? [])]) listener(sender, ...message.args);
        return;
      case "open":
        openInBrowser(message.url);
        return;
      case "accelerator":
        menus.runAccelerator(window, message.accelerator);
        return;
      case "answer":
        overlays.answer(message.id, message.answer);
        return;
      case "noticeClicked":
        noticeClicks.get(message.id)?.();
        return;
    }
  }

  async function answer(
    window: BrowserWindow,
    sender: Sender,
    { id, channel, args }: Extract<FromPage, { type: "request" }>,
  ): Promise<void> {
    try {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nothing answers ${channel} yet.`);
      const value = await handler(sender, ...args);
      window.post({ type: "reply", id, value });
    } catch (error) {
      window.post({ type: "failure", id, message: error instanceof Error ? error.message : String(error) });
    }
  }

  /** Only web addresses: anything else could start a program. */
  function openInBrowser(url: string): void {
    if (/^https?:\/\//i.test(url)) openAddress(url).catch(() => {});
  }

  async function refreshDisplays(): Promise<void> {
    const browser = await shownBrowser();
    screens = await browser.displays().catch(() => screens);
  }

  function createWindow(options: ConstructorParameters<typeof BrowserWindow>[2]): BrowserWindow {
    const window = new BrowserWindow(++counter, host, options);
    if (phase === "quitting") window.destroyed = true;
    else windows.push(window);
    return window;
  }

  function quit(): void {
    if (phase === "quitting") return;
    const wasRunning = phase === "running";
    phase = "quitting";
    if (wasRunning) appEvents.emit("beforeQuit");
    for (const window of [...windows]) window.close();
    if (wasRunning) appEvents.emit("willQuit");
    for (const blocker of blockers.values()) blocker?.kill();
    const running = [shown, captured].filter((browser) => browser !== null);
    void Promise.allSettled(running.map(async (browser) => (await browser).close())).then(() => exit(0));
  }

  const menus = createMenus({
    platform,
    appName: name,
    overlays,
    windows: () => windows,
    quit,
    about: () => void dialogs.message({ title: name, message: `Version ${version}` }),
  });
  const dialogs = createDialogs({
    overlays,
    home,
    anyWindow: () =>
      focusedWindow() ?? windows.find((window) => window.visible && !window.pageLoading) ?? null,
    async openWindow() {
      const window = createWindow({ width: 480, height: 320, title: name, bridge: true });
      await window.loadPage("dialog");
      return window;
    },
  });

  function focusedWindow(): BrowserWindow | null {
    return windows.find((window) => window.focused) ?? null;
  }

  return {
    async start() {
      for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, quit);
      process.on("uncaughtExceptionMonitor", (error) => appEvents.emit("uncaughtError", error));
      if (phase === "quitting") return;
      if (headless) log("There is no display, so the windows stay unseen.");
      await refreshDisplays();
      // A quit during the wait suppresses `ready`.
      if ((phase as string) === "quitting") return;
      phase = "running";
      appEvents.emit("ready");
    },
    app: {
      argv,
      execPath,
      platform,
      arch,
      isPackaged: false,
      version,
      name,
      folder,
      setFolder(which, path) {
        moved[which] = path;
      },
      setWindowsAppId() {},
      takeSingleInstanceLock: () =>
        takeInstanceLock({
          userData: folder("userData"),
          argv,
          onSecondInstance: (values) => appEvents.emit("secondInstance", values),
        }),
      registerUrlScheme: () => false,
      quit,
      on: (event, listener) => appEvents.on(event, listener),
    },
    windows: {
      create: createWindow,
      all: () => [...windows],
      focusedWindow,
      ofSender: ({ windowId }) => windows.find((window) => window.id === windowId) ?? null,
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
    menus,
    tray: {
      create() {
        throw new Error("A browser has no tray icons.");
      },
    },
    shortcuts: { register: () => false, unregisterAll() {} },
    dialogs,
    desktop: {
      openInBrowser: openAddress,
      openPrivacyPane: (pane) => openPrivacyPane(platform, pane),
      revealFile: (path) => revealWithSystem(platform, path, dirname(path)),
    },
    privacy: {
      mediaStatus: () => "unknown",
      accessibilityTrusted: () => false,
      askMicrophone: async () => true,
    },
    secureStorage: createSecureStorage({ serviceName: id }),
    clipboard: createClipboard(platform),
    images,
    displays: createDisplays({
      screens: () => screens,
      lastWindow: () => (focusedWindow() ?? windows.at(-1))?.bounds ?? null,
    }),
    capture: { sources: async () => [] },
    power: {
      blockSuspension() {
        blockers.set(++counter, keepAwake(platform));
        return counter;
      },
      isBlocking: (handle) => blockers.get(handle)?.exitCode === null,
      release(handle) {
        blockers.get(handle)?.kill();
        blockers.delete(handle);
      },
      idleState: () => "unknown",
      on: never<PowerEvents>(),
    },
    notices: {
      supported: () => connectedWindow() !== null,
      show({ title, body }, onClick) {
        const window = connectedWindow();
        if (!window) return;
        noticeClicks.set(++counter, onClick);
        window.post({ type: "notice", id: counter, title, body });
      },
    },
    updater: {
      setFeed() {
        throw new Error("This build can't install updates.");
      },
      check() {},
      quitAndInstall() {},
      on: never<UpdaterEvents>(),
    },
  };

  function connectedWindow(): (ShellWindow & Pick<BrowserWindow, "post">) | null {
    return windows.find((window) => window.connected) ?? null;
  }
}

/** Subscribes to events that a browser doesn't have. */
function never<Events>(): <E extends keyof Events>(event: E, listener: unknown) => Unsubscribe {
  return () => () => {};
}

function once<T>(make: () => T): () => T {
  let made: { value: T } | null = null;
  return () => {
    made ??= { value: make() };
    return made.value;
  };
}

function foldersOf(
  id: string,
  home: string,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): Record<ShellFolder, string> {
  const data =
    platform === "darwin"
      ? join(home, "Library/Application Support")
      : platform === "win32"
        ? (env.APPDATA ?? join(home, "AppData/Roaming"))
        : env.XDG_CONFIG_HOME || join(home, ".config");
  const userData = join(data, id);
  return {
    userData,
    sessionData: userData,
    logs: platform === "darwin" ? join(home, "Library/Logs", id) : join(userData, "logs"),
    home,
    documents: join(home, "Documents"),
    downloads: join(home, "Downloads"),
    temp: tmpdir(),
  };
}
