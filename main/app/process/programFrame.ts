/** What every area of the program is given to build its part with. */
import { errorText } from "../../../common/records.ts";
import { withoutServiceWords } from "../../core/model/modelServiceError.ts";
import type { DesktopShell } from "../../platform/desktopShell.ts";
import { createPageHandlers, type PageHandlers } from "./pageHandlers.ts";
import { createPageWindows, type PageWindows, type Tell } from "./pageWindows.ts";
import type { WriteLog } from "./programLog.ts";
import { createQuitSteps, type QuitSteps } from "./quitSteps.ts";

export interface Program {
  readonly shell: DesktopShell;
  readonly env: NodeJS.ProcessEnv;
  readonly home: string;
  readonly userDataDir: string;
  readonly writeLog: WriteLog;
  /** Answers what pages ask. */
  readonly pages: PageHandlers;
  readonly windows: PageWindows;
  /** Sends an event to the windows that its channel names, or to those named here. */
  readonly tell: Tell;
  /** Adds what must end with the program. */
  readonly atQuit: QuitSteps["add"];
  /** Starts what the program can do without: a failure is logged, and the answer is null. */
  attempt<Area>(name: string, start: () => Area): Area | null;
}

export function createProgram(shell: DesktopShell, env: NodeJS.ProcessEnv, writeLog: WriteLog): Program {
  const windows = createPageWindows(shell.windows);
  const ends = createQuitSteps((step, error) =>
    writeLog(`morvane-mivo: ${step} not ended: ${traceOf(error)}`),
  );
  shell.app.on("beforeQuit", ends.onBeforeQuit);
  // The host then ends the program with a failure code.
  shell.app.on("uncaughtError", ends.onBeforeQuit);
  return {
    shell,
    env,
    home: shell.app.folder("home"),
    userDataDir: shell.app.folder("userData"),
    writeLog,
    pages: createPageHandlers(shell.channels),
    windows,
    tell: windows.tell,
    atQuit: ends.add,
    attempt(name, start) {
      try {
        return start();
      } catch (error) {
        writeLog(`morvane-mivo: ${name} not started: ${traceOf(error)}`);
        return null;
      }
    },
  };
}

/** What went wrong, with the way there where that is known. */
export function traceOf(error: unknown): string {
  return withoutServiceWords((error instanceof Error && error.stack) || errorText(error), error);
}
