/** The one chat that the user is in, as long as the program runs. */
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { WorkingFolder } from "../../../common/sessions/workingFolder.ts";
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
  workingDirectory: WorkingFolder | null;
  /** Paths that the current prompt names. */
  namedPlaces: string[];
}

export interface ChatState {
  currentSession: ChatSession | null;
  readonly choices: ChatChoices;
}

export function createChatState(options: ChatChoicesOptions): ChatState {
  return { currentSession: null, choices: createChatChoices(options) };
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
    workingDirectory: null,
    namedPlaces: [],
    ...fields,
  };
}
