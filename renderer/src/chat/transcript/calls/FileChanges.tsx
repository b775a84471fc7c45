/** The files that a turn changed, and the way back. */
import { useState } from "react";
import { isRecord } from "../../../../../common/records.ts";
import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";
import type { FileRewindResult } from "../../../../../common/sessions/sessionRecords.ts";
import { countOf } from "../../../../../common/text/text.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { Undo2 } from "../../../../shared/controls/icons.ts";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import styles from "../rowParts/Transcript.module.css";

/**
 * One changed file as the event tells it, after fileChangeEntries has checked its shape.
 */
export interface FileChangeEntry {
  path: string;
  insertions: number;
  deletions: number;
  rewindable: boolean;
  approximate?: boolean;
}

/**
 * Stored events are not typed this closely, so an entry passes only if its four required fields
 * have the right types; others are left out silently. The optional approximate is not checked, and
 * is only tested for being truthy.
 */
export function fileChangeEntries({ files }: StoredEvent): FileChangeEntry[] {
  return (Array.isArray(files) ? files : []).filter(
    (entry): entry is FileChangeEntry =>
      isRecord(entry) &&
      typeof entry.path === "string" &&
      typeof entry.insertions === "number" &&
      typeof entry.deletions === "number" &&
      typeof entry.rewindable === "boolean",
  );
}

/** What became of an attempt; some files may have been restored and others not. */
function rewindMessage({ ok, files, restored, error }: FileRewindResult): string {
  if (ok) return `Reverted ${countOf(files.length, "file")}.`;
  // Comes before the errors on purpose: with two files restored and a conflict on a third, "No
  // files were changed" would be untrue.
  if (restored && restored.length > 0)
    return `Reverted ${countOf(restored.length, "file")}; the rest were not.`;
  if (error === "conflict") return "No files were changed. A file changed after this turn.";
  return error === "unavailable"
    ? "No files were changed. A snapshot is unavailable."
    : "No files were changed.";
}

export function FileChangesRow({
  event,
  sessionId,
  rewound,
}: {
  event: StoredEvent;
  sessionId: string | null;
  /** The turn's changes were taken back already. */
  rewound: boolean;
}) {
  const [attempt, setAttempt] = useState<"idle" | "running" | "reverted">("idle");
  const api = usePageApi();
  const [message, setMessage] = useState("");
  // A rewind known from the session's events wins over what this component remembers, so the
  // button also reads "Reverted" after a reload. The local attempt covers the time until that
  // event arrives.
  const state = rewound ? "reverted" : attempt;
  const entries = fileChangeEntries(event);
  if (entries.length === 0) return null;
  const { turnId } = event;
  // The request names a turn and no files, so one file without a snapshot rules out the undo for
  // all of them.
  const canRewind = entries.every(({ rewindable }) => rewindable);

  async function rewind() {
    // Matches the conditions that disable the button, and narrows both values to strings for the
    // call.
    if (!sessionId || typeof turnId !== "string") return;
    // Any state but idle disables the button, so a second click can't send another request while
    // this one runs.
    setAttempt("running");
    setMessage("");
    try {
      const result = await api.rewindFileChanges(sessionId, turnId);
      // A refused or partial rewind goes back to idle, so the user can try again; the message
      // tells what happened.
      setAttempt(result.ok ? "reverted" : "idle");
      setMessage(rewindMessage(result));
    } catch {
      // A rejected call must leave "running" too, or the button would stay disabled for good.
      setAttempt("idle");
      setMessage("The rewind could not be completed.");
    }
  }

  const labels = { idle: "Undo these changes", running: "Rewinding…", reverted: "Reverted" };
  return (
    <div className={styles.changes} role="status">
      <strong>{countOf(entries.length, "file")} changed in this turn</strong>
      <ul>
        {entries.map(({ path, insertions, deletions, approximate }) => (
          <li key={path}>
            <code>{path}</code>
            <span title={approximate ? "Approximate line counts" : undefined}>
              <ins>+{insertions}</ins> / <del>-{deletions}</del>
            </span>
          </li>
        ))}
      </ul>
      {!canRewind && <p>Some files have no available snapshot.</p>}
      <p>
        <Button
          disabled={!sessionId || typeof turnId !== "string" || !canRewind || state !== "idle"}
          onClick={() => void rewind()}
        >
          <Undo2 size={14} />
          {labels[state]}
        </Button>
        {message}
      </p>
    </div>
  );
}

/**
 * Tells of a past attempt from its stored event, in the same order as rewindMessage: full success,
 * then partial, then conflict. Only ok === true counts as success.
 */
export function FileRewindRow({ event }: { event: StoredEvent }) {
  const entries = Array.isArray(event.files) ? event.files.length : 0;
  const restored = Array.isArray(event.restored) ? event.restored.length : 0;
  let text = "Nothing was reverted.";
  if (event.ok === true) text = `Reverted ${countOf(entries, "file")}.`;
  else if (restored > 0) text = `Reverted ${countOf(restored, "file")}; the rest were not.`;
  else if (event.error === "conflict") text = "Nothing was reverted because a file changed after the turn.";
  // The conflicts follow the sentence, joined by commas; an empty list is filtered out and leaves
  // no trailing space.
  const conflicts = Array.isArray(event.conflicts) ? event.conflicts : [];
  return (
    <p className={styles.notice} data-tone={event.ok === true ? "ok" : "warn"}>
      {[text, conflicts.join(", ")].filter(Boolean).join(" ")}
    </p>
  );
}
