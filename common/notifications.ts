/** What the bell of the chat window lists. */

import type { EventAnswer } from "./personalAgent.ts";

const notificationKinds = [
  "FEATURE_ANNOUNCEMENT",
  "UPDATE_AVAILABLE",
  "TRIGGER_BACKGROUND",
  "CAPTURE_FAILED",
  "FEED_ITEM_APPLIED",
  "FEED_ITEM_AVAILABLE",
  "TOOL_REPUTATION_CHANGED",
  "AGENT_DONE",
  "AGENT_FAILED",
  "AGENT_WAITING",
  "BACKGROUND_JOB_DONE",
  "BACKGROUND_JOB_FAILED",
  "WATCH_MET",
  "WATCH_FAILED",
  "WATCH_EXPIRED",
  "HOOK_PAUSED",
  "PERSONAL_INTERRUPT",
  "PERSONAL_BRIEF",
] as const;
export type NotificationKind = (typeof notificationKinds)[number];

export interface NotificationItem {
  id: string;
  /** ISO-8601 time. */
  ts: string;
  kind: NotificationKind;
  title: string;
  detail: string;
  /** "session:<id>", "job:<id>", "hook:<id>", "home", "settings", "settings:proactive", an address on the web, or empty. */
  link: string;
  /** Of an event that the user can say something to, and what they said. */
  eventId?: string;
  answer?: EventAnswer;
}

export interface NotificationFeed {
  /** Newest first. */
  notifications: NotificationItem[];
  unreadCount: number;
}
