/** Lists, opens, searches and changes past sessions for the pages. */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { isRecord, textOf } from "../../../common/records.ts";
import { type StoredEvent, withoutModelTrace } from "../../../common/sessions/sessionEvent.ts";
import type { FileRewindResult, HookProvenance } from "../../../common/sessions/sessionRecords.ts";
import type { KnownHooks } from "../../automation/hooks/knownHooks.ts";
import { brokenTurnAnswer } from "../../core/sessions/brokenTurn.ts";
import { assertSessionId, isSessionId } from "../../core/sessions/sessionId.ts";
import { clipTitle } from "../../core/sessions/sessionList.ts";
import { searchSessions } from "../../core/sessions/sessionSearch.ts";
import type { RemovedSession, SessionStore } from "../../core/sessions/sessionStore.ts";
import type { FileSnapshotStore } from "../../core/sessions/snapshots/fileSnapshots.ts";
import type { DesktopShell } from "../../platform/desktopShell.ts";
import type { DenialMemory } from "../../turn/approval/denialMemory.ts";
import type { ChatState } from "../../turn/runners/chatSession.ts";
import type { ChatTurnRunner } from "../../turn/runners/chatTurnRunner.ts";
import { describeTurnError } from "../../turn/state/turnErrorText.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import type { Program } from "../process/programFrame.ts";
import type { SessionEvents } from "./sessionEvents.ts";
import { chooseExportPath, writeTrajectoryExport } from "./trajectoryExport.ts";
import { buildTurnDebug } from "./turnDebug.ts";

/**
 * Upper limit for the name of a trigger draft, which is cut from the session's title or its
 * prompt.
 */
const maxTriggerNameCharacters = 40;

export interface SessionHandlersOptions extends Pick<Program, "shell" | "windows" | "tell"> {
  store: SessionStore;
  snapshots: FileSnapshotStore;
  events: SessionEvents;
  chat: ChatState;
  runner: ChatTurnRunner;
  denials: DenialMemory;
  stopJob(id: string): void;
  /** A session was archived or deleted. */
  onPutAway(sessionId: string): void;
  /**
   * A function, so each request for debug data goes by the setting of that moment.
   */
  traceModel(): boolean;
  hooks?: KnownHooks;
}

/** Puts sessions away for whoever made them, with all that belongs to them. */
export interface SessionRemoval {
  archive(id: string): void;
  remove(id: string): RemovedSession;
}

/**
 * Registers what pages may ask about sessions and returns the removal, so that other callers put a
 * session away by the same steps as the pages do.
 */
