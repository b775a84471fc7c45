/**
 * The desktop behind an installed Chromium-family browser: its windows show the program's pages, and what a
 * browser can't give is refused in the way that the interface has for it.
 */
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Protocol } from "devtools-protocol";
import type { FromPage } from "../../../common/pages/hostMessages.ts";
import { errorText } from "../../../common/records.ts";
import { createChannels } from "../channels.ts";
import type { DesktopHost, Display, WindowOptions } from "../desktopShell.ts";
import { createImages } from "../images.ts";
import { createCapture } from "../native/capture.ts";
import { createClipboard } from "../native/clipboard.ts";
import { openNativeDesktop } from "../native/openNativeDesktop.ts";
import { createPower } from "../native/power.ts";
import { createSecureStorage } from "../native/secureStorage.ts";
import { createShortcuts } from "../native/shortcuts.ts";
import { openPrivacyPane, openWithSystem, revealWithSystem } from "../native/systemPrograms.ts";
import { createTrays } from "../native/trays.ts";
import type { NativeDesktop } from "../nativeDesktop.ts";
import { endProcess } from "../process/endProcess.ts";
import { createFolders } from "../process/folders.ts";
import { createProgramLife, type ProgramLifeOptions } from "../process/programLife.ts";
import { type BrowserKeeper, createBrowserKeeper } from "./connection/browserKeeper.ts";
import { startBrowser } from "./connection/browserProcess.ts";
import { pageOrigin } from "./connection/pageServer.ts";
import { BrowserWindow, type WindowHost, type WindowKind } from "./windows/browserWindow.ts";
import { createDialogs } from "./windows/dialogs.ts";
import { createDisplays } from "./windows/displays.ts";
import { createMenus } from "./windows/menus.ts";
import { createNotices } from "./windows/notices.ts";
import { createOverlays } from "./windows/overlays.ts";

export interface BrowserShellOptions
  extends Partial<Pick<ProgramLifeOptions, "env" | "handedOver" | "prepare" | "exit">> {
  /** The browser's program file. */
  executable: string;
  /** Folder of the built program: `renderer/dist`, the scripts of `renderer` and `build/icon.png` lie in it. */
  built: string;
  name: string;
  /** The name of the program's folders and of its keychain entry. */
  id: string;
  version: string;
  log?: (line: string) => void;
  /** Opens an address with the program that the user has for it. */
  openAddress?: (address: string) => Promise<void>;
  /** So long the browser stays when the last window has closed: the user may soon want the next one. */
  restAfterMs?: number;
}

/**
 * Builds the parts of the desktop and ties them together through `life`, `host` and the list of
 * windows. Several callbacks name constants that are declared further down, such as `desktop`,
 * `power` and `dialogs`. That works only while none of them is called before this function has run
 * to its end.
 */
