/** What the program remembers of the applications that the user worked in. */
export interface ActivityHistoryStatus {
  available: boolean;
  enabled: boolean;
  paused: boolean;
  running: boolean;
  rowCount: number;
  spanCount: number;
  /** When the newest activity ended, in milliseconds. */
  newestTs: number | null;
  /** Why there is none, for the user. */
  reason?: string;
}

export interface ActivityHistoryCleared {
  ok: boolean;
  status: ActivityHistoryStatus;
  error?: string;
}

export const defaultActivityHistoryStatus: Readonly<ActivityHistoryStatus> = {
  available: false,
  enabled: false,
  paused: false,
  running: false,
  rowCount: 0,
  spanCount: 0,
  newestTs: null,
  reason: "Activity History is unavailable.",
};
