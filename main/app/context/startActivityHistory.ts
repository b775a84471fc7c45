import { join } from "node:path";
import { type ActivityHistory, createActivityHistory } from "../../context/activity/activityHistory.ts";
import { readFrontWindowMac } from "../../context/desktop/frontWindowReaders.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";

/** The record of windows that were in front, with the user's say over it. */
export function startActivityHistory(
  { shell, userDataDir, log, atQuit }: Program,
  { store, changes }: SettingsArea,
): ActivityHistory {
  const history = createActivityHistory({
    folder: join(userDataDir, "activity-history"),
    platform: shell.app.platform,
    power: shell.power,
    settings: () => store.load(),
    ...(shell.app.platform === "darwin" && { readContext: () => readFrontWindowMac() }),
    isOwnWindowInFront: () => shell.windows.focusedWindow() !== null,
    log,
  });
  changes.on("activity history", history.sync);
  atQuit("activity history", history.dispose);
  return history;
}
