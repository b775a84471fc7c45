/** Where the events of a hook come from, as it is stored. */
export type HookSource = FileCreatedSource | ScheduleSource;
export type HookSourceKind = HookSource["type"];

/** What is true of each kind, in the order in which the user is offered them. */
export const hookSourceKinds = {
  schedule: { eventType: "schedule.tick", label: "Schedule", field: "schedule" },
  "file-created": { eventType: "file.created", label: "File created", field: "path" },
} as const satisfies Record<HookSourceKind, HookSourceKindRow>;

interface HookSourceKindRow {
  eventType: string;
  /** For the user. */
  label: string;
  /** Holds in pages what the user fills in for it. */
  field: string;
}

export type HookSourceField = (typeof hookSourceKinds)[HookSourceKind]["field"];

export function isHookSourceKind(kind: string): kind is HookSourceKind {
  return Object.hasOwn(hookSourceKinds, kind);
}

/** What pages and the main process tell each other of a kind. */
export function hookSourceHead<Kind extends HookSourceKind>(kind: Kind): HookSourceHead<Kind> {
  const { eventType, label } = hookSourceKinds[kind];
  return { kind, eventType, label };
}

export interface HookSourceHead<Kind extends HookSourceKind> {
  kind: Kind;
  eventType: (typeof hookSourceKinds)[Kind]["eventType"];
  label: (typeof hookSourceKinds)[Kind]["label"];
}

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
