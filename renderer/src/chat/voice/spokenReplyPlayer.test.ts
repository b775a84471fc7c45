/*
 * Runs both players against a made-up page API, with sounds that end only when a test says so.
 * `reading` builds the reply player, chooses a session, has a reply read and gives back the player
 * with lists of what it made, saved and forgot. The tests then play the browser's part and look at
 * these lists, the state and `isSpeaking`. `settle` lets promises run between steps, as fetching
 * and the hold are asynchronous.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import { speakRateOptions } from "../../../../common/settings/speakRate.ts";
import type { SpokenReply } from "../../../../common/voice/voiceRecords.ts";
import { createLiveSpeechPlayer } from "./liveSpeechPlayer.ts";
import { createSpokenReplyPlayer } from "./spokenReplyPlayer.ts";

beforeEach(() => {
  // The tests share this variable, so each must begin with it false.
  isSpeaking = false;
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

/** What the main process knows of the page. */
let isSpeaking = false;
const speaking = {
  async beginSpeaking() {
    isSpeaking = true;
  },
  async endSpeaking() {
    isSpeaking = false;
  },
};

/** A player whose sounds end when the test says so. */
async function reading(chunks: string[], answers: Partial<PageApi> = {}) {
  const saved: unknown[] = [];
  const api = {
    ...speaking,
    speakPlan: async () => ({ ok: true, chunks, voices: [{ id: "a", label: "Ada" }] }),
    saveSettings: async (patch: unknown) => void saved.push(patch),
    ...answers,
  } as unknown as PageApi;
  const sounds: { url: string; playbackRate: number; isPlaying: boolean; onended(): void }[] = [];
  const forgotten: string[] = [];
  const mute = new Set(["silent"]);
  const player = createSpokenReplyPlayer(api, {
    // The address tells text and voice: "one/" is "one" in the empty voice, "two/a" is "two" in
    // voice "a".
    fetchSound: async (text, voice) => (mute.has(text) ? "" : `${text}/${voice}`),
    forget: (url) => void forgotten.push(url),
    makeElement(url) {
      const sound = {
        url,
        playbackRate: 1,
        isPlaying: false,
        onended: () => {},
        async play() {
          this.isPlaying = true;
        },
        pause() {
          this.isPlaying = false;
        },
      };
      // An element is made when a piece begins, not when it is fetched ahead, so the places here
      // follow what was begun.
      sounds.push(sound);
      return sound as unknown as HTMLAudioElement;
    },
  });
  // Must come first, as a reply for a session that isn't shown isn't read.
  player.dispatch({ type: "session", sessionId: "s" });
  await player.speak("An answer", "s");
  const settle = () => vi.advanceTimersByTimeAsync(0);
  await settle();
  return { player, sounds, mute, saved, forgotten, settle, state: () => player.store.get().replies };
}

test("a reply is read piece by piece, and what has no sound is left out", async () => {
  const { player, sounds, mute, settle, state } = await reading(["one", "silent", "three"]);
  expect(sounds).toMatchObject([{ url: "one/", isPlaying: true }]);
  sounds[0]?.onended();
  await settle();
  expect(isSpeaking).toBe(true);
  // The silent piece made no element, so the second element already belongs to the third piece.
  expect(sounds[1]).toMatchObject({ url: "three/", isPlaying: true });
  // A late end of the dropped element must not move the reading on from piece 2.
  sounds[0]?.onended();
  expect(state().chunk).toBe(2);
  sounds[1]?.onended();
  expect(state()).toMatchObject({ playing: false, chunk: 0 });
  expect(isSpeaking).toBe(false);
  mute.clear();
  player.dispatch({ type: "toggle" });
  await settle();
  expect(sounds[2]).toMatchObject({ url: "one/", isPlaying: true });
  sounds[2]?.onended();
  await settle();
  // The empty answer wasn't kept in the cache, so the piece is fetched again and now has a sound.
  expect(sounds[3]).toMatchObject({ url: "silent/", isPlaying: true });
  player.dispose();
});

