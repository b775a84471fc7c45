/** The chats that the user has put away. */
import { memo, useEffect, useSyncExternalStore } from "react";
import type { SessionListRow } from "../../../../../common/sessions/sessionRecords.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { useSteps } from "../../../../shared/state/steps.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { nowTicker, relativeTime } from "../../../../shared/text/relativeTime.ts";
import type { ArchivedChats } from "../model/archivedChats.ts";
import rowStyles from "../rows/SettingRows.module.css";
import { SettingField, SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./ArchivePage.module.css";

/**
 * Lists the archived chats and lets the user restore one or delete it permanently. ChatList
 * refreshes the archive when it appears and draws what its store holds: null rows mean loading, an
 * empty list means nothing is archived. Both actions go to archive, and the list follows from the
 * store, not from the click.
 */
export function ArchivePage({ archive }: { archive: ArchivedChats }) {
  return (
    <SettingsSection
      id="archive"
      subtitle="Chats you have put away. They keep everything they had, and they are not counted, searched, or suggested while they are here."
    >
      <SettingField row="archivedChats">
        <ChatList archive={archive} />
      </SettingField>
    </SettingsSection>
  );
}

function ChatList({ archive }: { archive: ArchivedChats }) {
  const { rows, error, busy } = useStore(archive.store, (state) => state);
  // Read once here and handed to all rows, so that their relative times are reckoned from the same
  // moment.
  const now = useSyncExternalStore(nowTicker.subscribe, nowTicker.now);
  useEffect(() => archive.refresh(), [archive]);
  // Limits how many rows are drawn, so a long archive isn't put on the page at once. While rows is
  // null the count is 0, as a hook has to run on every render.
  const drawn = useSteps(rows?.length ?? 0, { first: 20, each: 20 });
  return (
    <>
      {rows === null && <p className={styles.plain}>Loading…</p>}
      {rows?.length === 0 && !error && (
        <p className={styles.plain}>
          Nothing archived. Archiving a chat from the session list moves it here instead of deleting it.
        </p>
      )}
      <ul className={styles.chats}>
        {rows?.slice(0, drawn).map((row) => (
          <ChatRow key={row.id} archive={archive} row={row} isBusy={busy.has(row.id)} now={now} />
        ))}
      </ul>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </>
  );
}

interface ChatRowProps {
  archive: ArchivedChats;
  row: SessionListRow;
  /**
   * A plain boolean instead of the whole busy set, so a change for one chat leaves the props of
   * the others equal and memo can skip them.
   */
  isBusy: boolean;
  now: number;
}

/**
 * memo compares the props one by one, so a row is drawn again when its own chat, its busy state or
 * the time changes, not whenever the list is.
 */
const ChatRow = memo(function ChatRow({ archive, row, isBusy, now }: ChatRowProps) {
  const { title, started, projectLabel } = row;
  return (
    <li>
      <div>
        <b title={title}>{title}</b>
        <small title={localTimestamp(started)}>
          {projectLabel || "No project"}
          {started && ` · ${relativeTime(started, now)}`}
        </small>
      </div>
      <span className={rowStyles.actions}>
        <Button disabled={isBusy} onClick={() => void archive.restore(row)}>
          Restore
        </Button>
        <Button kind="danger" disabled={isBusy} onClick={() => void archive.deleteForGood(row)}>
          Delete permanently
        </Button>
      </span>
    </li>
  );
});

/**
 * An empty or unreadable time gives a date whose getTime is NaN. It becomes an empty tooltip here;
 * toLocaleString would give "Invalid Date".
 */
function localTimestamp(time: string): string {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? "" : date.toLocaleString();
}
