/** Turns what the user says into text: the microphone's sound goes to the main process, and words come back. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { errorText } from "../../../common/records.ts";
import { type DictationEvent, keyRefused } from "../../../common/voice/voiceRecords.ts";
import { createStore, type Store } from "../state/store.ts";
import { type Microphone, openMicrophone } from "./microphone.ts";

const dictationIdleMs = 60_000;

export type DictationState = "idle" | "starting" | "listening";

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

/** What was heard of the present utterance: words that stand, and a guess at those after them. */
interface TranscriptBuffer {
  committed: string;
  interim: string;
}

const nothingHeard: TranscriptBuffer = { committed: "", interim: "" };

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
  let silence: ReturnType<typeof setTimeout> | undefined;
  let buffer = nothingHeard;

  const heard = () => `${buffer.committed} ${buffer.interim}`.trim();

  async function start(): Promise<void> {
    if (isStopping) tearDown();
    if (capture || attempt) return;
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
    const prepared = await api.dictationPrepare();
    if (!isWanted()) return;
    if (!prepared.ok) return prepared.reason || "mic-denied";
    const microphone = await open().catch(() => null);
    if (!isWanted()) {
      microphone?.close();
      return;
    }
    if (!microphone) return "mic-denied";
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
    const { session, autoSend } = reply;
    buffer = nothingHeard;
    capture = { microphone, session, autoSend, unsubscribe: api.onDictation(follow) };
    microphone.listen(api.dictationAudio);
    noteWords();
    store.set({ state: "listening" });
    return;
  }

  function follow(event: DictationEvent & { session: number }): void {
    if (!capture || event.session !== capture.session) return;
    if (event.type === "transcript") {
      const { text, isFinal, speechFinal } = event;
      if (text) noteWords();
      const { committed } = buffer;
      buffer = isFinal
        ? { committed: `${committed} ${text}`.trim(), interim: "" }
        : { committed, interim: text };
      onText(heard());
      if (speechFinal) finishUtterance();
    } else if (event.type === "utterance-end") finishUtterance();
    else if (event.type === "error") onError(event.message || "error");
    else if (event.type === "close") {
      const rest = heard();
      tearDown();
      // It may be cut off, so it never runs by itself.
      if (rest) onUtterance(rest, { autoSend: false });
    }
  }

  /** After a stop, all that is left comes with the end of the stream. */
  function finishUtterance(): void {
    const { committed: text } = buffer;
    if (!text || isStopping || !capture) return;
    buffer = nothingHeard;
    onUtterance(text, { autoSend: capture.autoSend });
  }

  function noteWords(): void {
    clearTimeout(silence);
    if (!idleStop || isStopping) return;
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
    buffer = nothingHeard;
    store.set({ state: "idle" });
  }

  return {
    store,
    start: () => void start(),
    stop,
    toggle: () => (capture && !isStopping ? stop() : void start()),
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
