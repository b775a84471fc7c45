/*
 * Draws a chat in the sidebar as a button that opens it, or as a text field while its title is
 * edited. The title being edited is kept by the chat root and comes back as a prop, so the field
 * here holds no text of its own. Leaving the field commits the new title, Enter does so by leaving
 * it, and Escape cancels. A right click opens a menu at the pointer, whose entries call the root.
 * Sessions that can't be read get a plain row without any of these actions.
 */
import { type MouseEvent, memo, useEffect, useRef, useState } from "react";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { IconButton } from "../../../shared/controls/controls.tsx";
import {
  Archive,
  CircleStop,
  ImageIcon,
  Pencil,
  Repeat,
  TriangleAlert,
  Zap,
} from "../../../shared/controls/icons.ts";
import { MenuItem, type MenuPoint, PopUpMenu } from "../../../shared/controls/PopUpMenu.tsx";
import { returnFocus } from "../../../shared/controls/popUps.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { SessionStatusDot } from "./SessionStatusDot.tsx";
import styles from "./Sidebar.module.css";
import type { SessionStatus } from "./sessionGroups.ts";

export interface SessionRowProps {
  root: ChatRoot;
  row: SessionListRow;
  /**
   * Also decides whether the menu offers to stop the session.
   */
  status: SessionStatus;
  isShown: boolean;
  /**
   * Empty when there is nothing to quote, and then no line is drawn for it.
   */
  snippet: string;
  /** The title while it is edited. */
  editing: string | null;
}

/**
 * The memo compares prop by prop: the status, snippet and edited title are strings and compare by
 * value, but "row" compares by reference, so a new object with the same content draws the row
 * again.
 */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { root, row, status, isShown, snippet, editing } = props;
  const [menu, setMenu] = useState<MenuPoint | null>(null);
  // Stands on the whole list item, so it also works while the title is edited. Setting the point
  // is what makes the menu appear; closing sets it back to null.
  function openMenu(event: MouseEvent) {
    event.preventDefault();
    setMenu({ x: event.clientX, y: event.clientY });
  }
  return (
    <li className={styles.session} data-shown={isShown} onContextMenu={openMenu}>
      {editing === null ? (
        <button
          type="button"
          className={styles.open}
          aria-current={isShown || undefined}
          onClick={() => void root.showSession(row.id)}
        >
          <SessionStatusDot status={status} isShown={isShown} />
          <span dir="auto" className={styles.title} title={row.title}>
            {row.triggerIcon && <TriggerIcon icon={row.triggerIcon} />}
            {row.title}
          </span>
          {row.hasImage && <ImageIcon size={12} aria-label="Image attached" />}
          {snippet && (
            <small dir="auto" className={styles.snippet} title={snippet}>
              {snippet}
            </small>
          )}
        </button>
      ) : (
        <RenameInput root={root} title={editing} />
      )}
      {editing === null && (
        <IconButton
          className={styles.archive}
          label="Archive this chat"
          title="Archive this chat — restore it later from Settings › Archive"
          onClick={() => void root.archive(row)}
        >
          <Archive size={14} />
        </IconButton>
      )}
      {menu && (
        <SessionMenu
          root={root}
          row={row}
          at={menu}
          canStop={status === "working" || status === "blocked"}
          onClose={() => setMenu(null)}
        />
      )}
    </li>
  );
});

/**
 * Offers no button, so the arrow keys of a search pass it by. The tooltip joins id and reason, as
 * in "s1: bad header", or gives the id alone if no reason is known.
 */
export function UnreadableSessionRow({ row: { id, title, reason } }: { row: SessionListRow }) {
  return (
    <li className={styles.unreadable} title={reason ? `${id}: ${reason}` : id}>
      <TriangleAlert size={13} />
      <span>
        {title}
        <small>Its files are still on disk — nothing was deleted.</small>
      </span>
    </li>
  );
}

/**
 * The icon is text, so it gets the role of an image and a label; otherwise a screen reader would
 * read out the character itself. The blank after it parts it from the title.
 */
function TriggerIcon({ icon }: { icon: string }) {
  return (
    <>
      <span role="img" title="Started by trigger" aria-label="Started by trigger">
        {icon}
      </span>{" "}
    </>
  );
}

function RenameInput({ root, title }: { root: ChatRoot; title: string }) {
  const field = useRef<HTMLInputElement>(null);
  // Runs once, when the field appears. If it ran at each key press, the whole title would be
  // selected again and the next letter would replace it.
  useEffect(() => {
    // Looked up now, because the ref is already empty when the cleanup runs.
    const row = field.current?.parentElement;
    field.current?.focus();
    field.current?.select();
    // By then the row has its button back in place of the field. It is the first button in the
    // row, ahead of the one that archives, so the keyboard goes on from the chat just renamed.
    return () => returnFocus(row?.querySelector("button"));
  }, []);
  return (
    <input
      ref={field}
      className={styles.rename}
      aria-label="Rename session"
      dir="auto"
      spellCheck={false}
      value={title}
      onChange={({ target }) => root.editTitle(target.value)}
      onBlur={() => void root.commitRename()}
      onKeyDown={(event) => {
        // While an input method composes a word, Enter and Escape belong to it and must not end
        // the renaming.
        if (event.nativeEvent.isComposing) return;
        if (event.key === "Enter") {
          // Else it would also press the row, which gets the keyboard next.
          event.preventDefault();
          // The blur handler does the commit. Committing here too would do it twice.
          event.currentTarget.blur();
        }
        if (event.key === "Escape") {
          event.preventDefault();
          root.cancelRename();
        }
      }}
    />
  );
}

function SessionMenu({
  root,
  row,
  at,
  canStop,
  onClose,
}: {
  root: ChatRoot;
  row: SessionListRow;
  at: MenuPoint;
  /**
   * True for a status of "working" or "blocked": a session that waits for an approval can be
   * stopped too.
   */
  canStop: boolean;
  onClose: () => void;
}) {
  return (
    <PopUpMenu label="Session actions" at={at} onClose={onClose}>
      {canStop && (
        <MenuItem icon={<CircleStop size={14} />} onChoose={() => void root.api.stopJob(row.id)}>
          Stop it
        </MenuItem>
      )}
      <MenuItem icon={<Pencil size={14} />} onChoose={() => root.startRename(row)}>
        Rename
      </MenuItem>
      <MenuItem icon={<Archive size={14} />} onChoose={() => void root.archive(row)}>
        Archive
      </MenuItem>
      <MenuItem icon={<Zap size={14} />} onChoose={() => void root.saveAsTrigger(row.id)}>
        Save as trigger…
      </MenuItem>
      <MenuItem icon={<Repeat size={14} />} onChoose={() => void root.draftRoutineFromSession(row)}>
        Make it repeatable
      </MenuItem>
    </PopUpMenu>
  );
}
