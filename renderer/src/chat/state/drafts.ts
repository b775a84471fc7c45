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
  /** What a trigger has prepared, wherever it waits, is void, or from now on a text like any other. */
  endPrefill(key: string, options: { keepsText: boolean }): void;
}

interface Draft {
  text: string;
  images: ComposerImage[];
}

export function createDrafts(
  { store, leaveComposer }: RootContext,
  changeDraft: (text: string) => void,
): Drafts {
  const kept = new Map<string | null, Draft>();
  /** What a trigger has prepared waits apart from what the user has written for a new chat. */
  const placeOf = (id: string | null) => id ?? store.get().activePrefillKey;

  function take(place: string | null): Draft {
    const draft = kept.get(place);
    kept.delete(place);
    return draft ?? { text: "", images: [] };
  }
  function keep(place: string | null, draft: Draft): void {
    if (draft.text.trim() || draft.images.length > 0) kept.set(place, joined(take(place), draft));
  }

  const drafts: Drafts = {
    move(to) {
      if (continuedSession(store.get()) === to) return;
      if (store.get().draftText.trim()) leaveComposer();
      drafts.putAway();
      const { text, images } = take(placeOf(to));
      store.set({ images });
      changeDraft(text);
    },
    putAway() {
      const { draftText: text, images } = store.get();
      keep(placeOf(continuedSession(store.get())), { text, images });
      store.set({ images: [] });
      changeDraft("");
    },
    join(to) {
      // Nothing may be added to what a trigger has prepared.
      if (to === null && store.get().activePrefillKey) return drafts.move(to);
      const draft = take(to);
      if (!draft.text && draft.images.length === 0) return;
      const { draftText, images } = store.get();
      const both = joined(draft, { text: draftText, images });
      store.set({ images: both.images });
      changeDraft(both.text);
    },
    endPrefill(key, { keepsText }) {
      const draft = take(key);
      if (keepsText) keep(null, draft);
    },
  };
  return drafts;
}

function joined(first: Draft, second: Draft): Draft {
  return {
    text: [first.text, second.text].filter((text) => text.trim()).join("\n\n"),
    images: [...first.images, ...second.images],
  };
}
