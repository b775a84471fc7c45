/** The notices behind the bell, and where they lead. */
import type { NotificationFeed } from "../../../../common/notifications.ts";
import type { EventAnswer } from "../../../../common/personalAgent.ts";
import type { AgentQuestions } from "../questions/agentQuestions.ts";
import { personalBriefItem } from "../settings/model/settingsNav.ts";
import type { Navigation } from "./navigation.ts";
import type { RootContext } from "./rootContext.ts";

/**
 * Keeps the notification feed in the store, marks it as seen when the list is opened, and turns a
 * notice's link into a move within the window. Feeds come from three places, the first request,
 * later announcements and the answer to marking as seen, and each replaces the stored one whole.
 * Failed calls are swallowed, so the window goes on with the feed it has.
 */
export interface NotificationActions {
  /** Whoever opens the list has seen what stands in it. */
  toggleNotifications(open: boolean): void;
  openNotificationLink(link: string): void;
  answerEvent(eventId: string, answer: EventAnswer): void;
  followNotifications(): () => void;
}

export function createNotificationActions(
  { api, store }: RootContext,
  navigation: Navigation,
  agentQuestions: Pick<AgentQuestions, "openAgentQuestion">,
): NotificationActions {
  const show = (notifications: NotificationFeed) => store.set({ notifications });
  return {
    toggleNotifications(showNotifications) {
      store.set({ showNotifications });
      const { notifications, unreadCount } = store.get().notifications;
      const newest = notifications[0]?.ts;
      if (showNotifications && unreadCount > 0 && newest) {
        // The first entry's ts is sent as the mark, so this relies on the feed being ordered
        // newest first. Closing the list, an empty feed or nothing unread sends nothing.
        api.markNotificationsSeen(newest).then(show, () => {});
      }
    },
    openNotificationLink(link) {
      store.set({ showNotifications: false });
      const [kind, ...rest] = link.split(":");
      // Only the first colon separates: "session:a:b" gives the kind "session" and the id "a:b".
      const id = rest.join(":");
      // Fixed links are compared whole before the kind is looked at. A link that matches nothing
      // has only closed the list.
      if (link === "home") navigation.goHome();
      else if (link === "settings") navigation.openSettingsAt();
      else if (link === "settings:proactive") navigation.openSettingsAt("proactive", personalBriefItem);
      else if (kind === "hook") navigation.openSettingsAt("tools:hooks", id);
      else if (kind === "https" || kind === "http") void api.openExternal(link).catch(() => {});
      else if (kind === "session") void navigation.showSession(id);
      else if (kind === "job") void agentQuestions.openAgentQuestion(id).catch(() => {});
    },
    // The notice shows the answer once it is kept.
    answerEvent: (eventId, answer) => void api.answerPersonalEvent(eventId, answer).catch(() => {}),
    followNotifications() {
      // Listening starts before the feed is requested, so an announcement made in between isn't
      // missed.
      const end = api.onNotifications(show);
      api.notificationsFeed().then(show, () => {});
      return end;
    },
  };
}
