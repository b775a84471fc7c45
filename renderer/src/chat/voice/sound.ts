/** Sound that came as bytes, played by the browser. */
export interface Sound {
  audio: Uint8Array;
  contentType: string;
}

export interface PlayingSound {
  stop(): void;
}

/** `onEnd` is called later, when the sound has ended or can't be played. */
export type SoundPlayer = (sound: Sound, onEnd: () => void) => PlayingSound;

export const playSound: SoundPlayer = (sound, onEnd) => {
  const url = soundUrl(sound);
  const element = new Audio(url);
  element.onended = onEnd;
  element.onerror = onEnd;
  void element.play().catch(onEnd);
  return {
    stop() {
      element.pause();
      URL.revokeObjectURL(url);
    },
  };
};

export function soundUrl({ audio, contentType }: Sound): string {
  return URL.createObjectURL(new Blob([new Uint8Array(audio)], { type: contentType || "audio/mpeg" }));
}
