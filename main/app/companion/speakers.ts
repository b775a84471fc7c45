import type { ShellWindow } from "../../platform/desktopShell.ts";
import { whenPageEnds } from "../../platform/whenPageEnds.ts";

export interface SpeakersOptions {
  /** Ends once nobody is in the middle of a sentence. */
  quiet(): Promise<void>;
  /** The program begins to speak, or has ended. */
  onChange(isSpeaking: boolean): void;
}

/** Knows which windows play something aloud, so that the program doesn't take its own voice for the user's. */
export function createSpeakers({ quiet, onChange }: SpeakersOptions) {
  /** Those that speak or wait until they may, each with the end of the watch over it. */
  const speakers = new Map<ShellWindow, () => void>();
  let isSpeaking = false;

  function end(window: ShellWindow): void {
    speakers.get(window)?.();
    speakers.delete(window);
    if (!isSpeaking || speakers.size > 0) return;
    isSpeaking = false;
    onChange(false);
  }

  return {
    isSpeaking: () => isSpeaking,
    /** The window may speak once this ends. */
    async begin(window: ShellWindow): Promise<void> {
      if (!speakers.has(window)) {
        const endWatch = whenPageEnds(window, () => end(window));
        speakers.set(window, endWatch);
      }
      await quiet();
      if (isSpeaking || !speakers.has(window)) return;
      isSpeaking = true;
      onChange(true);
    },
    end,
  };
}
