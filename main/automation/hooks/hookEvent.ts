/** What happened at the source of a hook, as all further steps know it. */
import { createHash } from "node:crypto";
import { parseJson, recordOf, textOf } from "../../../common/records.ts";

export interface HookEvent {
  /** The same event has the same id; empty for one that is always new. */
  readonly eventId: string;
  /** The event type of a kind of source, or "hook.test". */
  readonly type: string;
  readonly occurredAt: number;
  readonly receivedAt: number;
  readonly summary: string;
  readonly payload: unknown;
}

const maxIdCharacters = 200;
const maxPayloadBytes = 65_536;

export function normalizeHookEvent(raw: unknown, now: () => number): HookEvent {
  const { eventId, type, occurredAt, receivedAt, summary, payload } = recordOf(raw);
  const received = timeOr(receivedAt, now());
  return {
    eventId: shortEventId(eventId),
    type: typeof type === "string" ? type.slice(0, 120) : "",
    occurredAt: timeOr(occurredAt, received),
    receivedAt: received,
    summary: eventSummary(summary),
    payload: capJsonValue(payload, maxPayloadBytes),
  };
}

export function timeOr<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
}

/** Long ids often differ only at their end, such as those of files that lie deep. */
export function shortEventId(value: unknown): string {
  if (typeof value !== "string") return "";
  if (value.length <= maxIdCharacters) return value;
  return `sha256:${createHash("sha256").update(value).digest("hex")}`;
}

function eventSummary(value: unknown): string {
  return textOf(value).replace(/\s+/g, " ").trim().slice(0, 320);
}

/** A copy of the value as JSON carries it; of a large one, the beginning of its text. */
export function capJsonValue(value: unknown, maxBytes = maxPayloadBytes): unknown {
  const text = jsonTextOf(value);
  if (text === undefined) return null;
  if (Buffer.byteLength(text) <= maxBytes) return parseJson(text);
  return { truncated: true, preview: text.slice(0, maxBytes - 64) };
}

function jsonTextOf(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}
