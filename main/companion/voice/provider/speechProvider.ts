/** The speech service, Deepgram: who pays for it, where it is and which voices it has. */
import type { Settings } from "../../../../common/settings/settings.ts";
import type { SettingsSnapshot } from "../../../../common/settings/settingsSnapshot.ts";
import type { VoiceUnavailableReason } from "../../../../common/voice/voiceRecords.ts";

/**
 * The first entry also stands in for unknown voices, so the list must not be empty and its order
 * matters.
 */
export const speechVoices = [{ id: "flux-haley-en", label: "Haley" }] as const;

type VoiceSettings = Partial<Pick<Settings, "deepgramApiKey" | "voiceEnabled">>;

/** The user's key; empty when there is none. */
export function resolveVoiceKey(
  saved: VoiceSettings,
  env: NodeJS.ProcessEnv,
): { apiKey: string; source: SettingsSnapshot["deepgramKeySource"] } {
  // Trimmed before the test, so that a key of blanks falls through to the environment.
  const own = saved.deepgramApiKey?.trim();
  if (own) return { apiKey: own, source: "settings" };
  const given = env.DEEPGRAM_API_KEY?.trim();
  return given ? { apiKey: given, source: "environment" } : { apiKey: "", source: "none" };
}

export function voiceUnavailableReason(
  saved: VoiceSettings,
  env: NodeJS.ProcessEnv,
): VoiceUnavailableReason | null {
  // Asked first: with voice switched off, or never set, a missing key isn't mentioned.
  if (!saved.voiceEnabled) return "voice-off";
  return resolveVoiceKey(saved, env).apiKey ? null : "no-key";
}

/** Only tests may lead sound elsewhere. */
export function deepgramEndpoints(env: NodeJS.ProcessEnv): { listenEndpoint: string; speakEndpoint: string } {
  // Both flags have to be exactly "1"; with either one alone the addresses below are ignored.
  const isTest =
    env.MORVANE_MIVO_TEST_NO_KEYCHAIN === "1" && env.MORVANE_MIVO_TEST_DEEPGRAM_ENDPOINTS === "1";
  // Each address falls back on its own, so a test may replace one and leave the other; a blank one
  // counts as not given.
  return {
    listenEndpoint:
      (isTest && env.MORVANE_MIVO_DEEPGRAM_LISTEN_URL?.trim()) || "wss://api.deepgram.com/v1/listen",
    speakEndpoint:
      (isTest && env.MORVANE_MIVO_DEEPGRAM_SPEAK_URL?.trim()) || "https://api.deepgram.com/v2/speak",
  };
}
