/** The browser's menu offers to reload or save the page: it comes only where its entries for text are of use. */
export function keepBrowserMenuToText(): void {
  addEventListener("contextmenu", (event) => {
    if (!isOverText(event)) event.preventDefault();
  });
}

const textSelector =
  'a[href], textarea, [contenteditable], input:not([type="checkbox"], [type="radio"], [type="range"])';

function isOverText({ target, clientX, clientY }: MouseEvent): boolean {
  if (target instanceof Element && target.closest(textSelector)) return true;
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return false;
  return [...selection.getRangeAt(0).getClientRects()].some(
    ({ left, right, top, bottom }) =>
      clientX >= left && clientX <= right && clientY >= top && clientY <= bottom,
  );
}
