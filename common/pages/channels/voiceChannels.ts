/** Dictation, spoken replies and Live. */

import type { UnknownRecord } from "../../records.ts";
import { event, eventOnceLoaded, eventToSender, request, shaped } from "./pageOperation.ts";

export const voiceRequests = {
  dictationPrepare: request<[]>(),
  dictationStart: request<[options?: UnknownRecord]>(),
  dictationStop: request<[], boolean>(),
  speakPlan: request<[text: string]>(),
  speakChunk: request<[payload: UnknownRecord]>(),
  liveStart: request<[]>(),
  liveEnd: request<[]>(),
  liveResume: request<[]>(),
  liveState: request<[]>(),
  liveSpoken: shaped<boolean>()((id: string) => [{ id }]),
};

export const voiceMessages = {
  dictationAudio: request<[chunk: Uint8Array], void>(),
};

export const voiceEvents = {
  liveState: event<unknown>(),
  liveSpeak: eventOnceLoaded<unknown>("chat"),
  liveCutSpeech: event(),
  dictation: eventToSender<unknown>(),
};
