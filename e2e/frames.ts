/** How smoothly a page draws. */
import type { Page } from "puppeteer-core";

/** The times between drawn frames until half a second after a condition holds, which is written for the page. */
export function framesUntil(page: Page, condition: string): Promise<number[]> {
  return page.evaluate(`new Promise((resolve) => {
    const frames = [];
    let last = performance.now();
    let after = 0;
    (function frame(now) {
      frames.push(now - last);
      last = now;
      if (${condition}) after++;
      if (after > 30) resolve(frames);
      else requestAnimationFrame(frame);
    })(last);
  })`) as Promise<number[]>;
}

/** The condition that a place of the page, as a rule the conversation, holds a text. */
export function holds(text: string, place = "main [class*=list]"): string {
  return `document.querySelector(${JSON.stringify(place)})?.textContent.includes(${JSON.stringify(text)})`;
}
