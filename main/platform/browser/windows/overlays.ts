/** Questions that the host puts over a page, and the answers that come back. */
import type { Overlay, OverlayAnswer } from "../../../../common/pages/hostMessages.ts";
import type { ShellWindow } from "../../desktopShell.ts";
import { whenPageEnds } from "../../whenPageEnds.ts";
import type { BrowserWindow } from "./browserWindow.ts";

export interface Overlays {
  /** The user's answer; null when the window closes or loads another page first. */
  show(window: ShellWindow, overlay: Overlay): Promise<unknown>;
  answer(answer: OverlayAnswer): void;
}

export function createOverlays(): Overlays {
  const waiting = new Map<number, (answer: unknown) => void>();
  let count = 0;

  function answer({ id, answer }: OverlayAnswer): void {
    waiting.get(id)?.(answer);
    waiting.delete(id);
  }

  return {
    answer,
    show(window, overlay) {
      if (window.destroyed) return Promise.resolve(null);
      const id = ++count;
      const gone = () => answer({ id, answer: null });
      const endWatch = whenPageEnds(window, gone);
      return new Promise((resolve) => {
        waiting.set(id, (value) => {
          endWatch();
          resolve(value);
        });
        (window as BrowserWindow).ask({ id, overlay });
      });
    },
  };
}
