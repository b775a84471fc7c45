import {
  type ActivityHistoryCleared,
  type ActivityHistoryStatus,
  defaultActivityHistoryStatus as unavailable,
} from "../../../common/settings/activityHistory.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";

/** What pages may ask of the activity history. */
export interface ActivityHistoryControl {
  status(): ActivityHistoryStatus;
  pause(): ActivityHistoryStatus;
  resume(): ActivityHistoryStatus;
  clear(): ActivityHistoryCleared;
}

/** Answers also where there is no activity history. */
export function registerActivityHistoryHandlers(
  pages: PageHandlers,
  history: () => ActivityHistoryControl | null,
): void {
  pages.handle("activityHistoryStatus", () => history()?.status() ?? unavailable);
  pages.handle("activityHistoryPause", () => history()?.pause() ?? unavailable);
  pages.handle("activityHistoryResume", () => history()?.resume() ?? unavailable);
  pages.handle(
    "activityHistoryClear",
    () => history()?.clear() ?? { ok: false, status: unavailable, error: "Activity History is unavailable." },
  );
}
