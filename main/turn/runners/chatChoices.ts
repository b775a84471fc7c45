/** What each chat is set to. The next chat has its choices, too, before it exists. */
import type { SessionStore } from "../../core/sessions/sessionStore.ts";
import {
  defaultSessionApproval,
  makeSessionApproval,
  type SessionApproval,
} from "../approval/sessionApproval.ts";
import { attempt } from "../state/attempt.ts";

export interface ChatChoice {
  /** Picked by the user; empty for none. */
  folder: string;
  /** Empty for the program's own choice. */
  model: string;
  approval: SessionApproval;
}

/** A chat is named by its session's id, the next one by null. */
export interface ChatChoices {
  of(id: string | null): ChatChoice;
  set(id: string | null, changes: Partial<ChatChoice>): ChatChoice;
  /** The next chat exists now and takes its choices along. */
  adopt(id: string): void;
  forget(id: string): void;
}

const nothingChosen: ChatChoice = { folder: "", model: "", approval: defaultSessionApproval };

export interface ChatChoicesOptions {
  sessions: Pick<SessionStore, "model" | "setModel" | "folder" | "setFolder">;
  log(text: string): void;
}

/** Folder and model outlive the program: they are kept with the session. */
export function createChatChoices({ sessions, log }: ChatChoicesOptions): ChatChoices {
  const chats = new Map<string, ChatChoice>();
  let next = nothingChosen;
  const of = (id: string | null) =>
    id === null
      ? next
      : (chats.get(id) ?? { ...nothingChosen, folder: sessions.folder(id), model: sessions.model(id) });
  const storeFolder = (id: string, folder: string) =>
    attempt(log, "folder not stored", () => sessions.setFolder(id, folder));

  return {
    of,
    set(id, changes) {
      const before = of(id);
      const choice = { ...before, ...changes };
      if (id === null) {
        next = changes.folder === undefined ? choice : { ...choice, approval: approvalIn(choice) };
        return next;
      }
      chats.set(id, choice);
      if (choice.model !== before.model) {
        attempt(log, "model not stored", () => void sessions.setModel(id, choice.model));
      }
      if (choice.folder !== before.folder) storeFolder(id, choice.folder);
      return choice;
    },
    adopt(id) {
      chats.set(id, next);
      if (next.folder) storeFolder(id, next.folder);
      next = nothingChosen;
    },
    forget: (id) => void chats.delete(id),
  };
}

/** Accepted edits of the next chat are those in its folder. */
function approvalIn({ folder, approval }: ChatChoice): SessionApproval {
  if (approval.mode !== "accept-edits") return approval;
  return folder ? makeSessionApproval("accept-edits", folder) : defaultSessionApproval;
}
