/** While a page records a shortcut, the keys of all the others reach it and do nothing else. */
import type { Program } from "../process/programFrame.ts";

/** Answers whether the shortcuts rest; `onChange` hears each time that they begin or end to. */
export function createShortcutRest({ shell, pages }: Program, onChange: () => void): () => boolean {
  let wake: (() => void) | null = null;
  pages.listen("recordShortcut", (sender, isRecording) => {
    wake?.();
    const window = isRecording === true ? shell.windows.ofSender(sender) : null;
    if (!window) return;
    const end = () => {
      for (const stop of stops) stop();
      wake = null;
      onChange();
    };
    // A page that is gone can't tell that it has ended.
    const stops = [window.on("pageGone", end), window.on("closed", end)];
    wake = end;
    onChange();
  });
  return () => wake !== null;
}
