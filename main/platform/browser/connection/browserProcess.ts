/** One running browser, reached through a pipe that only this program holds. */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { readlink, rm } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { signalWithin } from "../../../../common/signalWithin.ts";
import type { Display } from "../../desktopShell.ts";
import type { NativeDesktop } from "../../nativeDesktop.ts";
import { createPageOpener, firstPage, ignoreFailure, type PageOpener } from "./browserPages.ts";
import { connectDevtools } from "./devtools.ts";

export interface BrowserProcessOptions {
  executable: string;
  /** A folder that only this browser uses. */
  profile: string;
  /** Without windows on a screen. */
  headless: boolean;
  /** Each page begins without cookies, takes what it stored with it, and saves no file. */
  keepsNothing?: boolean;
  /** Whether it opens its first window at once, for whoever asks for one. */
  hasFirstPage?: boolean;
  /** What the desktop can do with the windows. */
  desktop?(): Promise<NativeDesktop>;
  env?: NodeJS.ProcessEnv;
  /** Gives up a start that is still under way. */
  signal?: AbortSignal;
}

export interface BrowserProcess {
  readonly openPage: PageOpener;
  displays(): Promise<Display[]>;
  /** Lets pages of an origin use what the user would otherwise be asked for. */
  grant(origin: string, permissions: Protocol.Browser.PermissionType[]): void;
  close(): Promise<void>;
  /** Completes when the browser has ended, for whatever reason. */
  readonly ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
}

const startTimeoutMs = 30_000;
const closeTimeoutMs = 3000;
/** How many of the browser's last characters are kept, to tell why it didn't start. */
const maxComplaints = 2000;

