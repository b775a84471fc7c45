/** Which chat the window shows. */

import type { SessionEventMessage } from "../../../../common/pages/pageRecords.ts";
import { errorText } from "../../../../common/records.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { oneAtATime } from "../../../shared/state/oneAtATime.ts";
import type { SettingsPageId } from "../settings/model/settingsNav.ts";
import { beginsTurn, continuedSession, draftOf, newChat, newChatText, startText } from "./chatState.ts";
import type { ComposerEnvironment } from "./composerEnvironment.ts";
import { type Drafts, joined } from "./drafts.ts";
import type { RootContext } from "./rootContext.ts";

export interface Navigation {
  showSession(id: string): Promise<void>;
  /** Shows a chat that wants something. */
  bringUp(id: string): Promise<void>;
  /** The same, unless the user is writing: the rest of their sentence would go to the other chat. */
  offer(id: string): Promise<void>;
  /** Puts the turns before the first rows that are shown above them, when there are any. */
  readEarlier(): Promise<void>;
  /** Shows the current chat's rows as they come. */
  followConversation(): () => void;
  startNewChat(): Promise<void>;
  newChatInProject(folder: string): Promise<void>;
  goHome(): void;
  /** Shows the runs of a hook in place of a conversation. */
  showHookActivity(hookId: string): void;
  /** At a page, or at one of the tools or hooks on it. */
  openSettingsAt(page?: SettingsPageId, item?: string): void;
  closeSettings(): void;
}

