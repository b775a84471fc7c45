/** While the page speaks, nobody listens: the program must not hear itself. */
let holds = 0;

/** Holds the microphone back until the result is called. */
export function holdPlayback(): () => void {
  let isHeld = true;
  holds++;
  return () => {
    if (isHeld) holds--;
    isHeld = false;
  };
}

export function isPlaybackHeld(): boolean {
  return holds > 0;
}
