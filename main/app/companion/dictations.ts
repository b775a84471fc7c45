/*
 * Keeps the one running dictation and passes its sound and events on: pieces of sound go from the
 * owning window to the transcription, and its events go back to that window and to `onEvent`. It
 * also takes turns with the program's own voice. While a speaker talks, sound is dropped, and a
 * speaker that waits for `quiet` is held until no words of the user are visible. `start` replaces
 * whatever dictation runs, and the end of the owner's page stops it as well.
 */
import { errorText } from "../../../common/records.ts";
import { createUtteranceSegmenter } from "../../../common/voice/utteranceSegmenter.ts";
import type { DictationEvent, DictationReply, VoiceReply } from "../../../common/voice/voiceRecords.ts";
import { resolveVoiceKey, voiceUnavailableReason } from "../../companion/voice/provider/speechProvider.ts";
import { type DeepgramStream, startTranscription } from "../../companion/voice/provider/transcription.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import type { ShellWindow } from "../../platform/desktopShell.ts";
import { whenPageEnds } from "../../platform/whenPageEnds.ts";
import type { Program } from "../process/programFrame.ts";
import { keepOverlayDuring } from "../windows/overlayWindow.ts";
import { createSpeakers } from "./speakers.ts";

/** The speech service answers all the time that it hears. When it has stopped, it won't end the sentence any more. */
const maxStallMs = 5000;

export interface DictationsOptions {
  settings: SettingsStore;
  /** Hears every event besides the window that dictates. */
  onEvent(event: DictationEvent, session: number): void;
}

export interface DictationRequest {
  sampleRate?: number;
  /** Whether somebody else may still dictate when the microphone is there. */
  isAllowed?: () => boolean;
}

/**
 * The transcription stream together with its window. `stop` is replaced by one that also clears
 * the state kept here, so callers should stop the dictation and not the bare stream.
 */
interface Dictation extends DeepgramStream {
  owner: ShellWindow;
  /** What is being said. */
  words: ReturnType<typeof createUtteranceSegmenter>;
  tellOwner(event: DictationEvent): void;
}

