/*
 * Turns the arguments of a call into at most eight cleaned and shortened pairs, with a count of
 * the rest. Redaction runs first and over the whole value, because a secret that was already cut
 * might no longer be recognised.
 */
import type { ArgumentPreview } from "../../common/pageRecords.ts";
import { isRecord } from "../../common/records.ts";
import { redactValue } from "../../common/redaction.ts";
import { cleanText } from "../../common/text.ts";

const mostShown = 8;
const mostNameCharacters = 40;
const mostValueCharacters = 160;

/** The first arguments of a call, as short lines without secrets, for whoever decides about it. */
export function previewArguments(
  args: unknown,
  { omit = [] }: { omit?: readonly string[] } = {},
): ArgumentPreview {
  const clean = redactValue(args, 1_000_000);
  if (!isRecord(clean) || clean._truncated === true) {
    // Nothing is shown if redaction gives back no usable record. The count then comes from the raw
    // arguments, cwd included, or is 0 if they are no record.
    return { shown: [], omitted: isRecord(args) ? Object.keys(args).length : 0 };
  }
  // What is dropped here isn't counted as omitted: of 11 arguments with cwd among them, 10 remain,
  // 8 are shown and omitted is 2.
  const pairs = Object.entries(clean).filter(
    ([name, value]) => name !== "cwd" && !omit.includes(name) && value !== "",
  );
  const shown = pairs.slice(0, mostShown).map(([name, value]) => ({
    name: cut(cleanText(name) || "(unnamed)", mostNameCharacters),
    value: cut(cleanText(valueText(value)) || "(empty)", mostValueCharacters),
  }));
  return { shown, omitted: pairs.length - shown.length };
}

function valueText(value: unknown): string {
  if (typeof value === "string") return value;
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

function cut(text: string, most: number): string {
  // The marker comes on top of the limit: a value of 200 characters keeps 160 and gains the
  // marker.
  return text.length > most ? `${text.slice(0, most)}…[truncated]` : text;
}