export function registerSessionHandlers(
  pages: PageHandlers,
  options: SessionHandlersOptions,
): SessionRemoval {
  const { shell, tell, store, snapshots, events, chat, runner, traceModel } = options;
  // Holds at most one search for each window, by the window's id.
  const sessionSearches = new Map<number, AbortController>();
  // Rows written before this moment come from an earlier run, which is how `completed` tells a
  // turn that broke off from one that still works.
  const startedAt = Date.now();
  // Tells the pages and hands the same rows to the caller, so the page that asked and the others
  // show one state.
  const changedRows = () => {
    const rows = events.sessionListRows();
    tell("sessionsChanged", { sessions: rows });
    return rows;
  };

  // The list waits until the store is ready.
  pages.handle("listSessions", () => store.ready.then(events.sessionListRows));
  pages.handle("listArchivedSessions", events.archivedSessionRows);

  pages.handle("searchSessions", async (sender, input) => {
    const controller = new AbortController();
    // A new search ends the one that the same window still has running.
    sessionSearches.get(sender.windowId)?.abort();
    sessionSearches.set(sender.windowId, controller);
    try {
      return await searchSessions(isRecord(input) ? input : {}, {
        sessions: events.sessionListRows,
        transcriptPath: (id) => store.transcriptPath(id),
        signal: controller.signal,
        // A batch may still arrive after the search was given up; it is dropped, so old hits don't
        // mix with those of the next search.
        onBatch(batch) {
          const window = shell.windows.ofSender(sender);
          if (!controller.signal.aborted) tell("sessionSearchResults", batch, window);
        },
      });
    } finally {
      // When a second search has taken the place of this one, the map holds the second controller,
      // and it must stay there to be cancelled later.
      if (sessionSearches.get(sender.windowId) === controller) sessionSearches.delete(sender.windowId);
    }
  });
  // Only aborts; the search removes its own entry as it ends. Without a running search the answer
  // is the same.
  pages.handle("cancelSessionSearch", (sender) => {
    sessionSearches.get(sender.windowId)?.abort();
    return { ok: true } as const;
  });

  /** The rows of a session; a turn that the end of an earlier run broke off gets its last word now. */
  function completed(id: string, rows: StoredEvent[]): StoredEvent[] {
    // Written as a negation for the sake of missing times: an empty string parses to NaN, the
    // comparison is false, and the rows go back unchanged. So do those whose last row is from this
    // run.
    if (!(Date.parse(rows.at(-1)?.ts ?? "") < startedAt)) return rows;
    const answer = brokenTurnAnswer(rows);
    if (!answer) return rows;
    try {
      return [...rows, store.append(id, answer)];
    } catch {
      // The answer is shown even if it can't be stored. The last stored row stays old, so the next
      // opening tries again.
      return [...rows, answer];
    }
  }

  // Without `upTo` the whole session is read. A number asks for an earlier part, and another
  // truthy value such as true for a part without that bound.
  pages.handle("loadSession", async (_, id, upTo) => {
    // Taken before the first wait, so it tells how things stood when the page asked.
    const live = chat.currentSession?.id === id && chat.currentSession.busy;
    const before = typeof upTo === "number" ? upTo : undefined;
    // Also where nothing is kept of the chat: it would be marked as unread for ever.
    if (before === undefined) options.hooks?.markViewed(id);
    try {
      const { rows: stored, start } = upTo
        ? await store.readPart(id, before)
        : { rows: await store.read(id), start: 0 };
      // With a start of 40 the page gets `earlier: 40` and can ask for what lies before; with 0
      // the field is missing, as there is nothing more.
      const earlier = start > 0 ? { earlier: start } : {};
      // An earlier part ends here: it doesn't contain the session's last row, so it is neither
      // completed nor marked as viewed.
      if (before) return { id, live, events: shownRows(stored), ...earlier, hookProvenance: null };
      const rows = completed(id, stored);
      try {
        store.markViewed(id);
      } catch {
        // It only stays marked as unread.
      }
      // The first row tells of a hook, and the last turns may come without it.
      const first = start > 0 ? store.firstRows(id).first : null;
      // The first row is added for this lookup alone. It isn't among the events, since the page
      // would then show it out of place.
      const hookProvenance = openedHookRun(first ? [first, ...rows] : rows, options.hooks);
      return { id, live, events: shownRows(rows), ...earlier, hookProvenance };
    } catch (error) {
      // The failure goes back as an event, so the page shows it where the chat would be.
      const text = `This session could not be opened: ${describeTurnError(error)}`;
      // Either an object or false, and spreading false adds no field. Only a missing file counts
      // as gone; other errors may pass.
      const isGone = (error as NodeJS.ErrnoException).code === "ENOENT" && ({ isGone: true } as const);
      return { id, live: false, events: [{ type: "error", text }], hookProvenance: null, ...isGone };
    }
  });

  pages.handle("markViewed", (_, id) => {
    options.hooks?.markViewed(id);
    store.markViewed(id);
  });

  pages.handle("rewindFileChanges", async (_, { id, turnId }): Promise<FileRewindResult> => {
    // The id is checked before the snapshots are asked for it, and goes back as it came.
    if (!isSessionId(id)) return { ok: false, sessionId: id, turnId, files: [], error: "not-found" };
    const result = await snapshots.rewind(id, textOf(turnId));
    // Where there was nothing to rewind, no row is written. Other failures, such as conflicts, are
    // written with `ok` false.
    if (result.error !== "not-found") {
      const { ok, files, error, conflicts, restored } = result;
      // No session is passed, so a chat that is open also gets this as news for its conversation.
      events.appendEvent(id, {
        type: "file_rewind",
        turnId,
        ok,
        files,
        ...(error && { error }),
        ...(conflicts && { conflicts }),
        ...(restored && { restored }),
      });
    }
    // The ids come last, so the answer names the session and turn that the page asked for.
    return { ...result, sessionId: id, turnId };
  });

  pages.handle("turnDebug", async (_, { id, kind, key }) => {
    let rows: StoredEvent[] = [];
    try {
      rows = await store.read(id);
    } catch {
      // Nothing is found in a session that can't be read.
    }
    return buildTurnDebug(rows, { kind, key, isTraced: traceModel() });
  });

  pages.handle("sessionScreenshot", (_, id) => {
    try {
      return { dataUrl: store.screenshotDataUrl(id) };
    } catch {
      return { dataUrl: null };
    }
  });

  pages.handle("inspectSession", (_, id) => store.trajectory(id));

  pages.handle("exportSessionTrajectory", (_, request) => handleExportSessionTrajectory(options, request));

  pages.handle("renameSession", (_, { id, title }) => {
    store.rename(id, title);
    return events.sessionListRows();
  });

  /** Nothing is saved: the page opens the draft for the user to go over. */
  pages.handle("triggerFromSession", (_, id) => {
    // Refusals are results with a short code, not exceptions.
    const refuse = (error: string) => ({ ok: false, error }) as const;
    try {
      assertSessionId(id);
      const { first, prompt } = store.firstRows(id);
      if (!first) return refuse("unknown-session");
      const text = textOf(prompt?.text);
      if (!text.trim()) return refuse("no-prompt");
      // A session that isn't in the list gives an empty title, and its prompt then names the
      // draft.
      const title = events.sessionListRows().find((row) => row.id === id)?.title ?? "";
      const name = clipTitle((title || text).trim(), maxTriggerNameCharacters);
      return {
        ok: true as const,
        draft: { name, prompt: text, captures: first.screenshot ? ["screenshot"] : [], icon: "" },
      };
    } catch {
      return refuse("unknown-session");
    }
  });

  const removal: SessionRemoval = {
    archive(id) {
      // The turn is stopped first, so that it isn't left working in a session that has been put
      // away.
      if (chat.currentSession?.id === id) runner.stopCurrentTurn();
      store.archive(id);
      options.onPutAway(id);
    },
    // The order matters: what runs is stopped and what is remembered is forgotten before the store
    // removes the session. If the removal throws, `onPutAway` isn't called.
    remove(id) {
      if (chat.currentSession?.id === id) {
        runner.stopCurrentTurn();
        // Cleared before the idle state is told, so that message carries a null id and not the one
        // about to be removed.
        chat.currentSession = null;
        // The end of a turn is only told for the current chat.
        events.broadcastBusy("idle");
      }
      // The current chat was dealt with above, so this is for a task that runs in the session
      // beside the chat.
      options.stopJob(id);
      chat.choices.forget(id);
      options.denials.forget(id);
      const deletion = store.remove(id);
      options.onPutAway(id);
      return deletion;
    },
  };

  pages.handle("archiveSession", (_, id) => {
    removal.archive(id);
    return changedRows();
  });
  pages.handle("unarchiveSession", (_, id) => {
    store.unarchive(id);
    // The hook's run is restored before the lists are built, so that both show it.
    options.hooks?.hookStore.restoreInvocation(id);
    return { sessions: changedRows(), archived: events.archivedSessionRows() };
  });

  pages.handle("deleteSession", (_, id) => {
    // Only an archived session may be deleted. The id is tested first, so `metadata` isn't called
    // with one that is malformed. A refusal still brings both lists, which lets the page correct
    // what it shows.
    if (!isSessionId(id) || store.metadata(id).archived !== true) {
      const sessions = events.sessionListRows();
      return { ok: false, error: "not-archived", sessions, archived: events.archivedSessionRows() };
    }
    const deletion = removal.remove(id);
    return { ok: true, deletion, sessions: changedRows(), archived: events.archivedSessionRows() };
  });
  return removal;
}

