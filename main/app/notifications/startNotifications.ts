/*
 * Keeps the notices in a file, sends each new feed to the windows and answers the pages that ask
 * for it. It adds two sources of notices to the center: new features, told once for each key, and
 * changes in how other users rate tools. The retention setting decides what reaches the file, not
 * what the running program shows.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { NotificationItem } from "../../../common/notifications.ts";
import { parseJson } from "../../../common/records.ts";
import { atomicWriteFileSync } from "../../core/files/atomicWrite.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import {
  createNotificationCenter,
  type NewNotification,
  type NotificationCenter,
} from "./notificationCenter.ts";
import { toolReputationNotices } from "./toolReputation.ts";

/**
 * The keys are stored as announced, so a changed key would announce its feature again.
 */
const featureAnnouncements: readonly (Omit<NewNotification, "kind"> & { key: string })[] = [
  {
    key: "home-dashboard",
    title: "New: the Home dashboard",
    detail:
      "Your recommendations, tools, and what's trending now live on Home — reach it any time from the sidebar.",
    link: "home",
  },
  {
    key: "background-jobs-stop",
    title: "New: stop background tasks",
    detail: "A task running in the background shows a Stop control — in its session and in the sidebar.",
  },
  {
    key: "notification-center",
    title: "New: notifications",
    detail: "This bell now surfaces finished background jobs, updates, and tool news so nothing slips by.",
  },
];

export interface NotificationsArea extends NotificationCenter {
  /** Tells of new features, but for those that were there when the user began. */
  announceFeatures(isOnboarded: boolean): void;
  /** Told the tools that other users favour, each time that they are asked for. */
  noteTrendingChanges(trending: unknown): void;
}

/** The notices behind the bell. */
export function startNotifications(
  { env, userDataDir, pages, tell }: Program,
  { store, changes }: SettingsArea,
): NotificationsArea {
  /** What the personal agent read may only be kept where chats are. */
  const mayBeKept = ({ kind }: NotificationItem) =>
    store.load().sessionRetentionDays > 0 || !kind.startsWith("PERSONAL_");
  const file = env.MORVANE_MIVO_NOTIFICATIONS_FILE || join(userDataDir, "notifications.json");
  const notificationCenter = createNotificationCenter({
    store: {
      read() {
        try {
          return parseJson(readFileSync(file, "utf8"));
        } catch {
          // A missing or unreadable file counts as no state, and the center begins empty.
          return null;
        }
      },
      write(state) {
        // Filters only the copy that is written. Notices of the personal agent stay in the list in
        // memory until the program ends.
        const kept = { ...state, items: state.items.filter(mayBeKept) };
        atomicWriteFileSync(file, `${JSON.stringify(kept, null, 2)}\n`);
      },
    },
    onChange: (feed) => tell("notifications", feed),
  });
  // Writes the file anew when the retention changes, so that personal notices leave it without
  // waiting for the next notice.
  changes.on("retention", notificationCenter.save);
  // Lives in memory only: the first list after a start is compared with an empty one and yields no
  // notice.
  let trendingSnapshot: unknown[] | null = null;
  pages.handle("notificationsFeed", notificationCenter.feed);
  pages.handle("markNotificationsSeen", (_, through) => notificationCenter.markSeen(through));
  return {
    ...notificationCenter,
    announceFeatures(isOnboarded) {
      // Whoever is new gets no notices, but the keys are marked, so these features aren't
      // announced after onboarding either.
      if (!isOnboarded)
        return notificationCenter.skipAnnouncements(featureAnnouncements.map(({ key }) => key));
      for (const { key, ...notice } of featureAnnouncements) {
        notificationCenter.announceOnce(key, { kind: "FEATURE_ANNOUNCEMENT", ...notice });
      }
    },
    noteTrendingChanges(trending) {
      // An empty answer leaves the last snapshot in place, so the next full list still has
      // something to be compared with.
      if (!Array.isArray(trending) || trending.length === 0) return;
      for (const notice of toolReputationNotices(trendingSnapshot ?? [], trending))
        notificationCenter.add(notice);
      // Replaced each time, even without a notice: the comparison is with the last list, so steps
      // from 0.5 to 0.6 to 0.7 tell nothing.
      trendingSnapshot = trending;
    },
  };
}
