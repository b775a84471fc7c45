/*
 * Checks the pure text functions of the bell and of the profile button with tables of inputs and
 * expected texts. Nothing is rendered.
 */
import { expect, test } from "vitest";
import { notificationAge } from "./notificationText.ts";
import { creditText, profileInitials } from "./profileText.ts";

const hour = 3600;
// The cases sit at the rounding edges: 23.5 hours round to 24, which carries over into one day.
test.each([
  [-5, "just now"],
  [59, "just now"],
  [90, "2 minutes ago"],
  [3570, "1 hour ago"],
  [23.5 * hour, "1 day ago"],
  [10 * 24 * hour, "1 week ago"],
  [100 * 24 * hour, "14 weeks ago"],
])("a notice of %d seconds ago came %s", (seconds, expected) => {
  const now = Date.parse("2031-05-01T12:00:00Z");
  expect(notificationAge(new Date(now - seconds * 1000).toISOString(), now)).toBe(expected);
  expect(notificationAge("once", now)).toBe("");
});

test.each([
  ["  Ada  King Lovelace ", "AL"],
  ["ada@example.com", "A"],
  ["éva", "É"],
  [" ", ""],
])("initials of %j", (name, expected) => {
  expect(profileInitials(name)).toBe(expected);
});

// Undefined means no answer yet, null an answer without credit, and a formatted balance is
// trimmed.
test.each([
  [true, undefined, "Checking…"],
  [true, null, "Unavailable"],
  [false, null, "Not connected"],
  [true, { amount: 12.5, currency: "USD", formatted: " $12.50 " }, "$12.50"],
])("credit of %s and %j", (configured, credit, expected) => {
  expect(creditText(configured, credit)).toBe(expected);
});
