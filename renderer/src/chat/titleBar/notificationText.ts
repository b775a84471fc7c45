/** How a notice looks in the list behind the bell. */
import type { NotificationKind } from "../../../../common/notifications.ts";

export type NotificationTone = "link" | "primary" | "destructive" | "warning" | "muted";

/**
 * The Record type makes the compiler ask for a tone as soon as a kind is added.
 */
const notificationKindTone: Readonly<Record<NotificationKind, NotificationTone>> = {
  UPDATE_AVAILABLE: "link",
  FEED_ITEM_APPLIED: "link",
  TRIGGER_BACKGROUND: "link",
  BACKGROUND_JOB_DONE: "primary",
  AGENT_DONE: "primary",
  WATCH_MET: "primary",
  PERSONAL_BRIEF: "primary",
  BACKGROUND_JOB_FAILED: "destructive",
  AGENT_FAILED: "destructive",
  WATCH_FAILED: "destructive",
  CAPTURE_FAILED: "destructive",
  TOOL_REPUTATION_CHANGED: "warning",
  FEATURE_ANNOUNCEMENT: "warning",
  AGENT_WAITING: "warning",
  WATCH_EXPIRED: "warning",
  HOOK_PAUSED: "warning",
  FEED_ITEM_AVAILABLE: "warning",
  PERSONAL_INTERRUPT: "warning",
};

/** Stored notices may be of other versions of the program. */
export function notificationTone(kind: string): NotificationTone {
  // Own keys only, or a kind such as "toString" would find what objects inherit instead of a tone.
  return Object.hasOwn(notificationKindTone, kind) ? notificationKindTone[kind as NotificationKind] : "muted";
}

/**
 * Each number says how many of the unit before make up this one, so the order matters.
 */
const steps = [
  ["minute", 60],
  ["hour", 60],
  ["day", 24],
  ["week", 7],
] as const;

export function notificationAge(time: string, now: number): string {
  // A time in the future counts as zero seconds. An unreadable one stays NaN through the rounding
  // and Math.max, and is caught below.
  const seconds = Math.max(0, Math.round((now - Date.parse(time)) / 1000));
  if (Number.isNaN(seconds)) return "";
  if (seconds < 60) return "just now";
  let value = seconds;
  let unit = "";
  for (const [name, divisor] of steps) {
    if (divisor > value) break;
    // Rounded before the next comparison, so 3570 seconds become 60 minutes and go on to "1 hour".
    value = Math.round(value / divisor);
    unit = name;
  }
  return `${value} ${unit}${value === 1 ? "" : "s"} ago`;
}