export async function startBrowser({
  executable,
  profile,
  headless,
  keepsNothing = false,
  hasFirstPage = false,
  desktop = async () => ({ close: async () => {} }),
  env: given = process.env,
  signal,
}: BrowserProcessOptions): Promise<BrowserProcess> {
  await freeProfile(profile);
  // GNOME starts X11 for the first program that asks for it, and a browser that is the first one crashes.
  if (given.WAYLAND_DISPLAY) await desktop();
  // Else what a crash leaves behind would lie with that of the user's browser.
  const env = { ...given, BREAKPAD_DUMP_LOCATION: join(profile, "Crash Reports") };
  // Chromium refuses to start as root with its sandbox.
  const asRoot = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  // On Wayland the desktop lets nobody change a window, but those that it shows by X11.
  const platform = given.WAYLAND_DISPLAY && given.DISPLAY ? ["--ozone-platform=x11"] : [];
  // Its windows need no network, which it would use to call its makers at each start.
  const network = keepsNothing ? [] : ["--host-resolver-rules=MAP * ~NOTFOUND"];
  // Told to be a test, it warns in no window of such switches.
  const common = ["--test-type", ...asRoot, ...platform, ...network, `--user-data-dir=${profile}`];
  // Started with a page it ends with its last window: told to stay, it would show an icon of its own in the panel.
  // Without a size the window is as high as the screen, which KDE takes for maximised, and keeps so.
  const begin = hasFirstPage ? ["--window-size=980,720", `--app=${firstPage}`] : ["--no-startup-window"];
  const unseen = headless ? ["--headless"] : [];
  const child = spawn(executable, [...common, ...browserSwitches, ...begin, ...unseen], {
    env,
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
  });
  let complaints = "";
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    complaints = (complaints + text).slice(-maxComplaints);
  });
  const ended = new Promise<{ code: number | null; signal: NodeJS.Signals | null }>((resolve) => {
    child.once("exit", (code, signal) => resolve({ code, signal }));
    child.once("error", () => resolve({ code: null, signal: null }));
  });
  const ending = new AbortController();
  void ended.then(() => ending.abort());
  const [, , , output, input] = child.stdio;
  const connection = connectDevtools(output as Writable, input as Readable);
  const openPage = createPageOpener(connection, {
    show: (url) => (headless ? openUnseen(url) : openWindow(url)),
    async findWindow(token) {
      const { windowOf } = await desktop();
      return windowOf && child.pid ? windowOf(token, child.pid) : new Promise(() => {});
    },
    ended,
    hasFirst: hasFirstPage,
  });
  const watching = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
  const started = connection.send("Target.setAutoAttach", watching).then(
    () => true,
    () => false,
  );
  const givesUp = signalWithin(startTimeoutMs, signal);
  const giveUp = () => child.kill("SIGKILL");
  if (givesUp.aborted) giveUp();
  givesUp.addEventListener("abort", giveUp);
  const isStarted = await Promise.race([started, ended.then(() => false)]);
  givesUp.removeEventListener("abort", giveUp);
  if (!isStarted) {
    giveUp();
    const outcome = givesUp.aborted ? "did not start in time" : "ended at once";
    throw new Error(`${executable} ${outcome}.\n${complaints}`.trimEnd());
  }

  /**
   * A second start with the same profile hands over to the running browser: the one way to a window without an address
   * bar. Should that browser end meanwhile, this start becomes one itself, which must end with the program, too.
   */
  function openWindow(url: string): Promise<unknown> {
    const opener = spawn(executable, [...common, "--remote-debugging-pipe", `--app=${url}`], {
      env,
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      signal: ending.signal,
    });
    opener.once("exit", () => {
      // It leaves 4 MB there, which the running browser would keep until its next start.
      void rm(join(profile, "DeferredBrowserMetrics"), { recursive: true, force: true }).catch(() => {});
    });
    return new Promise((resolve, reject) => opener.once("spawn", resolve).once("error", reject));
  }

  async function openUnseen(url: string): Promise<unknown> {
    if (!keepsNothing) return connection.send("Target.createTarget", { url, newWindow: true });
    const context = await connection.send("Target.createBrowserContext");
    await connection.send("Browser.setDownloadBehavior", { ...context, behavior: "deny" });
    return connection.send("Target.createTarget", { ...context, url, newWindow: true });
  }

  return {
    ended,
    openPage,
    async displays() {
      const { screenInfos } = await connection.send("Emulation.getScreenInfos");
      return screenInfos
        .toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
        .map((screen) => ({
          id: Number(screen.id),
          bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
          workArea: {
            x: screen.availLeft,
            y: screen.availTop,
            width: screen.availWidth,
            height: screen.availHeight,
          },
          scale: screen.devicePixelRatio,
        }));
    },
    grant(origin, permissions) {
      ignoreFailure(connection.send("Browser.grantPermissions", { origin, permissions }));
    },
    async close() {
      ignoreFailure(connection.send("Browser.close"));
      const timer = setTimeout(() => child.kill("SIGKILL"), closeTimeoutMs);
      await ended;
      clearTimeout(timer);
    },
  };
}

/**
 * The browser of a killed program takes a moment to end. A lock that names another machine would never go: the
 * browser would ask about it in a box of its own. Nobody else uses the profile, so it is removed.
 */
async function freeProfile(profile: string): Promise<void> {
  const lock = join(profile, "SingletonLock");
  const isHeld = async () => {
    // The lock on Windows: a file that goes with the browser.
    if (existsSync(join(profile, "lockfile"))) return true;
    const [, host, pid] = /^(.*)-(\d+)$/.exec(await readlink(lock).catch(() => "")) ?? [];
    return host === hostname() && isRunning(Number(pid));
  };
  for (let waitedMs = 0; await isHeld(); waitedMs += 50) {
    // What still runs may be any program that got the number since; the browser itself finds out.
    if (waitedMs > closeTimeoutMs) return;
    await wait(50);
  }
  await Promise.all(
    ["SingletonLock", "SingletonSocket", "SingletonCookie"].map((name) =>
      rm(join(profile, name), { force: true }),
    ),
  );
}

const browserSwitches = [
  "--remote-debugging-pipe",
  // Else the desktop takes the windows for those of the user's browser.
  "--class=Morvane Mivo",
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-crash-restore-bubble",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-extensions",
  "--disable-quic",
  "--disable-sync",
  "--disable-features=Translate,MediaRouter",
  "--password-store=basic",
  "--use-mock-keychain",
  // Timers and drawing of the program's windows go on while they are covered.
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
];

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