/**
 * A row that is nothing but model trace becomes an empty list here and so drops out.
 */
function shownRows(rows: readonly StoredEvent[]): StoredEvent[] {
  return rows.flatMap((row) => withoutModelTrace(row) ?? []);
}

/** The hook that began a session. */
function openedHookRun(rows: readonly StoredEvent[], hooks?: KnownHooks): HookProvenance | null {
  // Only the row that starts a session counts; a hook id on another row doesn't make it a hook's
  // session.
  const row = rows.find(({ type, hookId }) => type === "session_started" && hookId);
  if (!row) return null;
  const hookId = textOf(row.hookId);
  const hook = hooks?.hookStore.get(hookId);
  // The stored name comes first, so a hook renamed since keeps the name it ran under; then its
  // present name, then "Hook". A hook that the store doesn't know isn't called deleted.
  return {
    hookId,
    name: textOf(row.hookName) || hook?.name || "Hook",
    ...(row.hookRevision !== undefined && { revision: String(row.hookRevision) }),
    occurredAt: textOf(row.hookOccurredAt) || textOf(row.ts),
    deleted: hook?.status === "deleted",
  };
}

async function handleExportSessionTrajectory(options: SessionHandlersOptions, request: unknown) {
  // The page may send the id alone, which means an export without artifacts.
  const { id, includeArtifacts } = isRecord(request) ? request : { id: request, includeArtifacts: false };
  const filePath = await askExportPath(options, id, includeArtifacts === true);
  // No path means that the user closed the dialog, which is told apart from a failure by
  // `canceled`.
  return filePath
    ? exportTrajectory(options, { id, filePath, includeArtifacts })
    : ({ ok: false, canceled: true } as const);
}

