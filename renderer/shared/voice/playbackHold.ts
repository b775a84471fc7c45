import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";

export interface PlaybackHold {
  /** The page may speak once this ends, when nobody is in the middle of a sentence. */
  granted: Promise<void>;
  release(): void;
}

let holds = 0;
let granted = Promise.resolve();

/** While a page speaks, nobody is heard in any window: the program must not listen to itself. */
export function holdPlayback(api: Pick<PageApi, "beginSpeaking" | "endSpeaking">): PlaybackHold {
  if (holds++ === 0) granted = api.beginSpeaking().catch(() => {});
  let isHeld = true;
  return {
    granted,
    release() {
      if (!isHeld) return;
      isHeld = false;
      if (--holds === 0) void api.endSpeaking().catch(() => {});
    },
  };
}
