/** What the user does with the thumbs of one tool call or answer. */
import type { Rating } from "../../../../common/feedback.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";

/** Something that was used goes away: first it fades, then it is gone. */
type Presence = "shown" | "fading" | "gone";

export interface RatingState {
  /** Given here; null when nothing was pressed yet. */
  rating: Rating | null;
  note: string;
  noteSent: boolean;
  isSending: boolean;
  error: string;
  thumbs: Presence;
  /** The thumbs with the note. */
  all: Presence;
}

export interface RatingActions {
  store: Store<RatingState>;
  rate(rating: Rating): Promise<void>;
  /** The user turns to the note, so that nothing may vanish beside it. */
  beginNote(): void;
  writeNote(note: string): void;
  sendNote(): Promise<void>;
  end(): void;
}

const untilFadeMs = 1000;
const fadeMs = 150;

export function createRating(
  send: (rating: Rating, note: string) => Promise<{ ok: boolean }>,
): RatingActions {
  const store = createStore<RatingState>({
    rating: null,
    note: "",
    noteSent: false,
    isSending: false,
    error: "",
    thumbs: "shown",
    all: "shown",
  });
  const timers: Partial<Record<"thumbs" | "all", ReturnType<typeof setTimeout>>> = {};

  function fade(what: "thumbs" | "all"): void {
    clearTimeout(timers[what]);
    timers[what] = setTimeout(() => {
      store.set({ [what]: "fading" });
      timers[what] = setTimeout(() => store.set({ [what]: "gone" }), fadeMs);
    }, untilFadeMs);
  }

  function keepThumbs(): void {
    if (store.get().thumbs === "shown") clearTimeout(timers.thumbs);
  }

  async function submit(rating: Rating, note: string): Promise<boolean> {
    store.set({ isSending: true, error: "" });
    const { ok } = await send(rating, note).catch(() => ({ ok: false }));
    store.set({ isSending: false, error: ok ? "" : "Could not send feedback. Try again." });
    return ok;
  }

  return {
    store,
    async rate(rating) {
      if (store.get().isSending) return;
      clearTimeout(timers.thumbs);
      store.set({ rating, noteSent: false, thumbs: "shown" });
      if (await submit(rating, "")) fade("thumbs");
    },
    beginNote: keepThumbs,
    writeNote(note) {
      keepThumbs();
      store.set({ note });
    },
    async sendNote() {
      const { rating, note, noteSent, isSending } = store.get();
      if (!rating || noteSent || isSending) return;
      keepThumbs();
      if (!(await submit(rating, note.trim()))) return;
      store.set({ noteSent: true });
      fade("all");
    },
    end() {
      clearTimeout(timers.thumbs);
      clearTimeout(timers.all);
    },
  };
}
