/** What all parts of the chat window's root work with. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import type { Store } from "../../../shared/state/store.ts";
import type { ChatWindowState } from "./chatState.ts";
import type { PageStorage } from "./pageStorage.ts";

export type NarrowWindow = Pick<MediaQueryList, "matches" | "addEventListener" | "removeEventListener">;

export interface RootContext {
  api: PageApi;
  store: Store<ChatWindowState>;
  storage?: PageStorage;
  schedule: (action: () => void, ms: number) => () => void;
  /** The rows of the current chat as they came, also while something else is shown. */
  foreground: { id: string; rows: StoredEvent[] };
  /**
   * The next chat that begins: one that the user has just asked for here, and whose are all words written since for a
   * new chat, or one that another program asked for. Null for any other.
   */
  nextChat: "takesDraft" | "unasked" | null;
  /** The chat that gets a message which has waited for it: the user may be elsewhere by now, and stays there. */
  sentAside: string | null;
  /** The current chat answers what was dictated. */
  voiceTurn: boolean;
  /** A yes/no question. */
  ask: (question: string) => Promise<boolean>;
  /** The user begins anew: what a trigger has put into the composer goes. */
  dropTriggerOpener: () => void;
  focusComposer: () => void;
  isComposerFocused: () => boolean;
  /** Whether the window has no room for the sidebar beside the conversation. */
  narrow?: NarrowWindow;
}
