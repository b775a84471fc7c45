import type { StoredSettings } from "../../../../common/settings/settings.ts";
import type { VoiceUnavailableReason } from "../../../../common/voice/voiceRecords.ts";
import { resolveVoiceKey, voiceUnavailableReason } from "./speechProvider.ts";
import { type SpeechSound, synthesizeSpeech } from "./speechSynthesis.ts";
import { type DeepgramStream, startTranscription, type TranscriptionOptions } from "./transcription.ts";

const maxSpeakChars = 2000;

export interface VoiceHostOptions {
  loadSettings(): StoredSettings;
  /** A spoken conversation runs at this desktop. */
  busy(): boolean;
  env?: NodeJS.ProcessEnv;
}

export interface VoiceHost {
  /** Null when the device can hear and speak. */
  unavailableReason(): VoiceUnavailableReason | null;
  busy(): boolean;
  makeStt(options: Pick<TranscriptionOptions, "sampleRate" | "onEvent">): DeepgramStream;
  /** Null when there is nothing to hear. */
  synthesize(text: string): Promise<SpeechSound | null>;
}

/** Lends the speech service to a conversation, whoever holds it; settings count as they are at each use. */
export function createVoiceHost({ loadSettings, busy, env = process.env }: VoiceHostOptions): VoiceHost {
  const unavailableReason = () => voiceUnavailableReason(loadSettings(), env);
  const apiKey = () => resolveVoiceKey(loadSettings(), env).apiKey;
  return {
    unavailableReason,
    busy,
    makeStt(options) {
      if (unavailableReason()) throw new Error("voice is unavailable on this device");
      return startTranscription({ ...options, apiKey: apiKey(), env });
    },
    async synthesize(text) {
      const spoken = text.slice(0, maxSpeakChars);
      return unavailableReason() || !spoken
        ? null
        : synthesizeSpeech({ apiKey: apiKey(), text: spoken, env });
    },
  };
}
