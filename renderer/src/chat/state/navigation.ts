/** Which chat the window shows. */

import type { SessionEvent } from "../../../../common/sessionEvent.ts";
import { latestWorkingFolder } from "../transcript/sessionLabels.ts";
import type { ComposerEnvironment } from "./composerEnvironment.ts";
import { errorText, type RootContext } from "./rootContext.ts";

export interface Navigation {
  showSession(id: string): Promise<void>;
  startNewChat(): Promise<void>;
  newChatInProject(folder: string): Promise<void>;
  goHome(): void;
}

export function createNavigation(
  context: RootContext,
  environment: ComposerEnvironment,
  dropQueue: () => void,
): Navigation {
  const { api, store, focusComposer } = context;
  /** A chat that was opened meanwhile makes the answer for this one void. */
  let opening = 0;

  const navigation: Navigation = {
    async showSession(id) {
      const turn = ++opening;
      const { foreground } = context;
      dropQueue();
      const isOther = store.get().shownSession !== id;
      const atFirst = id === foreground.id ? foreground.rows.slice() : [];
      store.set({
        shownSession: id,
        view: "session",
        composeNew: false,
        ...(isOther && { events: atFirst }),
      });
      const known = store.get().events.length;
      void environment.refreshModel();
      void environment.refreshApproval();
      try {
        const { events, live, hookProvenance } = await api.loadSession(id);
        if (turn !== opening) return;
        // A private chat isn't stored: what the window saw of it is all there is.
        const seen = id === foreground.id ? foreground.rows : [];
        const told = events.length >= seen.length ? events : seen;
        const rows = withLateRows(told, store.get().events.slice(known));
        if (id === foreground.id) foreground.rows = rows.slice();
        store.set({ events: rows, hookProvenance, ...(live && { foregroundSession: id }) });
        const folder = latestWorkingFolder(rows);
        void environment.readGitContext(folder?.source === "chosen" ? folder.path : null);
      } catch (error) {
        if (turn !== opening) return;
        const text = `This session could not be opened: ${errorText(error)}`;
        store.set({ events: [{ type: "error", text }], hookProvenance: null });
      }
    },
    async startNewChat() {
      opening++;
      dropQueue();
      store.set({
        composeNew: true,
        shownSession: null,
        hookProvenance: null,
        view: "session",
        events: [],
        composerError: "",
        emptyText: "New chat — describe a task and press ⏎.",
      });
      focusComposer();
      void environment.refreshModel();
      void environment.refreshApproval();
      await environment.chooseFolder(null);
    },
    async newChatInProject(folder) {
      await navigation.startNewChat();
      const draftFolder = await api.setWorkingDirectory(folder, { forNextChat: true }).catch(() => null);
      if (!draftFolder) return environment.resolveDraftFolder();
      store.set({ draftFolder });
      await environment.readGitContext(draftFolder.source === "chosen" ? draftFolder.path : null);
    },
    goHome() {
      opening++;
      store.set({ view: "home", hookProvenance: null, composerError: "" });
    },
  };
  return navigation;
}

/** Rows that came while the list was on its way are in it or not: none is lost, none shown twice. */
function withLateRows(told: readonly SessionEvent[], late: readonly SessionEvent[]): SessionEvent[] {
  if (late.length === 0) return [...told];
  const known = new Set(told.map((row) => JSON.stringify(row)));
  return [...told, ...late.filter((row) => !known.has(JSON.stringify(row)))];
}
