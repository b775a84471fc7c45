/** Takes credentials out of records before they are logged, traced or shown. */
import { isRecord, type UnknownRecord } from "../records.ts";
import { redactSecrets } from "./redaction.ts";

/** Plain data that is known to hold no secrets. It is taken over as it is: redacting it again could change it. */
export class Redacted {
  readonly value: unknown;

  constructor(value: unknown) {
    this.value = value;
  }
}

const defaultMaxLength = 4000;
const secretKey = /token|secret|password|passwd|api[_-]?key|authorization|cookie/i;

/** A redacted copy that JSON can hold. Its JSON text has at most `maxLen` characters, or says that it was cut. */
export function redactValue(value: unknown, maxLen?: unknown): unknown {
  const limit =
    typeof maxLen === "number" && Number.isFinite(maxLen) && maxLen > 0
      ? Math.floor(maxLen)
      : defaultMaxLength;
  try {
    const copy = redactedCopy(value, "", []);
    if (copy === undefined) return undefined;
    const text = jsonHead(copy, limit);
    if (text.length <= limit) return copy;
    if (jsonHead(copy, limit, shortText).length <= limit) return withShortTexts(copy);
    return { _truncated: true, preview: text.slice(0, limit) };
  } catch {
    return { _truncated: true, preview: "" };
  }
}

function redactedCopy(value: unknown, key: string, path: readonly object[]): unknown {
  if (typeof value === "string") return secretKey.test(key) ? "[redacted]" : redactSecrets(value).clean;
  if (typeof value === "number") return Number.isFinite(value) ? value : null;
  if (typeof value === "boolean" || value === null) return value;
  if (typeof value === "bigint") return value.toString();
  if (typeof value !== "object") return undefined;
  if (value instanceof Redacted) return value.value;
  if (path.includes(value)) return "[circular]";
  const here = [...path, value];
  if (Array.isArray(value)) return value.map((item) => redactedCopy(item, "", here) ?? null);
  return mapFields(value, (item, name) => redactedCopy(item, name, here));
}

/**
 * The JSON text of plain data, with its texts changed. Of a long one only a beginning of more than `limit` characters,
 * since a trace is often much longer than what may be kept of it.
 */
function jsonHead(value: unknown, limit: number, change = (text: string) => text): string {
  if (typeof value === "string") return JSON.stringify(change(value));
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  const isList = Array.isArray(value);
  let text = isList ? "[" : "{";
  for (const key of isList ? value.keys() : Object.keys(value)) {
    if (text.length > limit) return text;
    if (text.length > 1) text += ",";
    if (!isList) text += `${JSON.stringify(key)}:`;
    text += jsonHead((value as UnknownRecord)[key], limit - text.length, change);
  }
  return text + (isList ? "]" : "}");
}

const shortTextLength = 200;

function shortText(text: string): string {
  return text.length > shortTextLength ? `${text.slice(0, shortTextLength)}…[truncated]` : text;
}

function withShortTexts(value: unknown): unknown {
  if (typeof value === "string") return shortText(value);
  if (Array.isArray(value)) return value.map(withShortTexts);
  return isRecord(value) ? mapFields(value, withShortTexts) : value;
}

/** A new record with the changed fields, without those that became undefined. Any name is safe, `__proto__` too. */
function mapFields(record: object, change: (value: unknown, name: string) => unknown): object {
  return Object.fromEntries(
    Object.entries(record)
      .map(([name, value]) => [name, change(value, name)] as const)
      .filter(([, value]) => value !== undefined),
  );
}
