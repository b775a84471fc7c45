/** Reads where a hook's events come from: a folder, or a schedule in words. */
import {
  type DayTime,
  type FileCreatedSource,
  type HookSource,
  type HookSourceKind,
  isHookSourceKind,
  type ScheduleSource,
} from "../../../common/hooks/hookSource.ts";
import { clamp, isRecord, recordOf, trimmed, type UnknownRecord } from "../../../common/records.ts";

const secondMs = 1000;
const minuteMs = 60_000;
const hourMs = 3_600_000;
const dayMs = 24 * hourMs;
/**
 * The longest interval that parseSchedule lets through; longer ones are cut down to it.
 */
const weekMs = 7 * dayMs;

/**
 * Thrown for words that can't be read, and also when a config has neither words, a day and time,
 * nor an interval.
 */
const grammarText =
  "hook schedule requires an interval such as 'every 15 minutes' or a day and time such as 'every monday at 9am', 'every day at 07:30', or 'weekdays at 9am'";

/**
 * Days are numbered as Date.getDay does, from 0 for Sunday, because nextDayTimeFire compares them
 * with it.
 */
const everyDay = [0, 1, 2, 3, 4, 5, 6];
/**
 * Keys are in the singular: parseDayTimeSchedule takes a final "s" off before it looks here.
 */
const daysByWord: Readonly<Record<string, readonly number[]>> = {
  day: everyDay,
  daily: everyDay,
  weekday: [1, 2, 3, 4, 5],
  weekend: [0, 6],
  sunday: [0],
  monday: [1],
  tuesday: [2],
  wednesday: [3],
  thursday: [4],
  friday: [5],
  saturday: [6],
};

const parsers: Record<HookSourceKind, (config: UnknownRecord) => HookSource> = {
  schedule: parseSchedule,
  "file-created": parseFileCreated,
};

/** Reads stored sources and those of pages alike. Throws what is wrong with it. */
export function parseHookSource(value: unknown): HookSource {
  const input = recordOf(value);
  // The settings may lie in a `config` record or beside the type itself.
  const config = isRecord(input.config) ? input.config : input;
  const given = trimmed(input.type) || trimmed(input.kind);
  const kind = given === "file" ? "file-created" : given;
  if (!isHookSourceKind(kind)) throw new Error(`unsupported hook source: ${kind || "missing"}`);
  return parsers[kind](config);
}

function parseFileCreated(config: UnknownRecord): FileCreatedSource {
  const directory = (trimmed(config.directory) || trimmed(config.path)).slice(0, 1024);
  if (!directory) throw new Error("hook file source requires a directory");
  const pattern = trimmed(config.pattern).slice(0, 200);
  return { type: "file-created", directory, recursive: config.recursive === true, pattern };
}

function parseSchedule(config: UnknownRecord): ScheduleSource {
  const words = trimmed(config.schedule).slice(0, 200).toLowerCase().replace(/\s+/g, " ");
  const given = config.intervalMs ?? config.everyMs ?? config.periodMs;
  const writtenMs = intervalOf(words);
  const writtenTime = writtenMs === null ? parseDayTimeSchedule(words) : null;
  // Unreadable words are refused even when an interval is given as well, so that a typing error
  // doesn't quietly turn into another schedule.
  if (words && writtenMs === null && !writtenTime) throw new Error(grammarText);
  // Words win over a structured day and time, which is looked at only when there are none.
  const dayTime = words ? writtenTime : structuredDayTime(config);
  if (!words && !dayTime && given === undefined) throw new Error(grammarText);

  const type = "schedule";
  // 0 stands for no anchor: openScheduleSource then counts from the moment it is opened.
  const anchorAt =
    typeof config.anchorAt === "number" && Number.isFinite(config.anchorAt) ? config.anchorAt : 0;
  // The interval is only a filler here, since nextFire goes by the days and the time when both are
  // set.
  if (dayTime) return { type, intervalMs: dayMs, anchorAt, ...dayTime };
  const wanted = Number(given ?? writtenMs);
  // A number of 500 becomes 1000, and "400 hours" becomes one week. What is no finite number falls
  // back to one minute.
  const intervalMs = Number.isFinite(wanted) ? clamp(Math.floor(wanted), secondMs, weekMs) : minuteMs;
  return { type, intervalMs, anchorAt };
}

/** "every 15 minutes", "2h"; null for other words, and for 0, since an agent can't run without a pause. */
function intervalOf(words: string): number | null {
  const counted = /^(?:every )?(\d+) ?(m|mins?|minutes?|h|hr|hours?)$/.exec(words);
  // The empty group keeps the unit in the same place as in the pattern above. "every hour" gives a
  // count of "", which passes the check for 0 and counts as 1.
  const single = /^(?:every )?()(m|min|minute|h|hr|hour)$/.exec(words);
  const [, count, unit] = counted ?? single ?? [];
  if (!unit || (Number(count) === 0 && count)) return null;
  return Number(count || 1) * (unit.startsWith("h") ? hourMs : minuteMs);
}

/** "every monday at 9am", "weekdays at 17:30"; null for other words. */
function parseDayTimeSchedule(words: string): DayTime | null {
  // The lazy group leaves the plural "s" outside: "weekdays at 9am" gives "weekday" and "9am".
  const [, day = "", clock = ""] = /^(?:every )?([a-z]+?)s? at (.+)$/.exec(words) ?? [];
  // Asking for own keys keeps a word such as "constructor" from finding something inherited.
  const daysOfWeek = Object.hasOwn(daysByWord, day) ? daysByWord[day] : undefined;
  const timeOfDay = parseClockTime(clock);
  return daysOfWeek && timeOfDay ? { daysOfWeek, timeOfDay } : null;
}

function parseClockTime(text: string): DayTime["timeOfDay"] | null {
  const [, hours, minutes, half] = /^(\d{1,2})(?::(\d{2}))? ?(am|pm)?$/.exec(text) ?? [];
  const hour = Number(hours);
  const minute = Number(minutes ?? 0);
  if (half) {
    const isReal = hour >= 1 && hour <= 12 && minute < 60;
    // 12 wraps to 0 before the half is added: 12am is 0, 12pm is 12 and 9pm is 21.
    return isReal ? { hour: (hour % 12) + (half === "pm" ? 12 : 0), minute } : null;
  }
  // Without am or pm the minutes are required, so "17:30" is read but a bare "9" is refused. Text
  // that didn't match ends here too, as its minutes are undefined.
  return minutes !== undefined && hour < 24 && minute < 60 ? { hour, minute } : null;
}

function structuredDayTime({ daysOfWeek, timeOfDay }: UnknownRecord): DayTime | null {
  const isUpTo = (value: unknown, most: number): value is number =>
    Number.isInteger(value) && Number(value) >= 0 && Number(value) <= most;
  // Days that aren't whole numbers from 0 to 6 are dropped one by one; the schedule fails only
  // when none is left.
  const days = Array.isArray(daysOfWeek) ? daysOfWeek.filter((day) => isUpTo(day, 6)) : [];
  const { hour, minute } = recordOf(timeOfDay);
  if (days.length === 0 || !isUpTo(hour, 23) || !isUpTo(minute, 59)) return null;
  // The default sort compares as text, which is right for single digits.
  return { daysOfWeek: [...new Set(days)].sort(), timeOfDay: { hour, minute } };
}
