/** Reads booleans that people and older versions wrote in several ways. */
import { textOf, type UnknownRecord } from "../records.ts";

export function boolOrNull(value: unknown): boolean | null {
  return typeof value === "boolean" ? value : null;
}

/** A boolean, or the text "true" or "false" in any case; else null. */
export function boolFromText(value: unknown): boolean | null {
  if (typeof value !== "string") return boolOrNull(value);
  const text = value.trim().toLowerCase();
  return text === "true" ? true : text === "false" ? false : null;
}

/** Also the words that people use for on and off. */
export function parseOnOff(value: unknown): boolean | null {
  const text = textOf(value).trim().toLowerCase();
  if (["1", "true", "on", "yes"].includes(text)) return true;
  return ["0", "false", "off", "no"].includes(text) ? false : null;
}

export function isFlagSet(value: unknown): boolean {
  return value !== null && value !== undefined && value !== false;
}

/** The stored boolean; the fallback when it is absent or can't be read. */
export function boolSetting(record: UnknownRecord, key: string, fallback: boolean): boolean {
  return boolSettingOr(record, key, fallback, fallback);
}

export function boolSettingOr(
  record: UnknownRecord,
  key: string,
  whenAbsent: boolean,
  whenUnreadable: boolean,
): boolean {
  if (!Object.hasOwn(record, key)) return whenAbsent;
  return boolFromText(record[key]) ?? whenUnreadable;
}
