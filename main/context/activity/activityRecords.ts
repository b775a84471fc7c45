/** Which window was in front: single observations, and the spans of time that they add up to. */
import { isRecord, textOf, type UnknownRecord } from "../../../common/records.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { remembering } from "./remembering.ts";

export type TitleUnavailable = "denied" | "unavailable";

/** A window's title, or why it couldn't be read. */
interface SeenWindow {
  app: string;
  title?: string;
  titleUnavailable?: TitleUnavailable;
  /** Nobody looked just before, so that this continues nothing. */
  breakBefore?: true;
}

export interface ActivityObservation extends SeenWindow {
  ts: number;
}

export interface ActivitySpan extends SeenWindow {
  startTs: number;
  endTs: number;
  /** Observations in it. */
  sampleCount?: number;
}

const maxAppCharacters = 200;
const maxTitleCharacters = 1024;

/** One line without control characters. */
export function activityClean(text: unknown, most = Number.POSITIVE_INFINITY): string {
  if (typeof text !== "string") return "";
  return text
    .replace(/[\0-\x1f\x7f-\x9f]/g, " ")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, most);
}

/** Text for comparing. */
export const activityFold = remembering((text) =>
  text.normalize("NFKC").trim().toLowerCase().replace(/\s+/g, " "),
);

/** The same for all records of one window. */
export function spanKey({ app, title = "", titleUnavailable }: SeenWindow): string {
  const key = [activityFold(app), activityFold(title)];
  if (!title.trim() && titleUnavailable) key.push(titleUnavailable);
  return key.join("\u0001");
}

/** What may be kept of an observation, also of one that was read back; null when it tells nothing. */
export function sanitizeObservation(record: unknown, { now }: { now: number }): ActivityObservation | null {
  if (!isRecord(record)) return null;
  const ts = record.ts === undefined ? Math.trunc(now) : instant(record.ts);
  const seen = sanitizeWindow(record);
  return ts === null || !seen ? null : { ts, ...seen };
}

export function sanitizeSpan(record: unknown): ActivitySpan | null {
  if (!isRecord(record)) return null;
  const start = instant(record.startTs);
  const end = record.endTs === undefined ? start : instant(record.endTs);
  const seen = sanitizeWindow(record);
  if (start === null || end === null || !seen) return null;
  const count = Number(record.sampleCount);
  return {
    startTs: Math.min(start, end),
    endTs: Math.max(start, end),
    ...seen,
    ...(Number.isFinite(count) && count > 0 && { sampleCount: Math.max(1, Math.trunc(count)) }),
  };
}

function sanitizeWindow(record: UnknownRecord): SeenWindow | null {
  const app = activityClean(record.app, maxAppCharacters);
  if (!app) return null;
  const title = activityClean(redactSecrets(activityClean(record.title)).clean, maxTitleCharacters);
  const reason = record.titleUnavailable;
  return {
    app,
    ...(reason && !title ? { titleUnavailable: reason === "denied" ? reason : "unavailable" } : { title }),
    ...(record.breakBefore === true && { breakBefore: true as const }),
  };
}

function instant(value: unknown): number | null {
  if (value === null || value === undefined || typeof value === "boolean" || textOf(value).trim() === "") {
    return null;
  }
  const time = Number(value);
  return Number.isFinite(time) && time >= 0 ? Math.trunc(time) : null;
}
