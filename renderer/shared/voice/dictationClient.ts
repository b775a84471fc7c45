/** Turns what the user says into text: the microphone's sound goes to the main process, and words come back. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { errorText } from "../../../common/records.ts";
import { createUtteranceSegmenter } from "../../../common/voice/utteranceSegmenter.ts";
import { type DictationEvent, keyRefused } from "../../../common/voice/voiceRecords.ts";
import { createStore, type Store } from "../state/store.ts";
import { type Microphone, openMicrophone } from "./microphone.ts";

const dictationIdleMs = 60_000;
const reopenMs = 1000;

/** It is held while the program speaks, since nothing is heard then. */
export type DictationState = "idle" | "starting" | "listening" | "held";

export interface DictationOptions {
  /** All that was heard of the present utterance, guesses included. */
  onText(text: string): void;
  /** A finished utterance; `autoSend` when it is to run at once. */
  onUtterance(text: string, how: { autoSend: boolean }): void;
  /** For `dictationErrorText`. */
  onError(reason: string): void;
  /** Ends after a minute without a word; default true. */
  idleStop?: boolean;
  /** For the running spoken conversation. */
  live?: boolean;
  microphone?: () => Promise<Microphone>;
}

export interface DictationSession {
  store: Store<{ state: DictationState }>;
  start(): void;
  stop(): void;
  toggle(): void;
  dispose(): void;
}

interface Capture {
  microphone: Microphone;
  session: number;
  autoSend: boolean;
  unsubscribe(): void;
}

export function createDictationSession(
  api: PageApi,
  {
    onText,
    onUtterance,
    onError,
    idleStop = true,
    live = false,
    microphone: open = openMicrophone,
  }: DictationOptions,
): DictationSession {
  const store = createStore<{ state: DictationState }>({ state: "idle" });
  /** Stands for the start that is under way. Replacing it calls that start off. */
  let attempt: object | null = null;
  let latestStart: Promise<string | undefined> = Promise.resolve(undefined);
  let capture: Capture | null = null;
  /** The microphone is off, and the last words are still on their way. */
  let isStopping = false;
  /** Nothing was heard since it was last opened anew. */
  let isReopened = false;
  let silence: ReturnType<typeof setTimeout> | undefined;
  const words = createUtteranceSegmenter({
    onText,
    // What may be cut off never runs by itself.
    onUtterance: (text, { flush }) => onUtterance(text, { autoSend: !flush && capture?.autoSend === true }),
  });

  async function start({ again = false } = {}): Promise<void> {
    if (isStopping) tearDown();
    if (capture || attempt) return;
    isReopened = again;
    const own = {};
    attempt = own;
    const isWanted = () => attempt === own;
    store.set({ state: "starting" });
    // One that was called off still ends what it began.
    latestStart = latestStart.then(() => (isWanted() ? begin(isWanted) : undefined)).catch(errorText);
    const reason = await latestStart;
    if (!isWanted()) return;
    attempt = null;
    if (!reason) return;
    store.set({ state: "idle" });
    onError(reason);
  }

  /** Returns why nothing is heard; nothing when it is, or when nobody wants it any more. */
  async function begin(isWanted: () => boolean): Promise<string | undefined> {
    if (isReopened) await new Promise((resolve) => setTimeout(resolve, reopenMs));
    else {
      const prepared = await api.dictationPrepare();
      if (isWanted() && !prepared.ok) return prepared.reason || "mic-denied";
    }
    if (!isWanted()) return;
    const microphone = await open().catch(() => null);
    if (!isWanted()) {
      microphone?.close();
      return;
    }
    if (!microphone) return isReopened ? "mic-lost" : "mic-denied";
    const { sampleRate } = microphone;
    const reply = await api
      .dictationStart({ sampleRate, ...(live && { live }) })
      .catch((error) => ({ ok: false as const, reason: errorText(error) }));
    if (!isWanted() || !reply.ok) microphone.close();
    if (!isWanted()) {
      if (reply.ok) await api.dictationStop();
      return;
    }
    if (!reply.ok) return reply.reason || "error";
    const { session, autoSend, isHeld } = reply;
    words.reset();
    capture = { microphone, session, autoSend, unsubscribe: api.onDictation(follow) };
    microphone.listen(api.dictationAudio, () => lose("mic-lost"));
    noteHeld(isHeld);
    return;
  }

  function follow(event: DictationEvent & { session: number }): void {
    if (!capture || event.session !== capture.session) return;
    if (event.type === "error") lose(event.message || "error");
    else if (event.type === "held" || event.type === "released") noteHeld(event.type === "held");
    else if (event.type === "close") {
      words.handle(event);
      tearDown();
    } else if (isStopping) {
      // All that is left comes with the end of the stream.
      if (event.type === "transcript") words.handle({ ...event, speechFinal: false, isCut: undefined });
    } else {
      if (event.type === "transcript") isReopened = false;
      if (event.type === "transcript" && event.text) noteWords();
      words.handle(event);
    }
  }

  /** Microphone and stream are opened anew, once; the user only hears of it when that doesn't help. */
  function lose(reason: string): void {
    if (!capture) return;
    const isHopeless = isStopping || isReopened || reason === keyRefused;
    words.handle({ type: "close" });
    void api.dictationStop();
    tearDown();
    if (isHopeless) onError(reason);
    else void start({ again: true });
  }

  function noteHeld(isHeld: boolean): void {
    if (isStopping) return;
    store.set({ state: isHeld ? "held" : "listening" });
    noteWords();
  }

  function noteWords(): void {
    clearTimeout(silence);
    if (!idleStop || isStopping || store.get().state === "held") return;
    silence = setTimeout(() => {
      stop();
      onError("idle-stop");
    }, dictationIdleMs);
  }

  function stop(): void {
    if (attempt) {
      attempt = null;
      store.set({ state: "idle" });
    }
    if (!capture || isStopping) return;
    isStopping = true;
    clearTimeout(silence);
    void api.dictationStop();
    capture.microphone.close();
    store.set({ state: "idle" });
  }

  function tearDown(): void {
    clearTimeout(silence);
    if (!isStopping) capture?.microphone.close();
    capture?.unsubscribe();
    capture = null;
    isStopping = false;
    words.reset();
    store.set({ state: "idle" });
  }

  return {
    store,
    start: () => void start(),
    stop,
    toggle() {
      // What is read aloud pauses for whoever wants to speak.
      if (store.get().state === "held") void api.dictationPrepare().catch(() => {});
      else if (capture && !isStopping) stop();
      else void start();
    },
    dispose() {
      stop();
      tearDown();
    },
  };
}

/** Shown as a link to the page of that name. */
export const voiceSettingsLabel = "Voice settings";

const errorTexts = new Map([
  ["voice-off", `Voice is off — turn it on in ${voiceSettingsLabel}.`],
  ["no-key", "Dictation needs a Deepgram API key — add one in Settings."],
  [keyRefused, `Deepgram refused the API key — check it in ${voiceSettingsLabel}.`],
  ["mic-denied", "Microphone access was denied."],
  ["idle-stop", "Mic turned off after a minute of silence — click it to dictate again."],
]);

export function dictationErrorText(reason: string, fallback: string): string {
  return errorTexts.get(reason) ?? fallback;
}
