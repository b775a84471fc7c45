/*
 * Pins relativeTime at the points where its wording changes, with the epoch as the time and the
 * offset as now.
 */
import { expect, test } from "vitest";
import { relativeTime } from "./relativeTime.ts";

const minute = 60;
const hour = 60 * minute;
const day = 24 * hour;

// Ninety seconds is 1.5 minutes, which rounds up to 2m.
test.each([
  [-5, "just now"],
  [44, "just now"],
  [45, "1m ago"],
  [90, "2m ago"],
  [45 * minute, "1h ago"],
  [90 * minute, "2h ago"],
  [22 * hour, "1d ago"],
  [36 * hour, "2d ago"],
  [7 * day, new Date(0).toLocaleDateString()],
])("%d seconds later: %s", (seconds, text) => {
  expect(relativeTime("1970-01-01T00:00:00Z", seconds * 1000)).toBe(text);
});

test("an unreadable time has no text", () => {
  expect(relativeTime("soon", 0)).toBe("");
});
