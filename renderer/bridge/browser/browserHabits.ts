/** What a browser does by itself, and what a window of the program must not do. */

import { platform } from "./hostPort.ts";

export interface BrowserHabitsOptions {
  /** Shows an address in the user's own browser. */
  open(url: string): void;
}

/** Listens at the window, which hears last: what the page has taken is left alone. */
export function endBrowserHabits({ open }: BrowserHabitsOptions): void {
  const denyWindowOpen: typeof window.open = (url) => {
    if (url) open(new URL(url, location.href).href);
    return null;
  };
  // Left to itself, the browser would show a window of its own before the host can close it.
  window.open = denyWindowOpen;
  const openOutside = (event: MouseEvent) => followLink(event, open);
  addEventListener("click", openOutside);
  addEventListener("auxclick", openOutside);
  addEventListener("dragover", refuseDrop);
  addEventListener("drop", refuseDrop);
  addEventListener("keydown", (event) => {
    // With Ctrl, a Mac edits text.
    const isCommand = (platform === "darwin" ? event.metaKey : event.ctrlKey) && !event.altKey;
    const isBrowsers = isCommand && browserKeys.has(event.key.toLowerCase());
    if (isBrowsers || browserFunctionKeys.has(event.key)) event.preventDefault();
  });
}

/** New windows and tabs, save, print, open, and the pages of the browser itself: the program has none of them. */
const browserKeys = new Set(["n", "t", "s", "p", "o", "u", "h", "j", "d"]);

/** Help, a reload that would lose what is being written, and a caret in the page. */
const browserFunctionKeys = new Set(["F1", "F5", "F7"]);

/**
 * Links to the web open in the user's browser, before this one would open a window for them. Others lead nowhere,
 * but to a place in the page itself.
 */
function followLink(event: MouseEvent, open: (url: string) => void): void {
  const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
  if (!link || event.defaultPrevented || link.download) return;
  const isInPage = link.hash && !link.target && link.href.startsWith(`${location.href.split("#")[0]}#`);
  if (isInPage) return;
  event.preventDefault();
  if (link.origin !== location.origin) open(link.href);
}

/** The browser would open a file or a link that nobody takes. Text goes into a field as usual. */
function refuseDrop(event: DragEvent): void {
  const { target, dataTransfer } = event;
  const isField =
    target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));
  if (event.defaultPrevented || !dataTransfer || (isField && !dataTransfer.types.includes("Files"))) return;
  event.preventDefault();
  dataTransfer.dropEffect = "none";
}
