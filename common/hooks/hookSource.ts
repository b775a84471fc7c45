/** Where the events of a hook come from, as it is stored. */
export type HookSource = FileCreatedSource | ScheduleSource;

export interface FileCreatedSource {
  readonly type: "file-created";
  /** As the user wrote it; may begin with "~". */
  readonly directory: string;
  readonly recursive: boolean;
  /** The end of the names that count; empty for all. */
  readonly pattern: string;
}

export interface ScheduleSource extends Partial<DayTime> {
  readonly type: "schedule";
  readonly intervalMs: number;
  /** Where the grid of an interval begins; 0 for when the program starts to listen. */
  readonly anchorAt: number;
}

/** A time of the day in this machine's own time zone, on some days of the week. */
export interface DayTime {
  /** Sorted, from 0 for Sunday on. */
  readonly daysOfWeek: readonly number[];
  readonly timeOfDay: { readonly hour: number; readonly minute: number };
}
