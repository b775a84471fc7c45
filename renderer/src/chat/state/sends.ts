/** Hands messages to the main process. What isn't taken comes back to the chat that it was written for. */
import { validateImageAttachments } from "../../../../common/sessions/imageAttachments.ts";
import { isDraftError } from "../../../shared/text/draftErrors.ts";
import {
  type ComposerImage,
  continuedSession,
  type Draft,
  draftOf,
  draftPlace,
  isShownTurnRunning,
  type Message,
  newChat,
  type QueuedMessage,
  submitRoute,
} from "./chatState.ts";
import { type Drafts, joined, withQueue } from "./drafts.ts";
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
  /** Each answers whether the text in the composer was taken. */
  submitPrompt(): Promise<boolean>;
  /** The same for what was dictated: its answer may be read aloud. */
  submitVoicePrompt(): Promise<boolean>;
  runInBackground(): Promise<boolean>;
  pickReading(text: string): void;
  /** Begins a chat with a text that the user didn't type. */
  startTask(text: string, destination?: string): Promise<boolean>;
  /** Puts a message that waits back into its chat's composer, or all of them. */
  takeBack(id: string, message?: QueuedMessage): void;
}

const refusalText = (error: string) => (isDraftError(error) ? draftTexts[error] : error);

const retryText = "Mivo could not send this message. The images are still attached so you can retry.";

export function createSends(context: RootContext, { changeDraft }: Pick<Drafts, "changeDraft">): Sends {
  const { api, store } = context;

  /** Begins a chat in this window. */
  async function startChat(text: string, images: ComposerImage[] = [], { key, destination }: NewChat = {}) {
    context.nextChat = draftOf(store.get(), newChat).text ? null : "takesDraft";
    const answer = await api.startChat(text, destination, key, images).catch((error) => {
      context.nextChat = null;
      throw error;
    });
    if (!answer.ok) context.nextChat = null;
    return answer;
  }

  /** Sends what is in the composer. Refused, with a reason, it comes back before whatever was typed meanwhile. */
  async function sendDraft(send: (message: Message, key?: string) => Promise<string | null>) {
    const state = store.get();
    const place = draftPlace(state);
    const { text, images } = draftOf(state);
    if (!text.trim()) return false;
    // Messages that came back together may have too many.
    const checked = validateImageAttachments(images);
    if (!checked.ok) {
      changeDraft({ imageError: checked.error });
      return false;
    }
    const key = place === state.activePrefillKey ? place : undefined;
    changeDraft({ text: "", images: [], error: "", imageError: "" }, place);
    // A trigger's text is compared to what it was, and goes as it stands.
    const message = { text: key ? text : text.trim(), images };
    const refusal = await send(message, key).catch(() => retryText);
    if (refusal === null) return true;
    const isOver = key && key !== store.get().activePrefillKey;
    changeDraft((draft) => ({ ...joined(message, draft), error: refusal }), isOver ? newChat : place);
    return false;
  }

  async function send({ text, images }: Message, key?: string): Promise<string | null> {
    const state = store.get();
    const id = state.shownSession ?? "";
    switch (submitRoute(state)) {
      case "follow-up":
        return (await api.followUp(text, id, images)) === false ? retryText : null;
      case "resume":
        return (await api.followUpSession(id, text, images)) === true ? null : busyText;
      case "new": {
        const answer = await startChat(text, images, { key });
        if (!answer.ok) return refusalText(answer.error);
        store.set({ composeNew: false });
        return null;
      }
    }
  }

  function enqueue(message: QueuedMessage): void {
    changeDraft(({ queue }) => ({ queue: [...queue, message] }));
  }

  const submit = async (isDictated: boolean) => {
    const before = store.get();
    // Sure to be refused, it stays as it stands: taken out and put back, it would lose its caret and move the page.
    if (before.busy && submitRoute(before) === "resume" && draftOf(before).text.trim()) {
      changeDraft({ error: busyText });
      return false;
    }
    return sendDraft(async (message, key) => {
      if (isShownTurnRunning(store.get())) {
        enqueue({ ...message, isDictated });
        return null;
      }
      store.set(({ promptsSent }) => ({ promptsSent: promptsSent + 1 }));
      context.voiceTurn = isDictated;
      const refusal = await send(message, key).catch(() => retryText);
      if (refusal !== null) context.voiceTurn = false;
      return refusal;
    });
  };

  const sends: Sends = {
    submitPrompt: () => submit(false),
    submitVoicePrompt: () => submit(true),
    runInBackground: () =>
      sendDraft(async ({ text, images }, key) => {
        const answer = await api.startBackground(text, key, images, continuedSession(store.get()));
        return answer.ok ? null : refusalText(answer.error);
      }),
    pickReading(text) {
      const state = store.get();
      if (isShownTurnRunning(state)) return enqueue({ text, images: [] });
      const isHere = submitRoute(state) === "follow-up";
      void (isHere ? api.followUp(text, state.shownSession) : startChat(text)).catch(() => {});
    },
    async startTask(text, destination) {
      const answer = await startChat(text, [], { destination }).catch(() => ({
        ok: false,
        error: retryText,
      }));
      if (answer.ok) store.set({ composeNew: false });
      // The user may rather go on with what works.
      else if (answer.error) {
        const error = refusalText(answer.error);
        changeDraft((draft) => ({ ...joined({ text, images: [] }, draft), error }));
      }
      return answer.ok;
    },
    takeBack(id, message) {
      changeDraft((draft): Partial<Draft> => {
        if (!message) return { ...withQueue(draft), queue: [] };
        return { ...joined(draft, message), queue: draft.queue.filter((one) => one !== message) };
      }, id);
    },
    followTurns: () =>
      api.onBusy(({ state, busy, sessionId, voice }) => {
        if (state === "stopping" && sessionId) sends.takeBack(sessionId);
        if (busy && voice) context.voiceTurn = true;
        if (busy || !sessionId || sessionId !== store.get().foregroundSession) return;
        context.voiceTurn = false;
        void sendQueued(sessionId);
      }),
  };
  return sends;

  /** Sends the next waiting message of a chat, when there is one. The user stays where they are. */
  async function sendQueued(id: string): Promise<void> {
    const [next, ...queue] = draftOf(store.get(), id).queue;
    if (!next) return;
    changeDraft({ queue }, id);
    context.voiceTurn = next.isDictated === true;
    context.sentAside = id;
    const isTaken = await api.followUpSession(id, next.text, next.images).catch(() => false);
    context.sentAside = null;
    if (isTaken) return;
    context.voiceTurn = false;
    // The queue goes on when a turn ends, and now none begins.
    changeDraft((draft) => ({ queue: [next, ...draft.queue], error: retryText }), id);
    sends.takeBack(id);
  }
}