async function askExportPath(
  { shell, windows }: SessionHandlersOptions,
  id: unknown,
  bundle: boolean,
): Promise<string | null> {
  // The id becomes part of the suggested file name, so it must have the right form first.
  assertSessionId(id);
  const documents = shell.app.folder("documents");
  // The dialog belongs to the chat window if there is one, else to the focused window, else to
  // none.
  const parent = windows.get("chat") ?? shell.windows.focusedWindow() ?? undefined;
  return shell.dialogs.saveFile(
    bundle
      ? {
          title: "Export trajectory bundle directory",
          suggested: join(documents, `morvane-trajectory-${id}.bundle`),
        }
      : {
          title: "Export trajectory incident report",
          suggested: join(documents, `morvane-trajectory-${id}.json`),
          filters: [{ name: "JSON incident report", extensions: ["json"] }],
        },
    parent,
  );
}

/** Without a path it goes to a folder of its own in the user's documents. */
export async function exportTrajectory(
  { shell, store }: { shell: Pick<DesktopShell, "app">; store: SessionStore },
  request: { id: unknown; filePath?: string; includeArtifacts?: unknown },
) {
  const { id: sessionId } = request;
  assertSessionId(sessionId);
  // Asked before a destination is chosen, so nothing is made for a session without a transcript.
  if (!store.transcriptPath(sessionId)) throw new Error("Nothing is stored of this session.");
  // Only true itself counts, as the request may hold a value of another type, such as "yes" or 1.
  const includeArtifacts = request.includeArtifacts === true;
  const documents = shell.app.folder("documents");
  const filePath =
    request.filePath ??
    (await chooseExportPath(documents, sessionId, { bundle: includeArtifacts, uuid: randomUUID }));
  const { trusted, integrity } = await store.readTrace(sessionId);
  const result = await writeTrajectoryExport({
    events: trusted,
    integrity,
    sessionId,
    filePath,
    screenshotPath: store.screenshotPath(sessionId),
    artifactRoot: store.sessionDirectory(sessionId),
    includeArtifacts,
  });
  // The path goes back too, since a caller that gave none can't know where the export went.
  return { ...result, destination: filePath };
}