export function createBrowserShell({
  executable,
  built,
  name,
  id,
  version,
  env = process.env,
  handedOver = [],
  log = console.log,
  openAddress = (address) => openWithSystem(process.platform, address),
  exit = endProcess,
  prepare = async () => {},
  restAfterMs = 60_000,
}: BrowserShellOptions): DesktopHost {
  const { platform, arch, argv, execPath } = process;
  // The windows that are open, oldest first. Parts that need them get a function that reads this
  // list, so they see its state at the time of the call.
  const windows: BrowserWindow[] = [];
  const channels = createChannels();
  const images = createImages();
  const overlays = createOverlays();
  const notices = createNotices(connectedWindow);
  // Only Linux can lack a display here; one of the two variables is enough to count as having one.
  const headless = platform === "linux" && !env.DISPLAY && !env.WAYLAND_DISPLAY;
  const { folder, setFolder } = createFolders(id, env, platform);
  // The last known displays. Empty until the browser has answered for the first time, so readers
  // need a fallback.
  let screens: Display[] = [];
  let lastHiddenAt = 0;
  let windowCount = 0;
  let resting: NodeJS.Timeout | undefined;

  const life = createProgramLife({
    userData: () => folder("userData"),
    env,
    handedOver,
    startBrowser() {
      if (headless) log("There is no display, so the windows stay unseen.");
      // Starts the native side alongside the browser instead of after it; later calls get the same
      // promise.
      void desktop();
      return refreshDisplays();
    },
    prepare,
    closeWindows() {
      // Goes through a copy, because a window that closes takes itself out of the list, and the
      // loop would then skip its neighbour.
      for (const window of [...windows]) window.close();
    },
    release() {
      power.end();
      // If the native side failed to open, this promise rejects; `allSettled` still waits for both
      // browsers to close.
      const closing = desktop().then((native) => native.close());
      return Promise.allSettled([closing, browsers.shown.close(), browsers.captured.close()]);
    },
    exit,
  });
  const { events: appEvents, quit } = life;
  // Starts the countdown even if no window ever opens, so an unused browser is closed as well.
  appEvents.on("displaysKnown", restSoon);

  /** What the desktop can do for any program; reached while the browser starts. */
  const desktop = once(() =>
    headless
      ? withoutDesktop
      : openNativeDesktop({ platform, name, id, icon: host.icon, env, log, onGone: quit }),
  );
  /** Of what would hold up the first window. */
  const joinServices = once(async () => {
    const native = await desktop();
    // One service that fails to join must not keep the other from joining, and neither failure
    // stops the program.
    const joined = await Promise.allSettled([notices.joinDesktop(native), power.joinDesktop(native)]);
    // Both may fail for the same reason; the set makes that one line in the log.
    const reasons = joined.flatMap((one) => (one.status === "rejected" ? [errorText(one.reason)] : []));
    for (const reason of new Set(reasons))
      log(`Some notices and locks of the screen stay unheard: ${reason}`);
  });

  // Two browsers with profile folders of their own, so that both can run at once. The one for
  // captures is headless even when there is a display, and closes as soon as its last window has
  // gone.
  const browsers = {
    shown: createBrowserKeeper({
      start: (signal) =>
        startBrowser({
          executable,
          profile: join(folder("userData"), "browser"),
          headless,
          // The program is about to open a window. A browser that is started anew may be for a hidden one.
          hasFirstPage: life.phase === "loaded",
          desktop,
          env,
          signal,
        }),
      // The permissions go to the origin of the program's own pages alone; other sites get nothing
      // from this call.
      onStarted: (browser) => browser.grant(pageOrigin, pagePermissions),
      onCrashed: (exitCode) => appEvents.emit("helperProcessGone", "browser", "crashed", exitCode),
    }),
    captured: createBrowserKeeper({
      start: (signal) =>
        startBrowser({
          executable,
          profile: join(folder("userData"), "capture"),
          headless: true,
          keepsNothing: true,
          env,
          signal,
        }),
    }),
  } satisfies Record<WindowKind, BrowserKeeper>;

  const host: WindowHost = {
    browser: (kind) => browsers[kind].get(),
    desktop,
    // The scale of the first display, or 1 while no display is known.
    scale: () => screens[0]?.scale ?? 1,
    // Not each desktop takes note of the focus, hence the optional call.
    onFocused: () => void desktop().then((native) => native.noteFocus?.()),
    // Taken from the clock that only runs forward, so a change of the system's time can't distort
    // the time since then. Whoever compares with it must use `performance.now()` too.
    onHidden() {
      lastHiddenAt = performance.now();
    },
    pages: join(built, "renderer/dist"),
    icon: join(built, "build/icon.png"),
    scripts: once(() => ({ bridge: script("bridge"), overlays: script("overlays") })),
    // A page that opens a link waits for no answer, so a refused address is dropped silently here.
    // Callers of `desktop.openInBrowser` do get the error.
    openInBrowser: (url) => void openInBrowser(url).catch(() => {}),
    onMessage: hear,
    onAnswer: overlays.answer,
    onPageCrashed: () => appEvents.emit("pageProcessGone", "crashed", 1),
    decodeImage: images.fromPng,
    // Runs for each window that connects. The keys are told per window and the displays are asked
    // for anew, while the services join once, at the first call.
    onConnected(window) {
      menus.tellKeys(window);
      void refreshDisplays().catch(() => {});
      void joinServices();
    },
    onClosed(window) {
      // The window must be in the list: for one that isn't, `indexOf` gives -1 and `splice` would
      // remove the last window instead.
      windows.splice(windows.indexOf(window), 1);
      // While the program starts or quits, an empty list is no reason to rest the browser or to
      // report that all windows have closed.
      if (life.phase !== "running") return;
      if (!windows.some(({ kind }) => kind === "captured")) void browsers.captured.close();
      // Asked at each closing; whether a shown window is left is checked only when the time is up.
      restSoon();
      if (windows.length === 0) appEvents.emit("allWindowsClosed");
    },
  };

  // Read synchronously, but through `once` in `host.scripts`, so the files are read a single time
  // and later changes to them go unnoticed.
  function script(name: string): string {
    return readFileSync(join(built, `renderer/${name}.js`), "utf8");
  }

  // Sorts what a page says. Only "request" gets a reply; the other kinds are carried out without
  // an answer.
  function hear(window: BrowserWindow, message: FromPage): void {
    switch (message.type) {
      case "request":
        void answer(window, message);
        return;
      case "send":
        // The sender is named by its window's number, which `windows.ofSender` turns back into the
        // window.
        channels.tell({ windowId: window.id }, message.channel, message.args);
        return;
      case "open":
        host.openInBrowser(message.url);
        return;
      case "accelerator":
        menus.runAccelerator(window, message.accelerator);
        return;
      case "noticeClicked":
        notices.clicked(message.id);
        return;
    }
  }

  async function answer(
    window: BrowserWindow,
    { id, channel, args }: Extract<FromPage, { type: "request" }>,
  ): Promise<void> {
    // The post of the reply stands inside the `try`, so that its failure too reaches the page. The
    // page matches the answer by `id`; without one its request would stay open.
    try {
      const value = await channels.answer({ windowId: window.id }, channel, args);
      window.post({ type: "reply", id, value });
    } catch (error) {
      // Also when the value can't be carried.
      window.post({ type: "failure", id, message: errorText(error) });
    }
  }

  /** Only web addresses: anything else could start a program. The pages' own addresses exist nowhere else. */
  async function openInBrowser(url: string): Promise<void> {
    if (!/^https?:\/\//i.test(url) || url.startsWith(`${pageOrigin}/`)) {
      throw new Error("Only web addresses can be opened in the browser.");
    }
    await openAddress(url);
  }

  async function refreshDisplays(): Promise<void> {
    // Only the question about displays has a fallback, the former list. If there is no browser,
    // the error goes to the caller.
    const browser = await browsers.shown.get();
    screens = await browser.displays().catch(() => screens);
  }

  /** A browser without windows would keep its memory for nothing. */
  function restSoon(): void {
    // Each call starts the wait anew, so a window that closes after 50 of 60 seconds gives the
    // browser another full 60.
    clearTimeout(resting);
    // `unref` keeps the timer from holding the process open. Captured windows don't count, as they
    // live in the other browser.
    resting = setTimeout(() => {
      if (!windows.some(({ kind }) => kind === "shown")) void browsers.shown.close();
    }, restAfterMs).unref();
  }

  function createWindow(options: WindowOptions): BrowserWindow {
    // Numbers start at 1 and are not used again, so a late message can't be taken for one from a
    // newer window.
    const window = new BrowserWindow(++windowCount, host, options);
    // While quitting, the caller still gets an object, but one that is already destroyed and not
    // in the list: `closeWindows` may have run and would miss it.
    if (life.phase === "quitting") window.destroyed = true;
    else windows.push(window);
    return window;
  }

  function focusedWindow(): BrowserWindow | null {
    return windows.find((window) => window.focused) ?? null;
  }

  /** One whose page can be told things. */
  function connectedWindow(): BrowserWindow | null {
    return windows.find((window) => window.connected) ?? null;
  }

  // `about` may name `dialogs`, declared below, because it runs only when the menu entry is
  // chosen.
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
    home: folder("home"),
    windows: () => windows,
    // A dialog is a window of the program's own, so it has the bridge. A quiet one starts hidden,
    // and only after its page is set is it shown without taking the focus.
    openWindow({ quiet }) {
      const window = createWindow({ width: 480, height: 320, title: name, bridge: true, visible: !quiet });
      void window.loadPage("dialog");
      if (quiet) window.showWithoutFocus();
      return window;
    },
  });
  const power = createPower({ platform, desktop });

  return {
    start: life.start,
    app: {
      argv,
      execPath,
      scriptRuntime: execPath,
      platform,
      arch,
      isPackaged: false,
      version,
      name,
      windowNames: [name],
      folder,
      setFolder,
      setWindowsAppId() {},
      // The lock is not taken here: the answer tells whether `life` already holds it.
      takeSingleInstanceLock: () => life.holdsLock,
      registerUrlScheme: () => false,
      quit,
      on: (event, listener) => appEvents.on(event, listener),
    },
    windows: {
      create: createWindow,
      // A copy, so that callers can close windows while they go through it.
      all: () => [...windows],
      focusedWindow,
      // Judged by whether the desktop has `windowOf` at all; without a display it has not.
      canSeeThrough: async () => (await desktop()).windowOf !== undefined,
      ofSender: ({ windowId }) => windows.find((window) => window.id === windowId) ?? null,
    },
    channels,
    menus,
    tray: createTrays({ desktop, toPng: images.toPng }),
    shortcuts: createShortcuts(desktop),
    dialogs,
    desktop: {
      openInBrowser,
      openPrivacyPane: (pane) => openPrivacyPane(platform, pane),
      revealFile: (path) => revealWithSystem(platform, path, dirname(path)),
    },
    privacy: {
      mediaStatus: () => "unknown",
      accessibilityTrusted: () => false,
      // The system asks when a page first listens.
      askMicrophone: async () => (await connectedWindow()?.runFocused(tryMicrophone)) === true,
    },
    secureStorage: createSecureStorage({
      serviceName: id,
      keychainReady: async () => (await desktop()).keychainReady?.(),
    }),
    clipboard: createClipboard({ platform, window: connectedWindow }),
    images,
    displays: createDisplays({
      screens: () => screens,
      desktop,
      // The focused window, else the newest one, or null when none is open.
      lastWindow: () => (focusedWindow() ?? windows.at(-1))?.bounds ?? null,
    }),
    capture: createCapture({
      desktop,
      displays: () => screens,
      fromPng: images.fromPng,
      // Windows that have no `desktopId` are left out.
      ownWindows: () => windows.flatMap(({ desktopId }) => desktopId ?? []),
      lastHiddenAt: () => lastHiddenAt,
    }),
    power,
    notices,
    updater: {
      // Setting a feed fails loudly, while the other calls do nothing, and `on` hands back an
      // unsubscriber that has nothing to undo.
      setFeed() {
        throw new Error("This build can't install updates.");
      },
      check() {},
      quitAndInstall() {},
      on: () => () => {},
    },
  };
}

/**
 * Runs in a page. The tracks are stopped at once, as only the permission matters; a refusal or a
 * missing device gives false instead of an error.
 */
const tryMicrophone = `navigator.mediaDevices.getUserMedia({ audio: true }).then((sound) => {
  for (const track of sound.getTracks()) track.stop();
  return true;
}, () => false)`;

/** What the program's pages may use without the user being asked for it. */
const pagePermissions: Protocol.Browser.PermissionType[] = [
  "notifications",
  "audioCapture",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
];

/**
 * Stands in when there is no display. It can only be closed, so callers must check for whatever
 * else they want from a desktop.
 */
const withoutDesktop = Promise.resolve<NativeDesktop>({ close: async () => {} });

/**
 * Keeps the first result for good. The wrapping object lets even undefined count as made. A
 * promise that rejects is kept too, so there is no second try; if `make` itself throws, nothing is
 * kept and the next call tries again.
 */
function once<T>(make: () => T): () => T {
  let made: { value: T } | null = null;
  return () => {
    made ??= { value: make() };
    return made.value;
  };
}
