const everyMs = 700;

/**
 * Blinks the element that it is given to as `ref`. While an animation goes on, even one of two steps, the browser draws
 * 60 frames a second.
 */
export function blinking(element: HTMLElement | null): (() => void) | undefined {
  if (!element) return;
  const timer = setInterval(() => {
    const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
    element.style.opacity = isCalm || element.style.opacity ? "" : "0.3";
  }, everyMs);
  return () => {
    clearInterval(timer);
    element.style.opacity = "";
  };
}
