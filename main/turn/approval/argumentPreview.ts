import type { ArgumentPreview } from "../../../common/pages/pageRecords.ts";
import { isRecord } from "../../../common/records.ts";
import { cleanText } from "../../../common/text/text.ts";

const maxShown = 8;
const maxNameCharacters = 40;
const maxValueCharacters = 160;
const maxTextCharacters = 100_000;

/**
 * The first arguments of a call, as short lines, for whoever decides about it. Nothing is blacked out: what looks like
 * a secret may be code that would run.
 */
export function previewArguments(
  args: unknown,
  { omit = [] }: { omit?: readonly string[] } = {},
): ArgumentPreview {
  if (!isRecord(args)) return { shown: [], omitted: 0 };
  const pairs = Object.entries(args).filter(
    ([name, value]) => name !== "cwd" && !omit.includes(name) && value !== "" && value !== undefined,
  );
  const shown = pairs.slice(0, maxShown).map(([name, value]) => ({
    name: cut(cleanText(name) || "(unnamed)", maxNameCharacters),
    value: cut(cleanText(valueText(value)) || "(empty)", maxValueCharacters),
  }));
  return { shown, omitted: pairs.length - shown.length };
}

/**
 * The arguments that a short line can't show, whole: the user decides about what a file will hold or a script will do,
 * and not about its beginning.
 */
export function longArguments(
  args: unknown,
  { omit = [] }: { omit?: readonly string[] } = {},
): { name: string; text: string }[] {
  if (!isRecord(args)) return [];
  const given = Object.entries(args).filter(
    ([name, value]) => name !== "cwd" && !omit.includes(name) && value !== null && value !== undefined,
  );
  const short = given.map(([, value]) => cleanText(valueText(value)));
  return given.flatMap(([name, value], index) => {
    const line = valueText(value);
    // An edit that changes nothing but blanks would read the same twice.
    const hidesBlanks = short.some(
      (other, at) => at !== index && other === short[index] && valueText(given[at]?.[1]) !== line,
    );
    if (line.length <= maxValueCharacters && !/[\n\r]/.test(line) && !hidesBlanks) return [];
    const text = typeof value === "object" ? JSON.stringify(value, null, 2) : line;
    return [{ name, text: clippedText(text) }];
  });
}

export function clippedText(text: string): string {
  const rest = text.length - maxTextCharacters;
  return rest > 0 ? `${text.slice(0, maxTextCharacters)}\n…[${rest} more characters]` : text;
}

function valueText(value: unknown): string {
  if (typeof value === "string") return value;
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

function cut(text: string, most: number): string {
  return text.length > most ? `${text.slice(0, most)}…[truncated]` : text;
}
