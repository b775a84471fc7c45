/** What the desktop needs to know of a page to move its window and to cut it to what is drawn. */

/** Whether a place in the page is one by which the user moves the window. */
export function movesWindow(target: EventTarget | null): boolean {
  return target instanceof Element && getComputedStyle(target).getPropertyValue("app-region") === "drag";
}

/** Tells when the page may look different, once for changes that come together. */
export function watchDrawing(drawn: () => void): void {
  let isTold = false;
  const tell = () => {
    if (isTold) return;
    isTold = true;
    setTimeout(() => {
      isTold = false;
      drawn();
    }, 50);
  };
  const everything = { attributes: true, characterData: true, childList: true, subtree: true };
  new MutationObserver(tell).observe(document, everything);
  for (const event of ["transitionend", "animationend", "resize"]) addEventListener(event, tell);
}
