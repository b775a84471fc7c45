/** The first questions asked of a value from outside. */

export type UnknownRecord = Record<string, unknown>;

/** Whether a value is an object with keys: neither null nor a list. */
export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** The text forms of any value: null and undefined are empty, and an object that can't say what it is, too. */
export function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  if (value === null || value === undefined) return "";
  try {
    return String(value);
  } catch {
    return "";
  }
}
