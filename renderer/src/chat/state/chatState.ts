/** All that the chat window knows. It is lost when the window closes, but for what it keeps in the page's storage. */
import type { NotificationFeed } from "../../../../common/notifications.ts";
import type {
  ApprovalRequest,
  ImageAttachment,
  SessionApprovalView,
  SuggestedIntent,
} from "../../../../common/pages/pageRecords.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import type {
  GitContext,
  HistoryRow,
  HookProvenance,
  SessionModelView,
} from "../../../../common/sessions/sessionRecords.ts";
import type { WorkingFolderView } from "../../../../common/sessions/workingFolder.ts";
import type { CreditBalance } from "../../../../common/settings/consoleAccount.ts";
import type { ToolRow } from "../../../../common/tools/toolRow.ts";
import type { Trigger } from "../../../../common/triggers/trigger.ts";
import type { ApprovalsState } from "../../../shared/slices/approvals.ts";
import type { BusySlice } from "../../../shared/slices/busy.ts";
import type { SettingsState } from "../../../shared/slices/settings.ts";
import type { SettingsOpening } from "../settings/model/settingsNav.ts";
import { latestWorkingFolder, pickWorkingFolder } from "../transcript/model/sessionLabels.ts";
import { growingFilter } from "./growingFilter.ts";
import { noSearch, type SessionSearchState } from "./sessionSearch.ts";

/** An image of the message that is being written. */
export interface ComposerImage extends ImageAttachment {
  id: string;
  name: string;
}

export interface Message {
  text: string;
  images: ComposerImage[];
}

/** A message that waits for the running turn to end. */
export interface QueuedMessage extends Message {
  isDictated?: boolean;
}

/** All that the user has written for one chat, and what became of it so far. */
export interface Draft extends Message {
  queue: readonly QueuedMessage[];
  /** Chosen for a chat that doesn't exist yet; empty for none. */
  folder: string;
  /** Why the message wasn't taken. */
  error: string;
  /** Why an image isn't attached. */
  imageError: string;
}

export interface ChatWindowState extends ApprovalsState, BusySlice, SettingsState {
  /** The session whose conversation is shown. */
  shownSession: string | null;
  /** Sessions of running background tasks. */
  runningJobs: ReadonlySet<string>;
  /** The next message starts a new chat. */
  composeNew: boolean;
  /** Of the shown session. */
  events: readonly StoredEvent[];
  /** Where these begin in the log of a long session, until all of it has been read. */
  earlier: { id: string; end: number } | null;
  hookProvenance: HookProvenance | null;
  view: "home" | "session";
  /** The hook whose runs are shown in place of a conversation. */
  hookActivityId: string | null;
  /** Covers the window with the settings, opened at a page; each opening is another record. */
  settingsOpening: SettingsOpening | null;

  /** All that the agent has. */
  tools: readonly ToolRow[];

  notifications: NotificationFeed;
  showNotifications: boolean;
  showProfileMenu: boolean;
  /** Undefined while it is asked for, null when the console doesn't say. */
  credit: CreditBalance | null | undefined;

  sidebarCollapsed: boolean;
  collapsedGroups: readonly string[];
  sessions: readonly HistoryRow[];
  showSearch: boolean;
  query: string;
  search: SessionSearchState;
  editingId: string | null;
  editingTitle: string;

  emptyText: string;
  /** By the chat that each is meant for; see `draftPlace`. */
  drafts: ReadonlyMap<string, Draft>;
  /** Where the user fills in what a trigger has prepared; marked as soon as the composer can be seen. */
  triggerInputRange: { start: number; end: number } | null;
  /** By it the main process knows what a trigger has prepared in the composer; null when there is nothing of that kind. */
  activePrefillKey: string | null;
  triggers: readonly Trigger[];
  /** What the user may want to ask for in a new chat. */
  suggestions: readonly SuggestedIntent[];
  /** Null while no trigger is edited. */
  triggerEditorDraft: Partial<Trigger> | null;
  draftFolder: WorkingFolderView | null;
  gitContext: GitContext | null;
  sessionModel: SessionModelView | null;
  sessionApproval: SessionApprovalView;
  /** How many the user has sent from here: with each, the conversation goes to its end. */
  promptsSent: number;
}

/** Stands where a conversation has no rows. */
export const startText = "Describe a task below, or press the hotkey anywhere to act on your screen.";

