/*
 * Answers two requests from the developer pages, one about data on this computer and one about
 * data in the cloud. Both handlers read the settings at each request, so a changed profile or
 * switch counts from the next one. Local data is read by a worker that gets its folders, switches
 * and time in one question, while cloud data is read by readGlobalDevData.
 */
import { join } from "node:path";
import type { DevDataReport } from "../../../common/devData.ts";
import { askWorker } from "../../core/process/startWorker.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import { readGlobalDevData } from "./globalData.ts";
import type { LocalDataQuestion } from "./localDataWorker.ts";

/** Shows developers what the program records; builds for users have none of it. */
export function registerDevDataHandlers(
  { shell, env, home, userDataDir, pages }: Program,
  settings: SettingsArea,
): void {
  // In a packaged build neither handler is registered.
  if (shell.app.isPackaged) return;
  pages.handle("devData", () => {
    // The switches are compared with true further down, so an unset one reaches the worker as
    // false.
    const { sessionModelTrace, activityHistoryEnabled, speculation } = settings.store.load();
    return readDevData({
      sessionsDir: env.MORVANE_MIVO_STATE_DIR || join(userDataDir, "sessions"),
      memoryDir: env.MORVANE_MIVO_MEMORY_DIR || join(userDataDir, "memory"),
      activityHistoryDir: join(userDataDir, "activity-history"),
      settings: {
        sessionModelTrace: sessionModelTrace === true,
        activityHistoryEnabled: activityHistoryEnabled === true,
        speculation: speculation === true,
      },
      now: Date.now(),
    });
  });
  pages.handle("devGlobalData", () => {
    const { awsProfile: profile, awsRegion: region } = settings.store.load();
    return readGlobalDevData({ profile, region, now: Date.now(), home });
  });
}

/**
 * The worker's answer is cast and not checked, so its result and DevDataReport have to be changed
 * together.
 */
function readDevData(question: LocalDataQuestion): Promise<DevDataReport> {
  return askWorker("localDataWorker", import.meta.url, question) as Promise<DevDataReport>;
}
