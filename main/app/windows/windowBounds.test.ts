/*
 * Checks both halves of keeping a window's place: when it is saved, and what is made of it at the
 * next start. The test shell stands for the real windows, and a hand-driven `schedule` for the
 * timer, so no test has to wait.
 */
import { expect, test } from "vitest";
import { createTestShell } from "../../../testing/testShell.ts";
import type { Rect } from "../../platform/desktopShell.ts";
import { persistWindowBounds, restoredBounds } from "./windowBounds.ts";

test("a window's place is kept once it rests, at once when it closes, and never after", () => {
  const window = createTestShell().windows.create({ width: 800, height: 600 });
  const saved: Rect[] = [];
  let waiting = () => {};
  persistWindowBounds(
    window,
    (bounds) => saved.push(bounds),
    (action) => {
      // Holds only the latest action; calling `waiting()` plays the end of the delay.
      waiting = action;
      return () => {
        waiting = () => {};
      };
    },
  );
  window.setBounds({ x: 10 });
  window.setBounds({ width: 900 });
  expect(saved).toEqual([]);
  waiting();
  window.setBounds({ y: 20 });
  // Kept from before the close, because cancelling replaces `waiting` but can't take back an
  // action already under way.
  const late = waiting;
  window.close();
  late();
  expect(saved).toEqual([
    { x: 10, y: 0, width: 900, height: 600 },
    { x: 10, y: 20, width: 900, height: 600 },
  ]);
});

const display = { x: 0, y: 0, width: 1600, height: 900 };
// The screen that is gone begins at x 1600, just where the display ends: touching edges don't
// count as overlap.
test.each([
  ["nothing", undefined, { width: 980, height: 720 }],
  ["a place", { x: 40, y: 60, width: 1200, height: 900 }, { x: 40, y: 60, width: 1200, height: 900 }],
  ["a screen that is gone", { x: 1600, y: 0, width: 1200, height: 800 }, { width: 1200, height: 800 }],
  ["no size", { x: 5, y: 5, width: 0, height: 0 }, { x: 5, y: 5, width: 980, height: 720 }],
])("a window opens where %s was kept", (_, saved, expected) => {
  const displays = [{ id: 1, bounds: display, workArea: display, scale: 1 }];
  expect(restoredBounds(saved, { width: 980, height: 720 }, displays)).toEqual(expected);
});
