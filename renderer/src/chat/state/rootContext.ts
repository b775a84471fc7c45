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
   * Who asked for the chat that begins next. "takesDraft": the user, here and just now; what they go on writing for a new
   * chat is meant for this one. "unasked": another program. Null: anybody else.
   */
  nextChat: "takesDraft" | "unasked" | null;
  /** The chat that gets a message which has waited for it: the user may be elsewhere by now, and stays there. */
  sentAside: string | null;
  /** The current chat answers what was dictated. */
  voiceTurn: boolean;
  /** A yes/no question. */
  ask: (question: string) => Promise<boolean>;
  /**
   * The user begins anew or goes elsewhere: what a trigger has put into the composer goes. With `onlyUntouched` it stays
   * as soon as the user has written something into it.
   */
  dropTriggerOpener: (options?: { onlyUntouched?: boolean }) => void;
  focusComposer: () => void;
  isComposerFocused: () => boolean;
  /** Whether the window has no room for the sidebar beside the conversation. */
  narrow?: NarrowWindow;
}
