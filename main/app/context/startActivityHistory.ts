import { join } from "node:path";
import {
  type ActivityHistoryService,
  createActivityHistoryService,
} from "../../context/activity/activityHistoryService.ts";
import { readFrontWindowMac } from "../../context/desktop/frontWindowReaders.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";

/** The record of windows that were in front, with the user's say over it. */
export function startActivityHistory(
  { shell, userDataDir, writeLog, atQuit }: Program,
  { store, changes }: SettingsArea,
): ActivityHistoryService {
  const history = createActivityHistoryService({
    rootDir: join(userDataDir, "activity-history"),
    platform: shell.app.platform,
    power: shell.power,
    getSettings: () => store.load(),
    ...(shell.app.platform === "darwin" && { readContext: () => readFrontWindowMac() }),
    isMivoForeground: () => shell.windows.focusedWindow() !== null,
    log: writeLog,
  });
  changes.on("activity history", history.sync);
  atQuit("activity history", history.dispose);
  return history;
}
