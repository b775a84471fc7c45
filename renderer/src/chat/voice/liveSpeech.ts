/*
 * Keeps a queue of replies and plays at most one at a time: `follow` listens for new ones,
 * `playNext` takes the first, and the end of its sound calls `playNext` again. `stopPlaying` is
 * both the mark that something plays and the way to end it.
 */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { SpokenReply } from "../../../../common/voice/voiceRecords.ts";
import { createStore } from "../../../shared/state/store.ts";
import { holdPlayback } from "../../../shared/voice/playbackHold.ts";
import { playSound, type SoundPlayer } from "./sound.ts";

/** Plays what a spoken conversation says, one reply after the other, and tells the program when each has been heard. */
export function createLiveSpeech(api: PageApi, play: SoundPlayer = playSound) {
  const store = createStore({ isSpeaking: false });
  let waiting: SpokenReply[] = [];
  let stopPlaying: (() => void) | null = null;

  const acknowledge = (id: string) => void api.liveSpoken(id).catch(() => {});

  function playNext(): void {
    if (stopPlaying) return;
    const reply = waiting.shift();
    store.set({ isSpeaking: reply !== undefined });
    if (!reply) return;
    const { id, audio, contentType } = reply;
    if (!audio?.length) {
      acknowledge(id);
      playNext();
      return;
    }
    const release = holdPlayback();
    // `finish` is wrapped in a function because it is declared further down and itself needs
    // `sound`.
    const sound = play({ audio, contentType }, () => finish());
    const finish = () => {
      // The sound's end and `stop` can both lead here; only the first may acknowledge and go on.
      if (stopPlaying !== finish) return;
      stopPlaying = null;
      sound.stop();
      release();
      acknowledge(id);
      playNext();
    };
    stopPlaying = finish;
  }

  function stop(): void {
    for (const { id } of waiting) acknowledge(id);
    // Emptied before the sound is ended, as `finish` plays whatever still waits.
    waiting = [];
    stopPlaying?.();
  }

  return {
    store,
    stop,
    follow(): () => void {
      const ends = [
        api.onLiveSpeak((reply) => {
          waiting.push(reply);
          playNext();
        }),
        api.onLiveCutSpeech(stop),
        stop,
      ];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
