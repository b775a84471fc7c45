/** The built program as a user starts it, with a stand-in of the model service and a browser that a test looks into. */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page } from "puppeteer-core";
import {
  browserForTests,
  connectToBrowser,
  pageNamed,
  removeFolder,
  until,
} from "../testing/browserWindows.ts";
import {
  type ModelService,
  type ModelServiceOptions,
  startModelService,
} from "../testing/services/modelService.ts";

/** npm runs tests and benchmarks in the project's folder. */
const root = process.cwd();

export interface StartedProgram {
  service: ModelService;
  /** Holds the user's home and the program's data. */
  folder: string;
  home: string;
  chat: Page;
  /** The window that shows a page, once there is one. */
  window(page: string): Promise<Page>;
  /** Ends the program as the desktop does, and starts it again on what it stored. */
  restart(): Promise<void>;
  /** Leaves a picture of the window for whoever looks into a failure. */
  keepScreenshot(name: string): Promise<void>;
  /** Ends the program at once, or by a signal that ends it in the end. */
  kill(signal?: NodeJS.Signals): Promise<void>;
  end(): Promise<void>;
}

export interface StartOptions extends ModelServiceOptions {
  /** The settings stored before the start; by default, the user has been greeted already. */
  settings?: object;
  env?: NodeJS.ProcessEnv;
  /** Fills the user-data folder before the program first sees it. */
  prepare?: (userData: string) => void;
  browserSwitches?: readonly string[];
  /** Without one the browser draws its windows in memory. */
  display?: string;
}

export async function startedProgram({
  settings = { onboarded: true },
  env: ownEnv = {},
  prepare = () => {},
  display,
  browserSwitches,
  ...options
}: StartOptions = {}): Promise<StartedProgram> {
  const folder = mkdtempSync(join(tmpdir(), "mivo-program-"));
  const home = join(folder, "home");
  const userData = join(folder, "data");
  for (const path of [home, userData]) mkdirSync(path);
  writeFileSync(join(userData, "settings.json"), JSON.stringify(settings));
  prepare(userData);
  const service = await startModelService(options);
  // A test never opens a window on the developer's desktop.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = process.env;
  let program: ChildProcess;
  let browser: Browser | undefined;

  async function start(): Promise<void> {
    rmSync(join(userData, "browser/DevToolsActivePort"), { force: true });
    program = spawn(process.execPath, [join(root, "out/main/main.js")], {
      env: {
        ...env,
        ...(display && { DISPLAY: display }),
        HOME: home,
        SHELL: "/bin/sh",
        MORVANE_MIVO_USER_DATA: userData,
        MORVANE_MIVO_BROWSER: browserForTests(folder, browserSwitches),
        MORVANE_BASE_URL: service.baseUrl,
        MORVANE_API_KEY: "test-key",
        MORVANE_MIVO_UPDATE_REPO: "",
        MORVANE_MIVO_FEEDS_URL: "",
        MORVANE_MODEL: "morvane-1",
        ...ownEnv,
      },
      stdio: ["ignore", "ignore", process.env.E2E_LOG ? "inherit" : "ignore"],
    });
    browser = await connectToBrowser(userData);
    if ("onboarded" in settings) started.chat = await pageNamed(browser, "chat");
  }

  async function stop(signal: NodeJS.Signals): Promise<void> {
    await browser?.disconnect();
    program.kill(signal);
    await until(() => program.exitCode !== null || program.signalCode !== null, "the program to end");
  }

  const started = {
    service,
    folder,
    home,
    window: (page) => pageNamed(browser as Browser, page),
    async restart() {
      await stop("SIGTERM");
      await start();
    },
    async keepScreenshot(name) {
      const pictures = join(root, "out/screenshots");
      mkdirSync(pictures, { recursive: true });
      const path = join(pictures, `${name.replaceAll(/[^\w]+/g, "-")}.png`) as `${string}.png`;
      await started.chat.screenshot({ path }).catch(() => {});
    },
    kill: (signal = "SIGKILL") => stop(signal),
    async end() {
      if (program.exitCode === null && program.signalCode === null) await stop("SIGTERM");
      await service.close();
      await removeFolder(folder);
    },
  } as StartedProgram;
  try {
    await start();
  } catch (error) {
    await started.end();
    throw error;
  }
  return started;
}
