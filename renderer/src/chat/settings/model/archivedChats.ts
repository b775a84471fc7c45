/** The chats that were put away: each can come back or go for good. */
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import type { SessionListRow } from "../../../../../common/sessions/sessionRecords.ts";
import { createStore, type Store } from "../../../../shared/state/store.ts";

export interface ArchiveState {
  /** Null until they have been read. */
  rows: readonly SessionListRow[] | null;
  /**
   * Empty when there is nothing to tell.
   */
  error: string;
  /** Chats that are being restored or deleted. */
  busy: ReadonlySet<string>;
}

export interface ArchivedChats {
  store: Store<ArchiveState>;
  /** Reads the list; what comes after the end that it answers is dropped. */
  refresh(): () => void;
  restore(row: SessionListRow): Promise<void>;
  deleteForGood(row: SessionListRow): Promise<void>;
}

export function createArchivedChats(
  api: PageApi,
  ask: (question: string) => Promise<boolean>,
): ArchivedChats {
  const store = createStore<ArchiveState>({ rows: null, error: "", busy: new Set() });

  // The run answers an empty text for success or the message to show; if it rejects, the failure
  // text is shown instead.
  async function act(row: SessionListRow, run: () => Promise<string>, failure: string): Promise<void> {
    // Built from the latest state into a new Set, because several chats can be busy at once and
    // the old Set belongs to the state before.
    store.set(({ busy }) => ({ busy: new Set(busy).add(row.id), error: "" }));
    const error = await run().catch(() => failure);
    // Takes out only this chat's id. An empty error is not written, so a success doesn't wipe out
    // the message of another chat that failed in the meantime.
    store.set(({ busy }) => ({
      busy: new Set([...busy].filter((id) => id !== row.id)),
      ...(error && { error }),
    }));
  }

  return {
    store,
    refresh() {
      // Each refresh has its own flag. The request itself goes on after the end; only its answer
      // is ignored.
      let isShown = true;
      // A failure sets an empty list and not null, so the archive no longer counts as unread and
      // the error tells why it is empty.
      void api.listArchivedSessions().then(
        (rows) => isShown && store.set({ rows, error: "" }),
        () => isShown && store.set({ rows: [], error: "Couldn't read the archive." }),
      );
      return () => {
        isShown = false;
      };
    },
    restore: (row) =>
      act(
        row,
        async () => {
          // The list is taken from the answer and not worked out here by removing the row. If the
          // call rejects, set is not reached and the rows stay.
          store.set({ rows: (await api.unarchiveSession(row.id)).archived });
          return "";
        },
        `Couldn't restore “${row.title}”.`,
      ),
    async deleteForGood(row) {
      const question = `Permanently delete “${row.title}”?\n\nIts messages, tool history and any screenshot are removed from this computer. This cannot be undone — Restore puts the chat back instead.`;
      // Asked before act, so a refusal neither marks the chat as busy nor clears an error.
      if (!(await ask(question))) return;
      const failure = `Couldn't delete “${row.title}”.`;
      await act(
        row,
        async () => {
          const { ok, error, archived } = await api.deleteSession(row.id);
          // Stored before ok is looked at, so a refused deletion also brings the list up to date:
          // with "not-archived" the message appears beside the list as the service now has it.
          store.set({ rows: archived });
          if (ok) return "";
          return error === "not-archived"
            ? "That chat is back in your history, so it wasn't deleted. Archive it again first."
            : failure;
        },
        failure,
      );
    },
  };
}
