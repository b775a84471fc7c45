/** Dictation, spoken replies and Live. */

import type {
  DictationEvent,
  DictationReply,
  LiveEnded,
  LiveReply,
  LiveStateMessage,
  SpeakChunkReply,
  SpeakPlanReply,
  SpokenReply,
  VoiceReply,
} from "../../voice/voiceRecords.ts";
import { event, eventOnceLoaded, eventToSender, request, shaped } from "./pageOperation.ts";

export const voiceRequests = {
  dictationPrepare: request<[], VoiceReply>(),
  dictationStart: request<[options?: { sampleRate?: number; live?: boolean }], DictationReply>(),
  /** False when another window's dictation runs. */
  dictationStop: request<[], boolean>(),
  /** Answers once the window may play something: nobody is in the middle of a sentence, and nothing is heard. */
  beginSpeaking: request<[], void>(),
  /** The window plays nothing any more. */
  endSpeaking: request<[], void>(),
  speakPlan: request<[text: string], SpeakPlanReply>(),
  speakChunk: request<[payload: { text: string; voice?: string }], SpeakChunkReply>(),
  liveStart: request<[], LiveReply>(),
  liveEnd: request<[], LiveEnded>(),
  liveResume: request<[], LiveReply>(),
  liveState: request<[], LiveStateMessage>(),
  /** What the user says to the running conversation doesn't arrive. */
  liveUnheard: request<[], void>(),
  liveSpoken: shaped<boolean>()((id: string) => [{ id }]),
};

export const voiceMessages = {
  dictationAudio: request<[chunk: Uint8Array], void>(),
};

export const voiceEvents = {
  liveState: event<LiveStateMessage>(),
  liveSpeak: eventOnceLoaded<SpokenReply>("chat"),
  liveCutSpeech: event(),
  /** Somebody wants to speak. */
  pauseReading: event("chat"),
  dictation: eventToSender<DictationEvent & { session: number }>(),
};
