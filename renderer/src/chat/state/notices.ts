/** Takes notices away once what they speak of is over. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { Store } from "../../../shared/state/store.ts";
import type { DraftError } from "../../../shared/text/draftErrors.ts";
import { type ChatWindowState, continuedSession } from "./chatState.ts";

export const busyText =
  "Mivo is busy with another task, so this message was not sent. Wait for it to finish, or start a new chat.";

/** Why a trigger's draft isn't sent yet. */
export const draftTexts: Record<DraftError, string> = {
  "input-required": "Add the required one-line input in the Trigger slot before sending.",
  "draft-mismatch": "Keep the Trigger text intact and add your input in its slot, or start a new chat.",
  "token-mismatch": "That Trigger draft expired or was replaced. Pull it again to continue.",
  expired: "That Trigger draft expired or was replaced. Pull it again to continue.",
};

export function followNotices(api: PageApi, store: Store<ChatWindowState>): () => void {
  let chat = continuedSession(store.get());
  let text = store.get().draftText;
  const onStateChange = () => {
    const state = store.get();
    const isOther = continuedSession(state) !== chat;
    // The message that wasn't sent has been given up.
    const isGivenUp = text.trim() !== "" && !state.draftText.trim();
    const isMended = text !== state.draftText && Object.values(draftTexts).includes(state.composerError);
    chat = continuedSession(state);
    text = state.draftText;
    if (isOther) store.set({ composerError: "", imageError: "" });
    else if (isGivenUp || isMended) store.set({ composerError: "" });
  };
  const ends = [
    store.subscribe(onStateChange),
    api.onBusy(({ busy }) => {
      if (!busy && store.get().composerError === busyText) store.set({ composerError: "" });
    }),
  ];
  return () => {
    for (const end of ends) end();
  };
}
