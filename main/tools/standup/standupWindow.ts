/** The time since the last standup, from the start of the last workday before today. */

export interface StandupWindow {
  /** The local day on which it begins, as in "2026-01-30". */
  sinceDate: string;
  /** Moments in UTC. */
  since: string;
  until: string;
  /** Each day with its name, oldest first. */
  days: string[];
  label: string;
}

const maxDays = 9;
const dayNames = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

export function standupWindow(now: Date): StandupWindow {
  let back = 1;
  while ([0, 6].includes(dayBefore(now, back).getDay())) back++;
  const first = dayBefore(now, back);
  const days = Array.from({ length: Math.min(back + 1, maxDays) }, (_, at) => {
    const day = dayBefore(now, back - at);
    return `${dayNames[day.getDay()]} ${localDate(day)}`;
  });
  return {
    sinceDate: localDate(first),
    since: first.toISOString(),
    until: now.toISOString(),
    days,
    label: `since ${days[0]} through today`,
  };
}

/** Local midnight, `days` before a moment. That isn't a multiple of 24 hours when clocks change. */
export function dayBefore(moment: Date, days: number): Date {
  return new Date(moment.getFullYear(), moment.getMonth(), moment.getDate() - days);
}

export function localDate(day: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  return [day.getFullYear(), twoDigits(day.getMonth() + 1), twoDigits(day.getDate())].join("-");
}
