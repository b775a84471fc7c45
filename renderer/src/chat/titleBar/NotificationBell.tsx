/** Tells of what happened beside the chat: finished tasks, updates, news. */
import { useEffect, useRef } from "react";
import type { NotificationItem } from "../../../../common/notifications.ts";
import { IconButton } from "../../../shared/controls/controls.tsx";
import { Bell } from "../../../shared/controls/icons.ts";
import { returnFocus, useCloseOnEscape } from "../../../shared/controls/popUps.ts";
import { useStore } from "../../../shared/state/store.ts";
import { EventAnswers } from "../personal/EventAnswers.tsx";
import type { ChatRoot } from "../state/chatRoot.ts";
import styles from "./NotificationBell.module.css";
import { notificationAge, notificationTone } from "./notificationText.ts";

export function NotificationBell({ root }: { root: ChatRoot }) {
  // The count for the badge and whether the list is open both live in the root's store, so the
  // bell keeps no state of its own.
  const { unread, isOpen } = useStore(root.store, (state) => ({
    unread: state.notifications.unreadCount,
    isOpen: state.showNotifications,
  }));
  // The badge is capped and the spoken label isn't: 9 shows as 9, 10 shows as "9+" while the label
  // says "10 unread". At zero there is no badge.
  return (
    <div className={styles.bell}>
      <IconButton
        label="Notifications"
        aria-label={unread > 0 ? `Notifications, ${unread} unread` : "Notifications"}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => root.toggleNotifications(!isOpen)}
      >
        <Bell size={16} />
        {unread > 0 && <i>{unread > 9 ? "9+" : unread}</i>}
      </IconButton>
      {isOpen && <Panel root={root} />}
    </div>
  );
}

/**
 * Mounted only while the list is open, so its effects begin with each opening and are undone with
 * each closing, whichever way it was closed.
 */
function Panel({ root }: { root: ChatRoot }) {
  const { notifications, unreadCount } = useStore(root.store, (state) => state.notifications);
  const panel = useRef<HTMLDivElement>(null);
  const close = () => root.toggleNotifications(false);
  // It can be true throughout, since a closed list has no panel to listen.
  useCloseOnEscape(true, close);
  useEffect(() => {
    // Read before the focus moves, or the panel itself would be remembered as the opener. On
    // unmount the focus is handed back through returnFocus.
    const opener = document.activeElement;
    // The panel is a plain div, which takes the focus here because of its tabIndex of -1; that
    // value also keeps it out of the Tab order.
    panel.current?.focus();
    return () => returnFocus(opener);
  }, []);
  // One moment for the whole list, so that equal times give equal ages. No timer runs here: ages
  // move on when the panel renders again.
  const now = Date.now();
  // The shield comes before the panel and is not its parent, so a click inside the panel doesn't
  // bubble into close. The answers to an event stand beside the notice's button for the same
  // reason: answering must not follow the link as well.
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a click anywhere else closes the list; Escape does it by key */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: see above */}
      <div className={styles.shield} onClick={close} />
      <div ref={panel} className={styles.panel} role="dialog" aria-label="Notifications" tabIndex={-1}>
        <header>
          <b>Notifications</b>
          <span>{unreadCount > 0 ? `${unreadCount} unread` : "all read"}</span>
        </header>
        {notifications.length === 0 && (
          <p>Nothing yet. Updates, finished background tasks, and tool news show up here.</p>
        )}
        <ul>
          {notifications.map((item) => (
            <li key={item.id}>
              {item.link ? (
                <button type="button" onClick={() => root.openNotificationLink(item.link)}>
                  <Notice item={item} now={now} />
                </button>
              ) : (
                <div>
                  <Notice item={item} now={now} />
                </div>
              )}
              {item.eventId && (
                <EventAnswers
                  title={item.title}
                  answer={item.answer}
                  onAnswer={(answer) => root.answerEvent(item.eventId ?? "", answer)}
                />
              )}
            </li>
          ))}
        </ul>
      </div>
    </>
  );
}

/**
 * The tone goes out as a data attribute for the styles to read, and an empty detail leaves no
 * element behind.
 */
function Notice({ item: { kind, title, detail, ts }, now }: { item: NotificationItem; now: number }) {
  return (
    <>
      <i data-tone={notificationTone(kind)} />
      <b>{title}</b>
      {detail && <span>{detail}</span>}
      <small>{notificationAge(ts, now)}</small>
    </>
  );
}
