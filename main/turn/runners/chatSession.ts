/** The chat that the user is in and those that they left, as long as the program runs. */
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { WorkingFolder } from "../../../common/sessions/workingFolder.ts";
import type { SessionStore } from "../../core/sessions/sessionStore.ts";
import type { Instincts } from "../../tools/registry/toolRanking.ts";
import { type ChatChoices, type ChatChoicesOptions, createChatChoices } from "./chatChoices.ts";
import type { MemorySignature } from "./turnMemory.ts";

export type FeedbackRoute = "task" | "form" | "offer";

export interface ChatSession {
  readonly id: string;
  /** What every turn of the session continues. */
  readonly messages: ChatMessage[];
  /** What happened between the turns; the model hears it before the next prompt. */
  readonly news: ChatMessage[];
  readonly context: DesktopContext;
  /** A turn runs. */
  busy: boolean;
  /** The user stopped that turn. */
  stopped: boolean;
  controller: AbortController;
  autoApproveReads: boolean;
  allowlist: string[];
  /** The hook that began the session. */
  origin: unknown;
  unattended: boolean;
  feedbackRoute: FeedbackRoute;
  voice: boolean;
  signature: MemorySignature | null;
  /** The task is still to come: what was found out for a greeting says nothing of it. */
  hasOnlyGreeted: boolean;
  /**
   * By what the tools are ordered, as long as the chat is open: in another order the model service would have to read all
   * of it again. Missing until there was a turn.
   */
  instincts?: Instincts | null;
  workingDirectory: WorkingFolder | null;
  /** Paths that the current prompt names. */
  namedPlaces: string[];
}

export interface ChatState {
  /** When another one takes its place, this is kept with all that the agent read in it; of a private one nothing is. */
  currentSession: ChatSession | null;
  /** The current chat, or one of the last that were left; null for one that isn't stored any more. */
  known(id: string): ChatSession | null;
  readonly choices: ChatChoices;
}

export interface ChatStateOptions extends ChatChoicesOptions {
  sessions: ChatChoicesOptions["sessions"] & Pick<SessionStore, "transcriptPath" | "endPrivate">;
}

const maxLeftChats = 5;

export function createChatState(options: ChatStateOptions): ChatState {
  let current: ChatSession | null = null;
  /** The last one first. */
  let left: ChatSession[] = [];
  const isStored = ({ id }: ChatSession) => options.sessions.transcriptPath(id) !== null;
  return {
    get currentSession() {
      return current;
    },
    set currentSession(next) {
      const others = [...(current ? [current] : []), ...left].filter(({ id }) => id !== next?.id);
      for (const { id } of others) options.sessions.endPrivate(id);
      left = others.filter(isStored).slice(0, maxLeftChats);
      current = next;
    },
    known(id) {
      if (id === current?.id) return current;
      return left.find((chat) => chat.id === id && isStored(chat)) ?? null;
    },
    choices: createChatChoices(options),
  };
}

export function createChatSession(
  fields: Pick<ChatSession, "id" | "context"> & Partial<ChatSession>,
): ChatSession {
  return {
    messages: [],
    news: [],
    busy: false,
    stopped: false,
    controller: new AbortController(),
    autoApproveReads: false,
    allowlist: [],
    origin: null,
    unattended: false,
    feedbackRoute: "task",
    voice: false,
    signature: null,
    hasOnlyGreeted: false,
    workingDirectory: null,
    namedPlaces: [],
    ...fields,
  };
}
