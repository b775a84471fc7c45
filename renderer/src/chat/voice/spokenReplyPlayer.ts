import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { SettingsSnapshot } from "../../../../common/settings/settingsSnapshot.ts";
import { clampSpeakRate } from "../../../../common/settings/speakRate.ts";
import { createStore } from "../../../shared/state/store.ts";
import { holdPlayback } from "../../../shared/voice/playbackHold.ts";
import { soundUrl } from "./sound.ts";
import { createSpokenReplyAudio, type SpokenReplyAudioOptions } from "./spokenReplyAudio.ts";
import {
  initialReplies,
  type SpokenReplyAction,
  type SpokenReplyState,
  spokenReplyReducer,
} from "./spokenReplyReducer.ts";

const speechNoteMs = 4000;

export interface SpokenReplyPlayerState {
  replies: SpokenReplyState;
  /** The sound of what is to be played is being fetched. */
  buffering: boolean;
  voices: readonly { id: string; label: string }[];
}

/** What the user chose in the settings. */
export interface SpeechDefaults {
  rate: number;
  voice: string;
}

export function speechDefaults({ voiceSpeakRate, voiceSpeakVoice }: SettingsSnapshot): SpeechDefaults {
  return { rate: voiceSpeakRate, voice: voiceSpeakVoice };
}

export type SpokenReplyPlayer = ReturnType<typeof createSpokenReplyPlayer>;

/** Reads answers aloud, those of one chat at a time. */
export function createSpokenReplyPlayer(api: PageApi, audioOptions: Partial<SpokenReplyAudioOptions> = {}) {
  let defaults: SpeechDefaults = { rate: 1, voice: "" };
  const store = createStore<SpokenReplyPlayerState>({
    replies: initialReplies(null, defaults),
    buffering: false,
    voices: [],
  });
  const audio = createSpokenReplyAudio({
    dispatch,
    setBuffering: (buffering) => store.set({ buffering }),
    hold: () => holdPlayback(api),
    async fetchSound(text, voice) {
      const reply = await api.speakChunk({ text, ...(voice && { voice }) });
      return reply.ok && reply.audio?.length ? soundUrl(reply) : "";
    },
    ...audioOptions,
  });
  let noteTimer: ReturnType<typeof setTimeout> | undefined;

  function dispatch(action: SpokenReplyAction): void {
    const before = store.get().replies;
    const replies = spokenReplyReducer(before, action);
    if (replies === before) return;
    store.set({ replies });
    if (replies.note && replies.note !== before.note) {
      clearTimeout(noteTimer);
      noteTimer = setTimeout(() => dispatch({ type: "clear-note" }), speechNoteMs);
    }
    audio.sync(replies);
  }

  return {
    store,
    dispatch,
    /** Only what the shown chat answers is read. */
    async speak(text: string, sessionId: string): Promise<void> {
      if (sessionId !== store.get().replies.sessionId) return;
      const plan = await api.speakPlan(text).catch(() => null);
      if (!plan?.ok || plan.chunks.length === 0) return;
      store.set({ voices: plan.voices });
      const id = crypto.randomUUID();
      dispatch({ type: "reply", track: { sessionId, id, chunks: plan.chunks } });
    },
    /** Only what changed counts: the user's last choice may not be stored yet. */
    followDefaults({ rate, voice }: SpeechDefaults): void {
      if (rate !== defaults.rate) dispatch({ type: "rate", rate });
      if (voice !== defaults.voice) dispatch({ type: "voice", voice });
      defaults = { rate, voice };
    },
    /** Both also hold for later answers. */
    setRate(value: unknown): void {
      const rate = clampSpeakRate(value);
      dispatch({ type: "rate", rate, saved: true });
      void api.saveSettings({ voiceSpeakRate: rate }).catch(() => {});
    },
    setVoice(voice: string): void {
      const label = store.get().voices.find(({ id }) => id === voice)?.label ?? "That voice";
      dispatch({ type: "voice", voice, label, saved: true });
      void api.saveSettings({ voiceSpeakVoice: voice }).catch(() => {});
    },
    dispose(): void {
      clearTimeout(noteTimer);
      audio.dispose();
    },
  };
}
