/** How smoothly a page draws. */
import type { Page } from "puppeteer-core";
import { report } from "../testing/bench.ts";

/**
 * The times between drawn frames, in milliseconds, from before something is done until half a second after a condition
 * holds, which is written for the page.
 */
export async function framesDrawn(
  page: Page,
  act: () => Promise<unknown>,
  condition: string,
): Promise<number[]> {
  await page.evaluate(`void (globalThis.framesDrawn = new Promise((resolve) => {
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
  }))`);
  await act();
  return (await page.evaluate("framesDrawn")) as number[];
}

export async function reportLongestFrame(
  page: Page,
  what: string,
  act: () => Promise<unknown>,
  condition: string,
): Promise<void> {
  report(`longest frame, ${what}`, Math.max(...(await framesDrawn(page, act, condition))), "ms");
}

/** The condition that a place of the page, as a rule the conversation, holds a text. */
export function holds(text: string, place = "main [class*=list]"): string {
  return `document.querySelector(${JSON.stringify(place)})?.textContent.includes(${JSON.stringify(text)})`;
}
