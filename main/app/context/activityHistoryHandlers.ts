import {
  type ActivityHistoryCleared,
  type ActivityHistoryStatus,
  defaultActivityHistoryStatus as activityHistoryUnavailable,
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
  pages.handle("activityHistoryStatus", () => history()?.status() ?? activityHistoryUnavailable);
  pages.handle("activityHistoryPause", () => history()?.pause() ?? activityHistoryUnavailable);
  pages.handle("activityHistoryResume", () => history()?.resume() ?? activityHistoryUnavailable);
  pages.handle(
    "activityHistoryClear",
    () =>
      history()?.clear() ?? {
        ok: false,
        status: activityHistoryUnavailable,
        error: "Activity History is unavailable.",
      },
  );
}
