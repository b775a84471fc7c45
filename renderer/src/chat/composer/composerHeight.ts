/** A text box that grows with its text, up to eight lines. */
const maxLines = 8;

export interface TextareaMetrics {
  lineHeight: number;
  padding: number;
}

export function composerHeight(
  { lineHeight, padding }: TextareaMetrics,
  scrollHeight: number,
): { height: number; scrolls: boolean } {
  if (lineHeight <= 0) return { height: Math.max(0, scrollHeight), scrolls: false };
  const wanted = Math.max(lineHeight + padding, scrollHeight);
  const most = maxLines * lineHeight + padding;
  return { height: Math.min(wanted, most), scrolls: wanted > most };
}

export function textareaMetrics(element: HTMLTextAreaElement): TextareaMetrics {
  const style = getComputedStyle(element);
  const size = (value: string) => Number.parseFloat(value) || 0;
  return {
    lineHeight: size(style.lineHeight),
    padding:
      size(style.paddingTop) +
      size(style.paddingBottom) +
      size(style.borderTopWidth) +
      size(style.borderBottomWidth),
  };
}

/** `text` is what the box holds, or a part of what it is about to hold. */
export function autoGrowComposer(element: HTMLTextAreaElement, text = element.value): void {
  const metrics = textareaMetrics(element);
  // To lay out a long text just to measure it takes time.
  const isFull = metrics.lineHeight > 0 && hasTooManyLines(text);
  const { height, scrolls } = composerHeight(
    metrics,
    isFull ? Number.POSITIVE_INFINITY : textHeight(element),
  );
  element.style.height = `${height}px`;
  element.style.overflowY = scrolls ? "scroll" : "hidden";
}

/** However short they are. */
function hasTooManyLines(text: string): boolean {
  let end = -1;
  for (let line = 0; line < maxLines; line++) {
    end = text.indexOf("\n", end + 1);
    if (end < 0) return false;
  }
  return true;
}

function textHeight(element: HTMLTextAreaElement): number {
  element.style.height = "auto";
  return element.scrollHeight;
}
