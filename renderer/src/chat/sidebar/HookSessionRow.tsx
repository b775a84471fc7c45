/*
 * Draws the sidebar entry that stands for one hook. The flags of the row are boiled down to a
 * single status, which picks both the look of the dot and the words told with it. A click hands
 * the hook's id to the chat root to show its activity. A right click keeps the pointer's position
 * in local state, and the menu is drawn for as long as that position is set.
 */
import { memo, useState } from "react";
import type { HookHistoryRow } from "../../../../common/hooks/hookViews.ts";
import { countOf } from "../../../../common/text/text.ts";
import { EyeOff, Webhook } from "../../../shared/controls/icons.ts";
import { MenuItem, type MenuPoint, PopUpMenu } from "../../../shared/controls/PopUpMenu.tsx";
import type { ChatRoot } from "../state/chatRoot.ts";
import { SessionStatusDot } from "./SessionStatusDot.tsx";
import styles from "./Sidebar.module.css";

/**
 * Hooks bring their own words because the defaults of the dot speak of responses. An empty
 * "spoken" hides the dot from screen readers. There is no entry for "blocked", as the status
 * worked out below can't become that.
 */
const statusWords = {
  working: { title: "Hook is working", spoken: "Hook is working" },
  unread: { title: "Unread hook activity", spoken: "Unread hook activity" },
  idle: { title: "No unread hook activity", spoken: "" },
};

/** All runs of a hook, in one row. */
export const HookSessionRow = memo(function HookSessionRow({
  root,
  row,
  isShown,
}: {
  root: ChatRoot;
  row: HookHistoryRow;
  isShown: boolean;
}) {
  const [menu, setMenu] = useState<MenuPoint | null>(null);
  const { hookId, latestInvocationAt: latest, working, unread } = row;
  // Work outranks news: a hook that is both working and unread shows as "working", and as "unread"
  // only when the work is over.
  const status = working ? "working" : unread ? "unread" : "idle";
  return (
    <li
      className={styles.session}
      data-shown={isShown}
      onContextMenu={(event) => {
        // Else the default context menu would come up as well.
        event.preventDefault();
        setMenu({ x: event.clientX, y: event.clientY });
      }}
    >
      <button
        type="button"
        className={styles.open}
        aria-current={isShown || undefined}
        onClick={() => root.showHookActivity(hookId)}
      >
        <SessionStatusDot status={status} isShown={isShown} words={statusWords[status]} />
        <span dir="auto" className={styles.title} title={row.title}>
          <Webhook size={12} aria-label="Hook" /> {row.title}
        </span>
        <time title={latest ? `Latest invocation ${latest}` : "No invocations yet"}>
          {latest ? new Date(latest).toLocaleDateString([], { month: "short", day: "numeric" }) : "—"}
        </time>
        <small className={styles.snippet}>
          {countOf(row.invocationCount, "invocation")}
          {row.hookStatus === "paused" && " · Paused"}
        </small>
      </button>
      {menu && (
        <PopUpMenu label="Hook history actions" at={menu} onClose={() => setMenu(null)}>
          <MenuItem icon={<EyeOff size={14} />} onChoose={() => void root.hideHook(hookId)}>
            Hide from session history
          </MenuItem>
        </PopUpMenu>
      )}
    </li>
  );
});
