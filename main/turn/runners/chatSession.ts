/** The one chat that the user is in, as long as the program runs. */
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { WorkingFolder } from "../../../common/sessions/workingFolder.ts";
import { defaultSessionApproval, type SessionApproval } from "../approval/sessionApproval.ts";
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
  sessionApproval: SessionApproval;
  /** The hook that began the session. */
  origin: unknown;
  unattended: boolean;
  /** Chosen for this chat. */
  cwdOverride: string | null;
  modelOverride: string;
  feedbackRoute: FeedbackRoute;
  voice: boolean;
  signature: MemorySignature | null;
  workingDirectory: WorkingFolder | null;
  /** Paths that the current prompt names. */
  namedPlaces: string[];
}

/** The current chat, and what was chosen for the next one before it exists. */
export interface ChatState {
  current: ChatSession | null;
  nextModel: string;
  chosenFolder: string;
  /** Chosen for each chat, also while another one is the current one. */
  chosenFolders: Map<string, string>;
  draftApproval: SessionApproval;
}

export function createChatState(): ChatState {
  return {
    current: null,
    nextModel: "",
    chosenFolder: "",
    chosenFolders: new Map(),
    draftApproval: defaultSessionApproval,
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
    sessionApproval: defaultSessionApproval,
    origin: null,
    unattended: false,
    cwdOverride: null,
    modelOverride: "",
    feedbackRoute: "task",
    voice: false,
    signature: null,
    workingDirectory: null,
    namedPlaces: [],
    ...fields,
  };
}
