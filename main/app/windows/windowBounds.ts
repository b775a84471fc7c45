/** Keeps a window's place from one start to the next. */
import type { WindowBounds } from "../../../common/settings/settings.ts";
import type { Display, Rect, ShellWindow } from "../../platform/desktopShell.ts";

const saveDelayMs = 400;

/**
 * Saves once the window has rested for the delay, and at once when it closes. `schedule` answers
 * the way to cancel, and can be replaced to control time.
 */
export function persistWindowBounds(
  window: ShellWindow,
  save: (bounds: Rect) => void,
  schedule = (action: () => void, ms: number) => {
    const timer = setTimeout(action, ms);
    return () => clearTimeout(timer);
  },
): void {
  let cancel = () => {};
  let isClosing = false;
  const later = () => {
    // Each move starts the wait anew, so a drag leads to one save and not to hundreds.
    cancel();
    cancel = schedule(() => {
      if (!isClosing && !window.destroyed) save(window.bounds);
    }, saveDelayMs);
  };
  window.on("moved", later);
  window.on("resized", later);
  window.on("closing", () => {
    cancel();
    // A repeated "closing" saves nothing more.
    if (!isClosing) save(window.bounds);
    isClosing = true;
  });
}

/** The saved place, or only its size when no display shows it any more. */
export function restoredBounds(
  saved: WindowBounds | undefined,
  fallback: { width: number; height: number },
  displays: readonly Display[],
): WindowBounds {
  const { x, y, width, height }: WindowBounds = saved ?? fallback;
  // `||` and not `??`, so that a saved width or height of 0 also gives way to the fallback.
  const size = { width: width || fallback.width, height: height || fallback.height };
  if (x === undefined || y === undefined) return size;
  const area = { x, y, ...size };
  return displays.some(({ workArea }) => meets(area, workArea)) ? area : size;
}

/**
 * Strict comparisons: rectangles that only share an edge don't meet, but one pixel of overlap is
 * enough.
 */
function meets(one: Rect, other: Rect): boolean {
  return (
    one.x < other.x + other.width &&
    other.x < one.x + one.width &&
    one.y < other.y + other.height &&
    other.y < one.y + one.height
  );
}
