import { expect, test, vi } from "vitest";
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { LiveStateMessage } from "../../../../common/voice/voiceRecords.ts";
import { createStore } from "../../../shared/state/store.ts";
import { createVoice } from "./voice.ts";

test("no answer is read into a spoken conversation", async () => {
  let tellLive = (_: LiveStateMessage) => {};
  let tellEvent = (_: object) => {};
  const speakPlan = vi.fn(async () => ({ ok: true, chunks: ["An answer."], voices: [] }));
  const api = {
    speakPlan,
    speakChunk: () => new Promise(() => {}),
    liveState: () => new Promise(() => {}),
    onLiveState: (run: typeof tellLive) => {
      tellLive = run;
      return () => {};
    },
    onEvent: (run: typeof tellEvent) => {
      tellEvent = run;
      return () => {};
    },
    beginSpeaking: async () => {},
    endSpeaking: async () => {},
    onPauseReading: () => () => {},
    onLiveSpeak: () => () => {},
    onLiveCutSpeech: () => () => {},
  } as unknown as PageApi;
  const chat = createStore({ view: "home", shownSession: "s", foregroundSession: "s", settings: null });
  const context = { api, store: chat, schedule: () => () => {}, voiceTurn: true };
  const voice = createVoice(context);
  const end = voice.follow();
  chat.set({ view: "session" });
  const answer = () => tellEvent({ sessionId: "s", event: { type: "assistant_done", text: "An answer." } });
  const isRead = () => voice.replies.store.get().replies.playing;

  answer();
  await vi.waitFor(() => expect(isRead()).toBe(true));
  const state = { active: true, listening: false } as LiveStateMessage["state"];
  tellLive({ conversationId: "c", state, jobs: [] });
  expect(isRead()).toBe(false);
  context.voiceTurn = true;
  answer();
  expect(speakPlan).toHaveBeenCalledOnce();
  end();
});
