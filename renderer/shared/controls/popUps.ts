/** One rule for all pop-ups of a page: Escape closes the topmost thing, and nothing else happens for that key press. */
import { type RefObject, useEffect, useRef } from "react";

const consumed = new WeakSet<Event>();

/** Whether something on the page has used this key press already. */
export function escapeConsumed(event: Event): boolean {
  return consumed.has(event) || event.defaultPrevented;
}

export function consumeEscape(event: Event): void {
  consumed.add(event);
}

/** Gives the keyboard back when what had it goes away; whatever took it meanwhile keeps it. */
export function returnFocus(to: Element | null | undefined): void {
  if (document.activeElement !== document.body) return;
  if (to instanceof HTMLElement) to.focus({ preventScroll: true });
}

/** Closes an open pop-up on Escape, before the page's other keys are looked at. */
export function useCloseOnEscape(isOpen: boolean, close: () => void): void {
  useEffect(() => {
    if (!isOpen) return;
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.isComposing) return;
      consumeEscape(event);
      close();
    };
    document.addEventListener("keydown", onKey, true);
    return () => document.removeEventListener("keydown", onKey, true);
  }, [isOpen, close]);
}

/** For a dialog that stands over the page as long as it is drawn. */
export function useModalDialog(): RefObject<HTMLDialogElement | null> {
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => {
    const opener = document.activeElement;
    dialog.current?.showModal();
    return () => returnFocus(opener);
  }, []);
  return dialog;
}
