/** What was being written when the program itself changed the view: it stays with the chat that it was meant for. */
import { type ComposerImage, continuedSession } from "./chatState.ts";
import type { RootContext } from "./rootContext.ts";

export interface Drafts {
  /** The program shows another chat: its own draft takes the place of what is in the composer. */
  move(to: string | null): void;
  /** What is in the composer is there again in the next new chat. */
  setAside(): void;
  /** The user goes there: what they write goes along, behind what was kept there. */
  join(to: string | null): void;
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

  return {
    move(to) {
      const { draftText: text, images } = store.get();
      const from = continuedSession(store.get());
      if (from === to) return;
      if (text.trim() || images.length > 0) kept.set(from, { text, images });
      if (text.trim()) leaveComposer();
      const draft = take(to);
      store.set({ images: draft.images });
      changeDraft(draft.text);
    },
    setAside() {
      const { draftText: text, images } = store.get();
      if (text.trim() || images.length > 0) kept.set(null, { text, images });
      store.set({ images: [] });
      changeDraft("");
    },
    join(to) {
      const draft = take(to);
      if (!draft.text && draft.images.length === 0) return;
      const { draftText, images } = store.get();
      store.set({ images: [...draft.images, ...images] });
      changeDraft([draft.text, draftText].filter((text) => text.trim()).join("\n\n"));
    },
  };
}
