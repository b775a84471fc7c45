/** Texts of routines, which come from users, models and other machines, without anything in them that can't be seen. */

const invisibleMarks = /[\u00ad\u200b\u200e\u200f\u202a-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/g;

/** One line; empty for whatever isn't a text. */
export function cleanRoutineText(value: unknown, limit: number): string {
  if (typeof value !== "string") return "";
  return cut(
    value
      .replace(invisibleMarks, "")
      .replace(/[\0-\x1f\x7f]/g, " ")
      .replace(/\s+/g, " "),
    limit,
  );
}

const maxProseCharacters = 4000;

/** Text that keeps its lines. */
export function cleanRoutineProse(value: unknown, limit = maxProseCharacters): string {
  if (typeof value !== "string") return "";
  return cut(
    value
      .replace(invisibleMarks, "")
      .replace(/[\0-\x09\x0b-\x1f\x7f]/g, " ")
      // Looked at once for each run of blanks, however long it is.
      .replace(/(?<! ) +(?=\n)/g, "")
      .replace(/\n{4,}/g, "\n\n\n"),
    limit,
  );
}

/** Halves of characters can't be written to a file: it would never hold what the routine says. */
function cut(text: string, limit: number): string {
  return text
    .trim()
    .slice(0, limit)
    .replace(/\p{Surrogate}/gu, "")
    .trim();
}
