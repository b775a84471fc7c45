/*
 * Joins a microphone session to a queue of spoken replies. A reply passes from `waiting` through a
 * hold on playback to the sound, and its end releases the hold, acknowledges the reply and starts
 * the next. The microphone's state is copied into the same store, so a view needs only one. No
 * reply arrives before `follow` is called, and the function it returns ends both playback and
 * microphone.
 */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { SpokenReply } from "../../../../common/voice/voiceRecords.ts";
import { createStore } from "../../../shared/state/store.ts";
import { createDictationSession, type DictationState } from "../../../shared/voice/dictationClient.ts";
import { holdPlayback } from "../../../shared/voice/playbackHold.ts";
import { type PlayingSound, playSound, type SoundPlayer } from "./sound.ts";

export interface LiveSpeechPlayerOptions {
  /** What is being said; empty once the sentence is complete. */
  onTranscript(text: string): void;
  /** For `dictationErrorText`. */
  onError(reason: string): void;
  play?: SoundPlayer;
}

/**
 * The window's ears and voice in a spoken conversation. It plays what the program says, one reply after the other, and
 * tells it when each has been heard.
 */
export function createLiveSpeechPlayer(
  api: PageApi,
  { onTranscript, onError, play = playSound }: LiveSpeechPlayerOptions,
) {
  const store = createStore({
    micState: "idle" as DictationState,
    speakingNow: false,
    /** The last reply, when it had no sound. */
    unspoken: "",
  });
  const microphone = createDictationSession(api, {
    idleStop: false,
    live: true,
    onText: onTranscript,
    // The main process runs what was said.
    onUtterance: () => onTranscript(""),
    onError(reason) {
      void api.liveUnheard().catch(() => {});
      onError(reason);
    },
  });
  let waiting: SpokenReply[] = [];
  let stopPlaying: (() => void) | null = null;

  const acknowledge = (id: string) => void api.liveSpoken(id).catch(() => {});

  function playNext(): void {
    if (stopPlaying) return;
    const reply = waiting.shift();
    if (!reply) {
      store.set({ speakingNow: false });
      return;
    }
    const { id, text, audio, contentType } = reply;
    // A reply with sound clears the text of an earlier one that had none.
    store.set({ unspoken: audio?.length ? "" : text });
    if (!audio?.length) {
      acknowledge(id);
      playNext();
      return;
    }
    const hold = holdPlayback(api);
    // Stays null until the hold is granted, so `finish` must cope with a reply that is cut before
    // it could be heard.
    let sound: PlayingSound | null = null;
    const finish = () => {
      if (stopPlaying !== finish) return;
      stopPlaying = null;
      sound?.stop();
      hold.release();
      acknowledge(id);
      playNext();
    };
    // Set before the hold is granted, so that a reply arriving meanwhile waits its turn and a cut
    // reaches this one too.
    stopPlaying = finish;
    void hold.granted.then(() => {
      // A grant that comes after a cut must not start the sound.
      if (stopPlaying !== finish) return;
      store.set({ speakingNow: true });
      sound = play({ audio, contentType }, finish);
    });
  }

  function stopPlayback(): void {
    // With 3 and 4 waiting while 2 plays, 3 and 4 are acknowledged here and 2 by `finish`. The
    // queue has to be empty by then, or `finish` would start 3.
    for (const { id } of waiting) acknowledge(id);
    waiting = [];
    stopPlaying?.();
  }

  return {
    store,
    startMic: microphone.start,
    stopMic: microphone.stop,
    stopPlayback,
    follow(): () => void {
      const ends = [
        api.onLiveSpeak((reply) => {
          waiting.push(reply);
          playNext();
        }),
        api.onLiveCutSpeech(stopPlayback),
        microphone.store.subscribe(() => store.set({ micState: microphone.store.get().state })),
        stopPlayback,
        microphone.dispose,
      ];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
