// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { blinking } from "./blinking.ts";

test("an element blinks until it goes, and rests for those who want no motion", () => {
  vi.useFakeTimers();
  let isCalm = false;
  vi.stubGlobal("matchMedia", () => ({ matches: isCalm }));
  try {
    const dot = document.createElement("i");
    const looks = () => {
      // Runs one tick of the interval, so three looks see dimmed, clear, dimmed.
      vi.advanceTimersToNextTimer();
      return dot.style.opacity;
    };
    const end = blinking(dot);
    expect([looks(), looks(), looks()]).toEqual(["0.3", "", "0.3"]);
    // The last look left the dot dimmed: the first calm tick clears it, and the second must not
    // dim it again.
    isCalm = true;
    expect([looks(), looks()]).toEqual(["", ""]);
    end?.();
    expect(vi.getTimerCount()).toBe(0);
  } finally {
    vi.unstubAllGlobals();
    vi.useRealTimers();
  }
});