/** The one stream of sound that the whole program has: whoever begins to dictate ends the dictation before. */
export function createDictations(
  { shell, env, windows, tell }: Program,
  { settings, onEvent }: DictationsOptions,
) {
  // Null whenever none runs. Set at the end of `start`, and cleared by the dictation's own `stop`.
  let activeDictation: Dictation | null = null;
  // Goes with every event to the window, so that a late event of dictation 1 can be told from
  // those of dictation 2.
  let dictationCounter = 0;
  /** When the program last began to speak. */
  let spokeAt = 0;
  /** At the latest piece of sound. */
  let wasSpeaking = false;
  // Whether the latest piece was passed on. It begins as true so that the first piece of a
  // dictation isn't marked as following a pause.
  let wasHeard = true;
  let awaitingQuiet: (() => void)[] = [];
  let stall: NodeJS.Timeout | undefined;
  const speakers = createSpeakers({
    async quiet() {
      // Checks again after each wait, since new words may be visible by the time it goes on.
      while (activeDictation?.words.visible()) {
        await new Promise<void>((resolve) => awaitingQuiet.push(resolve));
      }
    },
    onChange(isSpeaking) {
      if (isSpeaking) {
        spokeAt = Date.now();
        activeDictation?.finalize();
      }
      activeDictation?.tellOwner({ type: isSpeaking ? "held" : "released" });
    },
  });

  // Has to run after everything that can change the visible words, here each event and each stop.
  // Otherwise those who wait in `quiet` would hang.
  function noteQuiet(): void {
    // Leaves at most one timer, which counts from the latest event.
    clearTimeout(stall);
    const words = activeDictation?.words;
    if (words?.visible()) {
      // Drops the words of the dictation that the timer was set for, then looks again to release
      // the waiting. The timer alone doesn't keep the process alive.
      stall = setTimeout(() => {
        words.reset();
        noteQuiet();
      }, maxStallMs).unref();
      return;
    }
    for (const resolve of awaitingQuiet) resolve();
    awaitingQuiet = [];
  }

  // Only macOS is asked. A request that fails counts as a refusal, and the overlay is kept while
  // it asks on its own behalf.
  async function requestMicrophoneAccess(asker: ShellWindow | null): Promise<boolean> {
    if (shell.app.platform !== "darwin" || shell.privacy.mediaStatus("microphone") === "granted") return true;
    const ask = () => shell.privacy.askMicrophone().catch(() => false);
    return asker && asker === windows.get("overlay") ? keepOverlayDuring(asker, ask) : ask();
  }

  return {
    speakers,

    /** Asks for the microphone before the user speaks. */
    async prepare(window: ShellWindow | null): Promise<VoiceReply> {
      // Comes before the microphone, so that nobody is asked for it where voice can't work anyway.
      const reason = voiceUnavailableReason(settings.load(), env);
      if (reason) return { ok: false, reason };
      // Whoever wants to speak wants to be heard.
      tell("pauseReading");
      const isGranted = await requestMicrophoneAccess(window);
      if (window && window === windows.get("overlay")) window.focus();
      return isGranted ? { ok: true } : { ok: false, reason: "mic-denied" };
    },

    async start(owner: ShellWindow | null, request: DictationRequest = {}): Promise<DictationReply> {
      const saved = settings.load();
      const reason = voiceUnavailableReason(saved, env);
      if (reason) return { ok: false, reason };
      const { isAllowed = () => true, sampleRate } = request;
      if (!isAllowed()) return { ok: false, reason: "live-active" };
      if (!(await requestMicrophoneAccess(owner))) return { ok: false, reason: "mic-denied" };
      // Asked a second time, because a live conversation may have begun while the permission was
      // awaited. The window may have closed meanwhile too.
      if (!isAllowed()) return { ok: false, reason: "live-active" };
      if (!owner || owner.destroyed) return { ok: false, reason: "window-closed" };

      // The old stream ends before the new one opens. If opening then fails, none is running.
      activeDictation?.stop();
      wasHeard = true;
      const session = ++dictationCounter;
      const tellOwner = (event: DictationEvent) => tell("dictation", { ...event, session }, owner);
      // Serves here just to know whether words are visible, so finished utterances go nowhere.
      const words = createUtteranceSegmenter({ onUtterance: () => {} });
      try {
        // A rate that is missing, zero or not finite is passed as undefined.
        const stream = startTranscription({
          apiKey: resolveVoiceKey(saved, env).apiKey,
          sampleRate: Number.isFinite(sampleRate) && sampleRate ? sampleRate : undefined,
          onEvent(given) {
            // If the program began to speak at 1000, words spoken at 900 or 1000 are cut and those
            // at 1001 are not.
            const isCut = given.type === "transcript" && given.spokenAt <= spokeAt;
            const event: DictationEvent = isCut ? { ...given, isCut } : given;
            words.handle(event);
            tellOwner(event);
            onEvent(event, session);
            noteQuiet();
          },
          env,
        });
        // `stop` can be named before it is written, but it reads `dictation`, so it must not run
        // until that exists.
        const endWatch = whenPageEnds(owner, stop);
        const dictation = { ...stream, owner, words, tellOwner, stop };
        function stop(): void {
          endWatch();
          stream.stop();
          // A late stop of an older dictation must not clear the one that replaced it.
          if (activeDictation === dictation) activeDictation = null;
          noteQuiet();
        }
        activeDictation = dictation;
      } catch (error) {
        return { ok: false, reason: errorText(error) };
      }
      const { dictationAutoSend: autoSend, voiceReplies } = saved;
      // A window that begins while the program speaks has missed the "held" event, so the reply
      // tells it.
      return { ok: true, session, isHeld: speakers.isSpeaking(), autoSend, voiceReplies };
    },

    sendAudio(window: ShellWindow | null, chunk: unknown): void {
      if (!activeDictation || activeDictation.owner !== window || !(chunk instanceof Uint8Array)) return;
      // The piece that comes first after the program has spoken was begun before.
      const isHeard = !speakers.isSpeaking() && !wasSpeaking;
      wasSpeaking = speakers.isSpeaking();
      // With the program speaking at the first of four pieces and silent after it, the first two
      // are dropped, the third is sent with `spokeAt` and the fourth without.
      if (isHeard) activeDictation.sendAudio(chunk, wasHeard ? undefined : spokeAt);
      wasHeard = isHeard;
    },

    /** Ends it, whichever window dictates. */
    end: () => activeDictation?.stop(),

    /** False when another window's dictation runs, or none. */
    stop(window: ShellWindow | null): boolean {
      if (!activeDictation || activeDictation.owner !== window) return false;
      activeDictation.stop();
      return true;
    },
  };
}