export function createNavigation(
  context: RootContext,
  environment: ComposerEnvironment,
  { adoptDraft, changeDraft }: Pick<Drafts, "adoptDraft" | "changeDraft">,
): Navigation {
  const { api, store, focusComposer } = context;
  /** A chat that was opened meanwhile makes the answer for this one void. */
  let opening = 0;
  const isWriting = () => context.isComposerFocused() && draftOf(store.get()).text.trim() !== "";

  function onEvent({ sessionId, event, foreground }: SessionEventMessage): void {
    const isAside = event.type === "file_rewind" || event.type.startsWith("trace_");
    const isForeground = foreground === true && !isAside;
    const { shownSession, events } = store.get();
    if (isForeground && context.foreground.id !== sessionId) {
      context.foreground = { id: sessionId, rows: sessionId === shownSession ? [...events] : [] };
    }
    const { id, rows } = context.foreground;
    if (id === sessionId) rows.push(event);
    if (sessionId === shownSession) {
      store.set({ events: [...events, event], ...(isForeground && { foregroundSession: sessionId }) });
      return;
    }
    // Somebody else's task for the user, spoken or from another device, isn't the window's current chat.
    const isAsked = event.type === "user_prompt" && !event.unattended && foreground === undefined;
    if (isAsked && !store.get().runningJobs.has(sessionId)) void navigation.offer(sessionId);
    if (!isForeground) return;
    store.set({ foregroundSession: sessionId });
    if (!beginsTurn(event) || context.sentAside === sessionId) return;
    // A new chat is shown when it begins, or not: the prompt that it begins with changes nothing.
    if (event.type === "user_prompt" && rows.length === 2 && isWhole(rows)) return;
    const { nextChat } = context;
    context.nextChat = null;
    if (nextChat === "unasked" && isWriting()) return;
    if (nextChat === "takesDraft") adoptDraft(sessionId);
    if (!isWhole(rows)) {
      // A resumed chat, or one that isn't kept: the window hasn't seen how it began.
      void navigation.bringUp(sessionId);
      return;
    }
    store.set({
      shownSession: sessionId,
      view: "session",
      hookActivityId: null,
      composeNew: false,
      events: rows.slice(),
      hookProvenance: null,
    });
  }

  async function open(id: string): Promise<void> {
    const turn = ++opening;
    const isOther = store.get().shownSession !== id;
    const atFirst = id === context.foreground.id ? context.foreground.rows.slice() : [];
    store.set({
      shownSession: id,
      view: "session",
      hookActivityId: null,
      composeNew: false,
      // Rows that came above the others meanwhile would be taken for new ones.
      earlier: null,
      // No words flash up in the moment until the rows are there.
      ...(isOther && { events: atFirst, emptyText: "", draftFolder: null }),
    });
    const known = store.get().events.length;
    try {
      const { events, live, earlier, hookProvenance } = await api.loadSession(id, "end");
      if (turn !== opening || store.get().shownSession !== id) return;
      const { foreground } = context;
      // A private chat isn't stored: what the window saw of it is all there is.
      const seen = id === foreground.id ? foreground.rows : [];
      const isLong = earlier !== undefined && !isWhole(seen);
      const told = isLong || events.length >= seen.length ? events : seen;
      const rows = withLateRows(told, store.get().events.slice(known));
      if (id === foreground.id) foreground.rows = rows.slice();
      store.set(({ sessions }) => ({
        events: rows,
        earlier: isLong ? { id, end: earlier } : null,
        emptyText: startText,
        hookProvenance,
        sessions: sessions.map((row) => (row.id === id && row.unread ? { ...row, unread: false } : row)),
        ...(live && { foregroundSession: id }),
      }));
    } catch (error) {
      if (turn !== opening || store.get().shownSession !== id) return;
      const text = `This session could not be opened: ${errorText(error)}`;
      store.set({ events: [{ type: "error", text }], hookProvenance: null });
    }
  }

  const navigation: Navigation = {
    async showSession(id) {
      navigation.closeSettings();
      context.dropTriggerOpener({ onlyUntouched: true });
      const opened = open(id);
      focusComposer();
      await opened;
    },
    async bringUp(id) {
      const { view, shownSession } = store.get();
      if (view === "session" && id === shownSession) return;
      await open(id);
    },
    async offer(id) {
      if (!isWriting()) await navigation.bringUp(id);
    },
    readEarlier: oneAtATime(async () => {
      const { earlier: known, shownSession: id } = store.get();
      if (!known || known.id !== id) return;
      const { events: rows, earlier: end } = await api.loadSession(id, known.end);
      // It was opened anew, or left.
      if (store.get().earlier !== known) return;
      const earlier = end === undefined ? null : { id, end };
      store.set(({ events }) => ({ events: [...rows, ...events], earlier }));
      const { foreground } = context;
      if (id === foreground.id) foreground.rows = [...rows, ...foreground.rows];
    }),
    followConversation() {
      const ends = [
        api.onEvent(onEvent),
        api.onNewChat(() => void navigation.startNewChat()),
        api.onUnaskedChat(() => {
          context.nextChat = "unasked";
        }),
        api.onComposerLine(({ text, sessionId }) => {
          if (sessionId) void navigation.bringUp(sessionId);
          else if (continuedSession(store.get())) navigation.goHome();
          changeDraft((draft) => joined(draft, { text, images: [] }), sessionId ?? newChat);
          focusComposer();
        }),
        api.onSuggestions(({ suggestions }) => store.set({ suggestions })),
        api.onShowSettings(() => navigation.openSettingsAt()),
        api.onShowTools(() => navigation.openSettingsAt("tools:installed")),
      ];
      // What was told while the page was loading.
      api.suggestionFeed().then(
        (feed) => store.set({ suggestions: (feed ?? []).filter(({ source }) => source === "speculation") }),
        () => {},
      );
      return () => {
        for (const end of ends) end();
      };
    },
    async startNewChat() {
      opening++;
      navigation.closeSettings();
      context.dropTriggerOpener();
      changeDraft({ error: "" }, newChat);
      store.set({
        composeNew: true,
        shownSession: null,
        hookProvenance: null,
        view: "session",
        hookActivityId: null,
        events: [],
        emptyText: newChatText,
      });
      focusComposer();
      // What waits there was written for the folder that was chosen.
      if (!draftOf(store.get(), newChat).text.trim()) await environment.chooseWorkingDirectory(null);
      await environment.resolveDraftFolder();
    },
    async newChatInProject(folder) {
      const cleared = navigation.startNewChat();
      const turn = opening;
      await cleared;
      if (turn === opening) await environment.chooseWorkingDirectory(folder, { forNextChat: true });
    },
    goHome() {
      opening++;
      navigation.closeSettings();
      context.dropTriggerOpener({ onlyUntouched: true });
      store.set({ view: "home", hookActivityId: null, hookProvenance: null });
      focusComposer();
    },
    showHookActivity(hookActivityId) {
      opening++;
      navigation.closeSettings();
      context.dropTriggerOpener({ onlyUntouched: true });
      store.set({
        view: "session",
        hookActivityId,
        composeNew: true,
        shownSession: null,
        hookProvenance: null,
        events: [],
      });
    },
    // What had popped up would stand over them.
    openSettingsAt: (page = "account", item) =>
      store.set({ settingsOpening: { page, item }, showNotifications: false, showProfileMenu: false }),
    closeSettings: () => store.set({ settingsOpening: null }),
  };
  return navigation;
}

/** Whether the window has seen how the chat began. */
function isWhole(rows: readonly StoredEvent[]): boolean {
  return rows[0]?.type === "session_started";
}

/** Rows that came while the list was on its way are in it or not: none is lost, none shown twice. */
function withLateRows(told: readonly StoredEvent[], late: readonly StoredEvent[]): StoredEvent[] {
  if (late.length === 0) return [...told];
  const known = new Set(told.slice(-late.length).map(contentOf));
  return [...told, ...late.filter((row) => !known.has(contentOf(row)))];
}

/** A stored row has a seal, the same one as it was told has none yet. */
function contentOf({ traceSeq: _, traceSeal: __, ...row }: StoredEvent): string {
  return JSON.stringify(row);
}
