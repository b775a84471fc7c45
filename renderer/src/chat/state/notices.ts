/** Takes notices away once what they speak of is over. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { Store } from "../../../shared/state/store.ts";
import type { DraftError } from "../../../shared/text/draftErrors.ts";
import { type ChatWindowState, draftOf, draftPlace } from "./chatState.ts";
import type { Drafts } from "./drafts.ts";

/**
 * Keeps the texts shown when a message is refused, and clears them from the drafts once they no
 * longer apply. One listener compares the shown draft before and after a store change; the other
 * waits for work to end and removes the busy text from the drafts that carry it. Both write
 * through changeDraft, and the returned function ends both.
 */
export const busyText =
  "Mivo is busy with another task, so this message was not sent. Wait for it to finish, or stop it first.";

/** Why a trigger's draft isn't sent yet. */
export const draftTexts: Record<DraftError, string> = {
  "input-required": "Add the required one-line input in the Trigger slot before sending.",
  "draft-mismatch": "Keep the Trigger text intact and add your input in its slot, or start a new chat.",
  "token-mismatch": "That Trigger draft expired or was replaced. Pull it again to continue.",
  expired: "That Trigger draft expired or was replaced. Pull it again to continue.",
};

export function followNotices(
  api: PageApi,
  store: Store<ChatWindowState>,
  { changeDraft }: Pick<Drafts, "changeDraft">,
): () => void {
  let before = store.get();
  const onStateChange = () => {
    const state = store.get();
    const place = draftPlace(state);
    const { text, error } = draftOf(state);
    // The earlier draft is read at the place shown now, so moving to another chat doesn't count as
    // an edit.
    const old = draftOf(before, place);
    before = state;
    // An error that arrives together with its text, as when a refused message comes back, has to
    // outlive that same change.
    if (!error || error !== old.error || text === old.text) return;
    // The message that wasn't sent has been given up.
    const isGivenUp = old.text.trim() !== "" && !text.trim();
    // With busyText, "Hi" edited to "Hi!" keeps the notice and emptying it clears it; a text from
    // draftTexts goes at the first edit.
    if (isGivenUp || Object.values(draftTexts).includes(error)) changeDraft({ error: "" });
  };
  const ends = [
    store.subscribe(onStateChange),
    api.onBusy(({ busy }) => {
      if (busy) return;
      for (const [place, { error }] of store.get().drafts) {
        if (error === busyText) changeDraft({ error: "" }, place);
      }
    }),
  ];
  return () => {
    for (const end of ends) end();
  };
}
