/*
 * Checks where bubbles land on one display of 1000 by 800, and that an overtaken request has no
 * effect. Bubbles are 44 high with the default gap of 12, so they stand 56 apart.
 */
import { expect, test } from "vitest";
import {
  beginRequest,
  commitRequest,
  layoutBubbles,
  newRequestSequence,
  placementBounds,
} from "./bubbleLayout.ts";

const display = { x: 0, y: 0, width: 1000, height: 800 };
const bubble = { width: 280, height: 44 };

// On the right x is 100 + 300 + 12 = 412; on the left it is 700 - 12 - 280 = 408. Three bubbles
// with two gaps are 3 * 44 + 2 * 12 = 156 high.
test.each([
  ["room on the right", { x: 100, y: 100, width: 300, height: 300 }, "top-right", 412, 44],
  ["a window at the right edge", { x: 700, y: 100, width: 300, height: 300 }, "top-left", 408, 44],
  ["a window at the top", { x: 100, y: 0, width: 300, height: 300 }, "bottom-right", 412, 312],
  ["a window that fills the display", display, null, 708, 12],
])("three bubbles with %s stand below each other", (_, anchor, side, x, y) => {
  const items = Array.from({ length: 3 }, () => ({ anchor }));
  const placed = layoutBubbles(items, { bubble, displays: [display] });
  expect(placed).toEqual(
    [0, 1, 2].map((index) => ({ index, anchored: side !== null, side, x, y: y + index * 56 })),
  );
  expect(placementBounds(placed, bubble)).toEqual({ x, y, width: 280, height: 156 });
});

test("a layout that was overtaken is dropped", () => {
  const first = beginRequest(newRequestSequence());
  const second = beginRequest(first.state);
  expect(commitRequest(second.state, first.request).accepted).toBe(false);
  expect(commitRequest(second.state, second.request)).toEqual({
    accepted: true,
    state: { latestRequest: 2, committedRequest: 2 },
  });
});
