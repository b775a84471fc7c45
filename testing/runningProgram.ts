/** The whole program on a test shell, asked through its chat window's page. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, vi } from "vitest";
import type { PageApi } from "../common/pages/channels/pageChannels.ts";
import { type ProgramContents, runProgram } from "../main/app/program.ts";
import { type ModelService, startModelService } from "./services/modelService.ts";
import { createTestShell, type TestShell, type TestShellOptions } from "./testShell.ts";

export interface StartOptions extends TestShellOptions {
  contents?: ProgramContents;
}

export interface RunningProgram {
  /** Holds the folders `home`, `data` and `project`. */
  folder: string;
  service: ModelService;
  shell: TestShell;
  /** Starts the program and opens its chat window, as far as that happens. */
  start(env?: NodeJS.ProcessEnv, options?: StartOptions): Promise<PageApi>;
}

/** Everything is made anew for each test of the file, and ends with it. */
export function programForTests(): RunningProgram {
  const running = {} as RunningProgram;

  beforeEach(async () => {
    vi.spyOn(console, "log").mockReturnValue();
    running.folder = mkdtempSync(join(tmpdir(), "mivo-app-"));
    for (const name of ["home", "data", "project"]) mkdirSync(join(running.folder, name));
    // A new user would be greeted before there is a chat window.
    writeFileSync(join(running.folder, "data/settings.json"), '{"onboarded": true}');
    running.service = await startModelService();
  });

  afterEach(async () => {
    running.shell.app.quit();
    vi.restoreAllMocks();
    await running.service.close();
    rmSync(running.folder, { recursive: true, force: true });
  });

  running.start = async (env = {}, { contents, ...options } = {}) => {
    const { folder, service } = running;
    const shell = createTestShell({
      folders: { home: join(folder, "home"), logs: join(folder, "logs") },
      ...options,
    });
    running.shell = shell;
    runProgram(
      shell,
      {
        PATH: process.env.PATH,
        MORVANE_MIVO_USER_DATA: join(folder, "data"),
        MORVANE_BASE_URL: service.baseUrl,
        MORVANE_API_KEY: "test-key",
        MORVANE_MIVO_UPDATE_REPO: "",
        MORVANE_MIVO_FEEDS_URL: "",
        ...env,
      },
      contents,
    );
    shell.fire("ready");
    const window = shell.windowOf("chat");
    if (!window) throw new Error("There is no chat window.");
    await new Promise((resolve) => window.on("pageLoaded", () => resolve(null)));
    return shell.page(window);
  };
  return running;
}

/** The first event of a kind, from now on. */
export function next<Payload>(
  hear: (handler: (payload: Payload) => void) => () => void,
  isMeant = (_: Payload) => true,
) {
  return new Promise<Payload>((resolve) => {
    const stop = hear((payload) => {
      if (!isMeant(payload)) return;
      stop();
      resolve(payload);
    });
  });
}
