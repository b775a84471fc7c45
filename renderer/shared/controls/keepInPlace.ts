import { flushSync } from "react-dom";

/** Makes a change that moves things about, and scrolls so that an element stays under the pointer. */
export function keepInPlace(element: HTMLElement, change: () => void): void {
  const before = element.getBoundingClientRect().top;
  flushSync(change);
  const moved = element.getBoundingClientRect().top - before;
  const scroller = moved === 0 ? null : scrollerOf(element);
  if (scroller) scroller.scrollTop += moved;
}

/** Whether what an element stands in has more than it can show. */
export function isScrolled(element: HTMLElement): boolean {
  const scroller = scrollerOf(element);
  return scroller !== null && scroller.scrollHeight > scroller.clientHeight;
}

export function scrollerOf(element: Element): HTMLElement | null {
  for (let box = element.parentElement; box; box = box.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(box).overflowY)) return box;
  }
  return null;
}