/** The same for a chat that is about to begin. */
export const newChatText = "New chat — describe a task and press ⏎.";

export const askMode: SessionApprovalView = { mode: "default", folder: null };

export const emptyDraft: Draft = { text: "", images: [], queue: [], folder: "", error: "", imageError: "" };

/** Where the draft for a chat stands that doesn't exist yet. */
export const newChat = "";

export type StoredChatState = Pick<
  ChatWindowState,
  "sidebarCollapsed" | "collapsedGroups" | "drafts" | "activePrefillKey"
>;

export function initialChatState(stored: StoredChatState): ChatWindowState {
  return {
    shownSession: null,
    foregroundSession: null,
    busy: false,
    escalation: null,
    runningJobs: new Set(),
    tools: [],
    composeNew: false,
    events: [],
    earlier: null,
    approvals: [],
    hookProvenance: null,
    view: "home",
    hookActivityId: null,
    settingsOpening: null,
    notifications: { notifications: [], unreadCount: 0 },
    showNotifications: false,
    showProfileMenu: false,
    credit: undefined,
    ...stored,
    sessions: [],
    showSearch: false,
    query: "",
    search: noSearch,
    editingId: null,
    editingTitle: "",
    settings: null,
    emptyText: startText,
    triggerInputRange: null,
    triggers: [],
    suggestions: [],
    triggerEditorDraft: null,
    draftFolder: null,
    gitContext: null,
    sessionModel: null,
    sessionApproval: askMode,
    promptsSent: 0,
  };
}

/** The current chat is on screen and works. */
export function isShownTurnRunning(state: ChatWindowState): boolean {
  const { busy, view, shownSession, foregroundSession } = state;
  return busy && view === "session" && shownSession !== null && shownSession === foregroundSession;
}

/** A turn of the shown session runs anywhere. */
export function isShownSessionLive(state: ChatWindowState): boolean {
  const { shownSession, runningJobs } = state;
  return isShownTurnRunning(state) || (shownSession !== null && runningJobs.has(shownSession));
}

export function shownApprovals({
  approvals,
  shownSession,
}: Pick<ChatWindowState, "approvals" | "shownSession">): ApprovalRequest[] {
  return approvals.filter(({ sessionId }) => !sessionId || sessionId === shownSession);
}

/** Calls that wait for the user's word out of sight, in other chats. */
export function approvalsElsewhere(state: ChatWindowState): ApprovalRequest[] {
  const shown = state.view === "session" && state.shownSession ? shownApprovals(state) : [];
  return state.approvals.filter((approval) => !shown.includes(approval));
}

/** Where the next message goes. */
export function submitRoute({
  view,
  composeNew,
  shownSession,
  foregroundSession,
}: ChatWindowState): "new" | "follow-up" | "resume" {
  if (view !== "session" || composeNew || !shownSession) return "new";
  return shownSession === foregroundSession ? "follow-up" : "resume";
}

/** The chat that the next message goes on with, and that the composer's pickers are about; null for a new one. */
export function continuedSession(state: ChatWindowState): string | null {
  return submitRoute(state) === "new" ? null : state.shownSession;
}

/** The chat whose draft is in the composer. What a trigger has prepared stands apart from what the user wrote. */
export function draftPlace(state: ChatWindowState): string {
  return continuedSession(state) ?? state.activePrefillKey ?? newChat;
}

export function draftOf(state: ChatWindowState, place = draftPlace(state)): Draft {
  return state.drafts.get(place) ?? emptyDraft;
}

const foldersIn = growingFilter(({ type }: StoredEvent) => type === "working_directory");
/** The same record until the conversation goes on in another folder. */
const sessionFolders = new WeakMap<object, WorkingFolderView | null>();

/** Where the next message runs. */
export function pickedFolder(state: ChatWindowState): WorkingFolderView | null {
  const { events, draftFolder } = state;
  // What the user has just chosen is shown before they write on.
  if (draftFolder?.source === "chosen" || !continuedSession(state)) return draftFolder;
  const stated = foldersIn(events);
  const known = sessionFolders.get(stated);
  const folder = known === undefined ? latestWorkingFolder(stated) : known;
  sessionFolders.set(stated, folder);
  return pickWorkingFolder(draftFolder, folder, draftOf(state).text);
}

/** Only these rows of another chat bring that chat into view. */
export function beginsTurn({ type }: { type: string }): boolean {
  return type === "session_started" || type === "user_prompt";
}