test("a new speed holds at once and for later; a new voice begins with the next sentence", async () => {
  const { player, sounds, saved, settle, state } = await reading(["one", "two"]);
  player.setRate("1.1");
  player.setVoice("a");
  // The window hears of its choice later.
  player.followDefaults({ rate: 1, voice: "" });
  // The piece being read takes the new speed but keeps the voice it began with.
  expect(sounds).toMatchObject([{ url: "one/", playbackRate: 1.1, isPlaying: true }]);
  expect(saved).toEqual([{ voiceSpeakRate: 1.1 }, { voiceSpeakVoice: "a" }]);
  expect(state().note?.text).toBe("Ada saved as your default — it starts with the next sentence.");
  vi.advanceTimersByTime(4000);
  expect(state().note).toBeNull();
  sounds[0]?.onended();
  await settle();
  // "two/" was fetched ahead in the old voice; the cache key holds the voice, so that sound isn't
  // used.
  expect(sounds[1]).toMatchObject({ url: "two/a", playbackRate: 1.1 });
  player.dispose();
  expect(speakRateOptions(1.1).slice(2, 5)).toEqual([1, 1.1, 1.25]);
});

test("nothing is read while somebody speaks, nor afterwards when it was paused meanwhile", async () => {
  let grant = () => {};
  const { player, sounds, settle } = await reading(["one"], {
    // Each call leaves a new `grant`, so the test decides when the hold is given.
    beginSpeaking: () => new Promise<void>((resolve) => (grant = resolve)),
  });
  expect(sounds).toMatchObject([{ isPlaying: false }]);
  player.dispatch({ type: "toggle" });
  grant();
  await settle();
  expect(sounds).toMatchObject([{ isPlaying: false }]);
  // The pause gave up the first hold, so this asks for another and needs a second grant.
  player.dispatch({ type: "toggle" });
  grant();
  await settle();
  expect(sounds).toMatchObject([{ isPlaying: true }]);
  player.dispose();
});

test("another chat ends the reading, and only the shown one is read", async () => {
  const { player, sounds, forgotten, settle, state } = await reading(["one"]);
  player.dispatch({ type: "session", sessionId: "other" });
  expect(sounds[0]?.isPlaying).toBe(false);
  // The reply belongs to "s" while "other" is shown.
  await player.speak("An answer", "s");
  expect(state().tracks).toEqual([]);
  player.dispose();
  await settle();
  expect(forgotten).toEqual(["one/"]);
});

test("each reply of a conversation is acknowledged once, whether it was heard or cut", async () => {
  const heard: string[] = [];
  let say = (_: SpokenReply) => {};
  let cut = () => {};
  const api = {
    ...speaking,
    liveSpoken: async (id: string) => void heard.push(id),
    onLiveSpeak: (listener: typeof say) => {
      say = listener;
      return () => {};
    },
    onLiveCutSpeech: (listener: typeof cut) => {
      cut = listener;
      return () => {};
    },
  } as unknown as PageApi;
  const ends: (() => void)[] = [];
  const speech = createLiveSpeechPlayer(api, {
    onTranscript: () => {},
    onError: () => {},
    play(_, onEnd) {
      ends.push(onEnd);
      return { stop: () => {} };
    },
  });
  const end = speech.follow();
  const reply = { text: "", contentType: "", priority: "reply" } as const;
  say({ ...reply, id: "mute", audio: null });
  // The first takes the turn and waits for its hold; the others queue behind it.
  for (const id of ["1", "2", "3", "4"]) say({ ...reply, id, audio: new Uint8Array(1) });
  await vi.advanceTimersByTimeAsync(0);
  expect([heard, ends.length]).toEqual([["mute"], 1]);
  ends[0]?.();
  ends[0]?.();
  expect(heard).toEqual(["mute", "1"]);
  // By now "2" waits for its hold while "3" and "4" are in the queue; those two are acknowledged
  // before it, hence the sorting below.
  cut();
  expect(heard.toSorted()).toEqual(["1", "2", "3", "4", "mute"]);
  expect(speech.store.get().speakingNow).toBe(false);
  expect(isSpeaking).toBe(false);
  end();
});
