/** A text box that grows with its text, up to eight lines. */
const mostLines = 8;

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
  const most = mostLines * lineHeight + padding;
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

export function autoGrowComposer(element: HTMLTextAreaElement): void {
  element.style.height = "auto";
  const { height, scrolls } = composerHeight(textareaMetrics(element), element.scrollHeight);
  element.style.height = `${height}px`;
  element.style.overflowY = scrolls ? "auto" : "hidden";
}
