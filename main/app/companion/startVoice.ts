/*
 * Sets up the conversations and the dictations, and answers the pages' requests for listening,
 * speaking and spoken conversations. The two sides are tied together both ways: dictation events
 * go to the running conversation, and a conversation can stop the dictation it listens through by
 * way of `stopListening`. Reading aloud takes two steps, a plan that splits the text into chunks
 * and then a request for the sound of a chunk. When voice is no longer available, the conversation
 * and the dictations are both ended.
 */
import { errorText, recordOf, textOf, trimmed } from "../../../common/records.ts";
import type { DictationReply, SpeakChunkReply, SpeakPlanReply } from "../../../common/voice/voiceRecords.ts";
import {
  resolveVoiceKey,
  speechVoices,
  voiceUnavailableReason,
} from "../../companion/voice/provider/speechProvider.ts";
import { synthesizeSpeech } from "../../companion/voice/provider/speechSynthesis.ts";
import { speechChunks } from "../../companion/voice/speech/spokenText.ts";
import type { Sender } from "../../platform/desktopShell.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import { createDictations } from "./dictations.ts";
import { createLiveConversations, type LiveConversationsOptions } from "./liveConversations.ts";

const maxSpokenCharacters = 2000;

export interface VoiceOptions extends Omit<LiveConversationsOptions, "stopListening" | "settings"> {
  settings: Pick<SettingsArea, "store" | "changes">;
}

/** Dictation, answers that are read aloud, and spoken conversations. */
export function startVoice(program: Program, options: VoiceOptions) {
  const { shell, env, writeLog, pages, atQuit } = program;
  const { store: settings, changes } = options.settings;
  // Does nothing until a live dictation has started, and is replaced then.
  let stopListening = () => {};
  const live = createLiveConversations(program, {
    ...options,
    settings,
    // Wrapped in a function so that the variable is read at the time of the call. Passing
    // `stopListening` itself would hand over the empty function for good.
    stopListening: () => stopListening(),
  });
  const dictations = createDictations(program, {
    settings,
    onEvent: (event, session) => live.running()?.onDictationEvent(event, session),
  });

  async function handleDictationStart(sender: Sender, given: unknown): Promise<DictationReply> {
    const { sampleRate, live: isLive } = recordOf(given);
    const window = shell.windows.ofSender(sender);
    const reply = await dictations.start(window, {
      sampleRate: Number(sampleRate),
      // An ordinary dictation is refused while a conversation runs; one that is started for the
      // conversation isn't.
      isAllowed: () => isLive === true || !live.running(),
    });
    // Looked up after the wait, as the conversation may have ended while the dictation was
    // starting. Without one, the session isn't adopted.
    const conversation = live.running();
    if (reply.ok && isLive === true && conversation) {
      conversation.adoptDictationSession(reply.session);
      // Puts the empty function back first, so a second call, or one made while this one runs,
      // does nothing. The conversation lets go of the session before the dictation stops.
      stopListening = () => {
        stopListening = () => {};
        conversation.adoptDictationSession(null);
        dictations.stop(window);
      };
    }
    return reply;
  }

  function handleSpeakPlan(text: unknown): SpeakPlanReply {
    const reason = voiceUnavailableReason(settings.load(), env);
    if (reason) return { ok: false, reason };
    const chunks = speechChunks(text);
    return chunks.length > 0
      ? { ok: true, chunks, voices: [...speechVoices] }
      : { ok: false, reason: "empty" };
  }

  // Blank text is refused before voice and key are looked at, so it gives "empty" even where no
  // key is set. The text is trimmed first and then cut, so blanks at the start don't use up the
  // 2000 characters.
  async function handleSpeakChunk(given: unknown): Promise<SpeakChunkReply> {
    const { text: wanted, voice } = recordOf(given);
    const text = textOf(wanted).trim().slice(0, maxSpokenCharacters);
    if (!text) return { ok: false, reason: "empty" };
    const saved = settings.load();
    const reason = voiceUnavailableReason(saved, env);
    if (reason) return { ok: false, reason };
    try {
      const { apiKey } = resolveVoiceKey(saved, env);
      // A voice named by the page wins over the saved one.
      const chosen = trimmed(voice) || saved.voiceSpeakVoice;
      return { ok: true, ...(await synthesizeSpeech({ apiKey, text, voice: chosen, env })) };
    } catch (error) {
      writeLog(`morvane-mivo: Flux TTS failed: ${errorText(error)}`);
      return { ok: false, reason: errorText(error) };
    }
  }

  pages.handle("dictationPrepare", (sender) => dictations.prepare(shell.windows.ofSender(sender)));
  pages.handle("dictationStart", handleDictationStart);
  pages.listen("dictationAudio", (sender, chunk) =>
    dictations.sendAudio(shell.windows.ofSender(sender), chunk),
  );
  pages.handle("dictationStop", (sender) => dictations.stop(shell.windows.ofSender(sender)));
  // The page may speak once this has ended, which can take until nobody is in the middle of a
  // sentence. A sender without a window is answered at once.
  pages.handle("beginSpeaking", async (sender) => {
    const window = shell.windows.ofSender(sender);
    if (window) await dictations.speakers.begin(window);
  });
  pages.handle("endSpeaking", (sender) => {
    const window = shell.windows.ofSender(sender);
    if (window) dictations.speakers.end(window);
  });
  pages.handle("speakPlan", (_, text) => handleSpeakPlan(text));
  pages.handle("speakChunk", (_, given) => handleSpeakChunk(given));
  pages.handle("liveStart", live.startLive);
  pages.handle("liveEnd", live.endLive);
  pages.handle("liveResume", live.resumeLive);
  pages.handle("liveState", live.buildLiveStateMessage);
  pages.handle("liveUnheard", () => void live.running()?.live.tellUnheard());
  pages.handle("liveSpoken", (_, given) => live.ackSpoken(textOf(recordOf(given).id)));
  // Both variables must be "1", or no listener for typed utterances exists at all.
  if (env.MORVANE_MIVO_TEST_NO_KEYCHAIN === "1" && env.MORVANE_MIVO_TEST_LIVE_UTTERANCE === "1") {
    pages.listen("liveUtterance", (_, text) =>
      live.running()?.injectUtterance(textOf(text).slice(0, maxSpokenCharacters)),
    );
  }
  // Whoever turns voice off expects that nothing is heard any more.
  changes.on("voice", () => {
    // Runs on each change of the voice settings, but ends something only if voice can't be used
    // after it. Picking another voice leaves a running conversation alone.
    if (!voiceUnavailableReason(settings.load(), env)) return;
    live.endLive();
    dictations.end();
  });
  atQuit("voice", live.endLive);
  return live;
}
