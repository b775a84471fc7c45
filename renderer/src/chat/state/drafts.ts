/** What was being written when the program itself changed the view: it stays with the chat that it was meant for. */
import { type ComposerImage, continuedSession } from "./chatState.ts";
import type { RootContext } from "./rootContext.ts";

export interface Drafts {
  /** The program shows another chat: its own draft takes the place of what is in the composer. */
  move(to: string | null): void;
  /** The composer is wanted for something else: its draft is there again the next time that its chat is shown. */
  putAway(): void;
  /** The user goes there: what they write goes along, behind what was kept there. */
  join(to: string | null): void;
  /** What was kept there is void. */
  drop(id: string | null): void;
}

export function createDrafts(
  { store, leaveComposer }: RootContext,
  changeDraft: (text: string) => void,
): Drafts {
  const kept = new Map<string | null, { text: string; images: ComposerImage[] }>();

  const take = (id: string | null) => {
    const draft = kept.get(id);
    kept.delete(id);
    return draft ?? { text: "", images: [] };
  };

  const drafts: Drafts = {
    move(to) {
      if (continuedSession(store.get()) === to) return;
      if (store.get().draftText.trim()) leaveComposer();
      drafts.putAway();
      const { text, images } = take(to);
      store.set({ images });
      changeDraft(text);
    },
    putAway() {
      const { draftText: text, images } = store.get();
      if (text.trim() || images.length > 0) kept.set(continuedSession(store.get()), { text, images });
      store.set({ images: [] });
      changeDraft("");
    },
    join(to) {
      // Nothing may be added to what a trigger has prepared.
      if (to === null && store.get().activePrefillKey) return drafts.move(to);
      const draft = take(to);
      if (!draft.text && draft.images.length === 0) return;
      const { draftText, images } = store.get();
      store.set({ images: [...draft.images, ...images] });
      changeDraft([draft.text, draftText].filter((text) => text.trim()).join("\n\n"));
    },
    drop: (id) => void kept.delete(id),
  };
  return drafts;
}
