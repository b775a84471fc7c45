/** While a page records a shortcut, the keys of all the others reach it and do nothing else. */
import { whenPageEnds } from "../../platform/whenPageEnds.ts";
import type { Program } from "../process/programFrame.ts";

/** Returns what tells whether the shortcuts rest. `onChange` runs each time that a rest begins or ends. */
export function createShortcutRest({ shell, pages }: Program, onChange: () => void): () => boolean {
  let wake: (() => void) | null = null;
  pages.listen("recordShortcut", (sender, isRecording) => {
    wake?.();
    const window = isRecording === true ? shell.windows.ofSender(sender) : null;
    if (!window) return;
    const end = () => {
      endWatch();
      wake = null;
      onChange();
    };
    // A page that is gone can't tell that it has ended.
    const endWatch = whenPageEnds(window, end);
    wake = end;
    onChange();
  });
  return () => wake !== null;
}
