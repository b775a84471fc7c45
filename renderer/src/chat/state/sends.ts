/** Hands messages to the main process. What isn't taken stays in the composer. */
import { isDraftError } from "../../../shared/text/draftErrors.ts";
import {
  type ComposerImage,
  continuedSession,
  isShownTurnRunning,
  type QueuedMessage,
  submitRoute,
} from "./chatState.ts";
import { busyText, draftTexts } from "./notices.ts";
import type { RootContext } from "./rootContext.ts";

interface NewChat {
  /** Of the trigger's draft that it begins with. */
  key?: string | undefined;
  /** The place that it is about. */
  destination?: string | undefined;
}

export interface Sends {
  /** Sends what waits when the turn before it has ended. */
  followTurns(): () => void;
  /** Each answers whether the text was taken. */
  submitPrompt(images?: ComposerImage[]): Promise<boolean>;
  /** The same for what was dictated: its answer may be read aloud. */
  submitVoicePrompt(images?: ComposerImage[]): Promise<boolean>;
  runInBackground(images?: ComposerImage[]): Promise<boolean>;
  pickReading(text: string): void;
  /** Begins a chat with a text that the user didn't type. */
  startTask(text: string, destination?: string): Promise<boolean>;
  /** Puts waiting messages back into the composer. */
  dropQueue(): void;
}

const refusalText = (error: string) => (isDraftError(error) ? draftTexts[error] : error);

const retryText = "Mivo could not send this message. The images are still attached so you can retry.";

export function createSends(context: RootContext, changeDraft: (text: string) => void): Sends {
  const { api, store } = context;

  /** Begins a chat in this window. */
  async function startChat(text: string, images: ComposerImage[] = [], { key, destination }: NewChat = {}) {
    context.awaitsOwnChat = true;
    const answer = await api.startChat(text, destination, key, images).catch((error) => {
      context.awaitsOwnChat = false;
      throw error;
    });
    if (!answer.ok) context.awaitsOwnChat = false;
    return answer;
  }

  /** Of the trigger's draft that is in the composer. */
  function draftKey(): string | undefined {
    const state = store.get();
    return continuedSession(state) === null ? (state.activePrefillKey ?? undefined) : undefined;
  }

  /** A trigger's text is compared to what it was, and goes as it stands. */
  function textToSend(): string {
    const { draftText } = store.get();
    return draftKey() && draftText.trim() ? draftText : draftText.trim();
  }

  /** Gives a refused text back, before whatever was typed meanwhile. */
  function refuse(text: string, composerError: string): false {
    changeDraft(paragraphs([text, store.get().draftText]));
    store.set({ composerError });
    return false;
  }

  async function startTask(text: string, images: ComposerImage[], more: NewChat): Promise<boolean> {
    const answer = await startChat(text, images, more);
    if (!answer.ok) return refuse(text, refusalText(answer.error));
    store.set({ composeNew: false });
    return true;
  }

  async function send(text: string, images: ComposerImage[]): Promise<boolean> {
    const state = store.get();
    const id = state.shownSession ?? "";
    try {
      switch (submitRoute(state)) {
        case "follow-up":
          return (await api.followUp(text, id, images)) !== false || refuse(text, retryText);
        case "resume":
          return (await api.followUpSession(id, text, images)) === true || refuse(text, busyText);
        case "new":
          return await startTask(text, images, { key: draftKey() });
      }
    } catch {
      return refuse(text, retryText);
    }
  }

  function enqueue(message: QueuedMessage): void {
    store.set(({ queue }) => ({ queue: [...queue, message] }));
  }

  function dropQueue(): void {
    const { queue, draftText, images } = store.get();
    if (queue.length === 0) return;
    store.set({ queue: [], images: [...images, ...queue.flatMap((message) => message.images)] });
    changeDraft(paragraphs([draftText, ...queue.map(({ text }) => text)]));
  }

  async function submit(images: ComposerImage[], isDictated: boolean): Promise<boolean> {
    const text = textToSend();
    if (!text) return false;
    store.set({ composerError: "" });
    changeDraft("");
    if (isShownTurnRunning(store.get())) {
      enqueue({ text, images, isDictated });
      return true;
    }
    store.set(({ promptsSent }) => ({ promptsSent: promptsSent + 1 }));
    context.voiceTurn = isDictated;
    const isTaken = await send(text, images);
    if (!isTaken) context.voiceTurn = false;
    return isTaken;
  }

  return {
    submitPrompt: (images = []) => submit(images, false),
    submitVoicePrompt: (images = []) => submit(images, true),
    async runInBackground(images = []) {
      const text = textToSend();
      if (!text) return false;
      store.set({ composerError: "" });
      changeDraft("");
      try {
        const chat = continuedSession(store.get());
        const answer = await api.startBackground(text, draftKey(), images, chat);
        return answer.ok || refuse(text, refusalText(answer.error));
      } catch {
        return refuse(text, retryText);
      }
    },
    pickReading(text) {
      const state = store.get();
      if (isShownTurnRunning(state)) return enqueue({ text, images: [] });
      const isHere = submitRoute(state) === "follow-up";
      void (isHere ? api.followUp(text, state.shownSession) : startChat(text));
    },
    startTask: (text, destination) =>
      startTask(text, [], { destination }).catch(() => refuse(text, retryText)),
    followTurns: () =>
      api.onBusy(({ state, busy, sessionId, voice }) => {
        if (state === "stopping") dropQueue();
        if (busy && voice) context.voiceTurn = true;
        if (busy || !sessionId || sessionId !== store.get().foregroundSession) return;
        context.voiceTurn = false;
        void sendQueued();
      }),
    dropQueue,
  };

  /** Sends the next waiting message, when there is one, to the chat that it was written for. */
  async function sendQueued(): Promise<void> {
    const {
      queue: [next, ...queue],
      foregroundSession,
    } = store.get();
    if (!next) return;
    store.set({ queue });
    context.voiceTurn = next.isDictated === true;
    const isTaken = await api.followUp(next.text, foregroundSession, next.images).catch(() => false);
    if (isTaken !== false) return;
    context.voiceTurn = false;
    // No turn begins whose end would send the others.
    store.set(({ queue: others }) => ({ queue: [next, ...others], composerError: retryText }));
    dropQueue();
  }
}

function paragraphs(texts: readonly string[]): string {
  return texts.filter((text) => text.trim()).join("\n\n");
}
