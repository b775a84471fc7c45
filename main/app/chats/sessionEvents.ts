/** Writes what happens in sessions and shows it at once. */
import type { BusyState, TurnState } from "../../../common/pages/pageRecords.ts";
import { errorText, textOf } from "../../../common/records.ts";
import { withoutModelTrace } from "../../../common/sessions/sessionEvent.ts";
import type { HistoryRow, SessionListRow } from "../../../common/sessions/sessionRecords.ts";
import type { KnownHooks } from "../../automation/hooks/knownHooks.ts";
import { conversationFromLog } from "../../core/sessions/conversation.ts";
import { mergeSessionLists } from "../../core/sessions/sessionList.ts";
import type { SessionStore } from "../../core/sessions/sessionStore.ts";
import type { ChatState } from "../../turn/runners/chatSession.ts";
import type { NewSession, TurnServices } from "../../turn/runners/turnServices.ts";
import { attempt } from "../../turn/state/attempt.ts";
import type { Tell } from "../process/pageWindows.ts";
import type { WriteLog } from "../process/programLog.ts";

/**
 * `chat` and `backgroundTasks` are read anew at each call, so they must be the live objects that
 * the turns change, not copies.
 */
export interface SessionEventsOptions {
  store: SessionStore;
  chat: ChatState;
  tell: Tell;
  /** Sessions in which tasks run beside the chat. */
  backgroundTasks: ReadonlyMap<string, unknown>;
  log: WriteLog;
  hooks?: KnownHooks;
}

/**
 * `Required` lets callers here use the three methods without asking whether they exist.
 */
export interface SessionEvents
  extends Required<Pick<TurnServices, "appendEvent" | "createSession" | "beginTurn">> {
  broadcastBusy(state: TurnState, escalation?: BusyState["escalation"]): void;
  /**
   * The set is made anew for each call, so a caller may change it without touching what is tracked
   * here.
   */
  workingIds(): Set<string>;
  /** With a row for all runs of each hook. */
  sessionListRows(): HistoryRow[];
  archivedSessionRows(): SessionListRow[];
}

export function createSessionEvents({
  store,
  chat,
  tell,
  backgroundTasks,
  log,
  hooks,
}: SessionEventsOptions): SessionEvents {
  /** Sessions in which a turn runs, whoever asked for it. */
  const turns = new Set<string>();
  /** Those of which pages are told in other ways. */
  const announcedIds = () => {
    // The ids are copied into a new set, so the chat's id can join them without getting into the
    // map of tasks.
    const ids = new Set([...backgroundTasks.keys(), ...(hooks?.hookStore.workingSessionIds() ?? [])]);
    // A current chat that is idle isn't working and stays out.
    if (chat.currentSession?.busy) ids.add(chat.currentSession.id);
    return ids;
  };
  const workingIds = () => new Set([...announcedIds(), ...turns]);
  // Hook runs are left out of the store's list because they come in through `historyRows`;
  // otherwise they would be there twice.
  const sessionListRows = () =>
    mergeSessionLists(
      store.list(workingIds(), { includeHookInvocations: false }),
      () => hooks?.hookViews.historyRows() ?? [],
    );
  // Pages get a new list only for a turn they would not hear of otherwise, such as one that
  // another device began. For the busy current chat this stays silent.
  const tellWorking = (sessionId: string) => {
    if (!announcedIds().has(sessionId)) tell("sessionsChanged", { sessions: sessionListRows() });
  };

  function announceSessionStarted(sessionId: string): void {
    const event = store.startedEvent(sessionId);
    if (event) tell("event", { sessionId, event, foreground: true });
  }

  return {
    // Takes the event to the chat's news, then to the store, then to the pages. `session` is given
    // only by the chat's own turns.
    appendEvent(sessionId, event, session) {
      // Its own turns tell the chat themselves; this is another device, or the user who puts files back.
      if (!session) chat.known(sessionId)?.news.push(...conversationFromLog([event], ""));
      // Until the store gives back its row, the event itself stands in, so that pages still get it
      // when storing fails.
      let row = event;
      try {
        row = store.append(sessionId, event);
      } catch (error) {
        // A full disk must not take the answer from the user's eyes.
        log(`morvane-mivo: session row not stored: ${errorText(error)}`);
      }
      // A row that has nothing left without the model trace is stored all the same, but no page
      // hears of it.
      const shown = withoutModelTrace(row);
      if (!shown) return;
      // Without a session this is undefined, and the message then has no `foreground` field at
      // all, which differs from false.
      const foreground = session && { foreground: session === chat.currentSession };
      tell("event", { sessionId, event: shown, ...foreground });
      if (row.type === "error" && sessionId === chat.currentSession?.id) {
        tell("miniError", { text: textOf(row.text) });
      }
    },
    createSession({ capture, context, meta = {}, model, ephemeral, announce = false }: NewSession) {
      const { frontApp = "", windowTitle = "" } = context;
      // `meta` is spread last, so its fields win over those taken from the context. A failure here
      // reaches the caller, as there would be no id to go on with.
      const id = store.create(
        { frontApp, windowTitle, screenshot: capture?.thumbnail ?? "", ...meta },
        { ephemeral },
      );
      // On a full disk, the chat goes on without.
      attempt(log, "picture not stored", () => void (capture?.png && store.saveScreenshot(id, capture.png)));
      attempt(log, "model not stored", () => void (model && store.setModel(id, model)));
      if (announce) announceSessionStarted(id);
      return id;
    },
    broadcastBusy(state, escalation) {
      const { currentSession } = chat;
      // Any state but "idle" counts as busy. With no current chat the id is null, which is how the
      // end of a removed chat's turn is told.
      tell("busy", {
        sessionId: currentSession?.id ?? null,
        busy: state !== "idle",
        state,
        voice: currentSession?.voice === true,
        ...(escalation && { escalation }),
      });
    },
    // Marks the session as taken and returns the function that frees it. The caller must call that
    // however the turn ends, or each later turn in this session is refused.
    beginTurn(sessionId) {
      if (turns.has(sessionId)) {
        throw new Error("Mivo is still working in this chat. Wait for it or stop it first.");
      }
      // Marked before telling, because the rows that are sent take their working state from this
      // set; the end below keeps the same order.
      turns.add(sessionId);
      tellWorking(sessionId);
      return () => {
        turns.delete(sessionId);
        tellWorking(sessionId);
      };
    },
    workingIds,
    sessionListRows,
    // `includeArchived` adds the archived rows to the others, so the rest is filtered out again.
    archivedSessionRows: () =>
      store.list(workingIds(), { includeArchived: true }).filter(({ archived }) => archived),
  };
}
