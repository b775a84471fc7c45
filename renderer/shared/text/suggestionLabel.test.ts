/*
 * Checks suggestionLabel's wording: the intent alone, or with its destination when that has a
 * label that isn't empty.
 */
import { expect, test } from "vitest";
import { suggestionLabel } from "./suggestionLabel.ts";

test.each([
  [{ intent: 'say "hi"' }, '"say \\"hi\\""'],
  [{ intent: "build", destination: { label: "" } }, '"build"'],
  [{ intent: "build", destination: { label: "~/mivo" } }, '"build" in "~/mivo"'],
])("%j", (suggestion, expected) => {
  expect(suggestionLabel(suggestion)).toBe(expected);
});
