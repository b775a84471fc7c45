/** The line that tells the model today's date. */

const datePrefix = "Current date on this machine: ";

/** Empty for an invalid time. A zone that isn't known is neither used nor named. */
export function dateLine(time: number | Date, timeZone = ""): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return "";
  const zone = timeZone || Intl.DateTimeFormat().resolvedOptions().timeZone;
  try {
    return `${datePrefix}${longDate(date, zone)}${zone ? ` (${zone})` : ""}.`;
  } catch {
    return `${datePrefix}${longDate(date)}.`;
  }
}

function longDate(date: Date, timeZone?: string): string {
  const format = new Intl.DateTimeFormat("en-GB", {
    weekday: "long",
    day: "numeric",
    month: "long",
    year: "numeric",
    timeZone,
  });
  return format.format(date).replace(/\s+/g, " ");
}

/** Only the program itself may tell the date, so that lines from elsewhere that do are left out. */
export function stripDateLines(text: string): string {
  const lines = text.split("\n");
  return lines.filter((line) => !line.trimStart().startsWith(datePrefix)).join("\n");
}

/** The text with today's date in its date line, when it has one. */
export function refreshDateLine(text: string, time: number | Date, timeZone?: string): string {
  const fresh = dateLine(time, timeZone);
  const lines = text.split("\n");
  const index = lines.findIndex((line) => line.startsWith(datePrefix));
  return fresh && index >= 0 ? lines.with(index, fresh).join("\n") : text;
}
