import type { ShellWindow, Unsubscribe } from "./desktopShell.ts";

/** Runs when a window's page goes, alone or with the window. Until then, the result takes it back. */
export function whenPageEnds(window: ShellWindow, run: () => void): Unsubscribe {
  const ends = (["pageGone", "closed"] as const).map((event) => window.on(event, run));
  return () => {
    for (const end of ends) end();
  };
}
