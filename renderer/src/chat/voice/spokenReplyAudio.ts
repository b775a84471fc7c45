/*
 * Turns the reply state into sound. `sync` compares the wanted piece with the one in `playing`,
 * then drops, pauses, resumes or begins an element; when a piece ends, "advance" is dispatched,
 * and the changed state is expected back through `sync`. Fetched sounds stay in a small cache, and
 * one hold on playback spans the pieces. After a wait, `begin` and `play` check whether they are
 * still wanted, as the state can change meanwhile.
 */
import type { PlaybackHold } from "../../../shared/voice/playbackHold.ts";
import { currentTrack, type SpokenReplyAction, type SpokenReplyState } from "./spokenReplyReducer.ts";

const audioCacheSize = 8;

export interface SpokenReplyAudioOptions {
  /** The address of a text's sound; empty when there is none. */
  fetchSound(text: string, voice: string): Promise<string>;
  dispatch(action: SpokenReplyAction): void;
  setBuffering(buffering: boolean): void;
  hold(): PlaybackHold;
  makeElement?: (url: string) => HTMLAudioElement;
  forget?: (url: string) => void;
}

interface Playing {
  element: HTMLAudioElement;
  chunk: string;
  voice: string;
  isOn: boolean;
}

/** Keeps what is heard in step with what is to be read aloud. The next piece is fetched while one plays. */
export function createSpokenReplyAudio({
  fetchSound,
  dispatch,
  setBuffering,
  hold,
  makeElement = (url) => new Audio(url),
  forget = URL.revokeObjectURL,
}: SpokenReplyAudioOptions) {
  /** Sounds by piece and voice, the one used last at the end. */
  const kept = new Map<string, Promise<string>>();
  let playing: Playing | null = null;
  /** From the first piece to the last, as nobody can speak between two. */
  let held: PlaybackHold | null = null;
  // Piece and voice being fetched, empty when none is; clearing it makes `begin` ignore the
  // answer.
  let awaited = "";
  let lastSeek = 0;

  function soundOf(chunk: string, voice: string, text: string): Promise<string> {
    const key = JSON.stringify([chunk, voice]);
    const sound = kept.get(key) ?? fetchSound(text, voice).catch(() => "");
    // A `Map` keeps the order of insertion, so taking the key out and putting it back makes it the
    // newest. With nine sounds the first is dropped and its address forgotten.
    kept.delete(key);
    kept.set(key, sound);
    // What failed is tried again when it is wanted again.
    void sound.then((url) => url || kept.get(key) !== sound || kept.delete(key));
    for (const [oldest, url] of kept) {
      if (kept.size <= audioCacheSize) break;
      kept.delete(oldest);
      void url.then((given) => given && forget(given));
    }
    return sound;
  }

  function end(): void {
    playing?.element.pause();
    playing = null;
  }

  async function play(given: Playing): Promise<void> {
    // Set before the wait, so that another `sync` doesn't start it twice; a pause meanwhile sets
    // it back, and the check after the wait then gives up.
    given.isOn = true;
    held ??= hold();
    await held.granted;
    if (playing !== given || !given.isOn) return;
    given.element.play().catch(() => playing === given && dispatch({ type: "stop" }));
  }

  function release(): void {
    held?.release();
    held = null;
  }

  async function begin(chunk: string, text: string, state: SpokenReplyState): Promise<void> {
    const { voice } = state;
    const key = JSON.stringify([chunk, voice]);
    if (awaited === key) return;
    awaited = key;
    setBuffering(true);
    const url = await soundOf(chunk, voice, text);
    if (awaited !== key) return;
    awaited = "";
    setBuffering(false);
    // Without a sound the piece is skipped, so that it doesn't hold up the rest of the reply.
    if (!url) return dispatch({ type: "advance" });
    const element = makeElement(url);
    const own: Playing = { element, chunk, voice, isOn: false };
    // Read after the wait, so a speed chosen during the fetch holds.
    element.playbackRate = rate;
    // One that was dropped may still tell of its end.
    const advance = () => playing === own && dispatch({ type: "advance" });
    element.onended = advance;
    element.onerror = advance;
    playing = own;
    void play(own);
  }
  let rate = 1;

  return {
    sync(state: SpokenReplyState): void {
      const track = currentTrack(state);
      const text = track?.chunks[state.chunk] ?? "";
      const chunk = text && track ? `${track.id}:${state.chunk}` : "";
      // A new voice drops the piece only when paused; one that is being read is finished in the
      // old voice.
      const isStale =
        playing && (playing.chunk !== chunk || (playing.voice !== state.voice && !state.playing));
      if (isStale) end();
      rate = state.rate;
      if (playing) {
        playing.element.playbackRate = rate;
        if (state.seek !== lastSeek) playing.element.currentTime = 0;
        if (state.playing && !playing.isOn) void play(playing);
        else if (!state.playing) {
          playing.isOn = false;
          playing.element.pause();
        }
      }
      // A pause gives up the hold, and `play` asks for a new one.
      if (!state.playing) release();
      lastSeek = state.seek;
      if (!playing && chunk && state.playing) void begin(chunk, text, state);
      else if (awaited) {
        awaited = "";
        setBuffering(false);
      }
      // With piece 0 playing, piece 1 is fetched into the cache, where `begin` finds it by the
      // same key.
      const next = state.playing && track?.chunks[state.chunk + 1];
      if (next) void soundOf(`${track.id}:${state.chunk + 1}`, state.voice, next);
    },
    dispose(): void {
      awaited = "";
      end();
      release();
      for (const url of kept.values()) void url.then((given) => given && forget(given));
      kept.clear();
    },
  };
}
