/** The chats that the user has put away. */
import { useEffect, useSyncExternalStore } from "react";
import { Button } from "../../../../shared/controls/controls.tsx";
import { useStore } from "../../../../shared/state/store.ts";
import { nowTicker, relativeTime } from "../../../../shared/text/relativeTime.ts";
import type { ArchivedChats } from "../model/archivedChats.ts";
import { SettingField, SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./ArchivePage.module.css";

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
  const now = useSyncExternalStore(nowTicker.subscribe, nowTicker.now);
  useEffect(() => archive.refresh(), [archive]);
  return (
    <>
      {rows === null && <p className={styles.plain}>Loading…</p>}
      {rows?.length === 0 && !error && (
        <p className={styles.plain}>
          Nothing archived. Archiving a chat from the session list moves it here instead of deleting it.
        </p>
      )}
      <ul className={styles.chats}>
        {rows?.map((row) => (
          <li key={row.id}>
            <div>
              <b title={row.title}>{row.title}</b>
              <small title={localTimestamp(row.started)}>
                {row.projectLabel || "No project"}
                {row.started && ` · ${relativeTime(row.started, now)}`}
              </small>
            </div>
            <Button disabled={busy.has(row.id)} onClick={() => void archive.restore(row)}>
              Restore
            </Button>
            <Button kind="danger" disabled={busy.has(row.id)} onClick={() => void archive.deleteForGood(row)}>
              Delete permanently
            </Button>
          </li>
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

function localTimestamp(time: string): string {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? "" : date.toLocaleString();
}
