import type { Page } from "puppeteer-core";
import { until } from "../testing/browserWindows.ts";
import type { StartedProgram } from "./startedProgram.ts";

/** Opens the overlay by its keys, which are taken a moment after the first window is there. */
export async function openOverlay({ chat, window }: StartedProgram): Promise<Page> {
  const { keyboard } = chat;
  await keyboard.down("Alt");
  await keyboard.down("Shift");
  await until(async () => {
    await keyboard.press("KeyI");
    const targets = chat.browser().targets();
    return targets.some((target) => target.url().endsWith("/overlay.html"));
  }, "the overlay");
  return window("overlay");
}
