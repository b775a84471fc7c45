/*
 * Pins down which patterns can't be bound to lines as a whole, and which texts each branch of a
 * pattern is sure to need.
 */
import { expect, test } from "vitest";
import { boundToLines, requiredTexts } from "./linePattern.ts";

test.each(["\\p{L}", "(a)\\1", "[\\W]", "[\t-z]", "\\x0a"])("/%s/ is matched line by line", (source) => {
  expect(boundToLines(source)).toBeNull();
});

// In `ab?c` the `b` may be missing, so it splits the text into `a` and `c`.
test.each([
  ["needle", [["needle"]]],
  ["a\\.b\\bc", [["a.b", "c"]]],
  ["ab?c+d{0,2}e", [["a", "c", "e"]]],
  ["x[ab]y.z\\w", [["x", "y", "z"]]],
  ["😀a", [["a"]]],
  ["a(b|(c)[)])*d|e\\(", [["a", "d"], ["e("]]],
  ["a|\\w", [["a"], []]],
  ["\\x41b", [[]]],
])("/%s/ needs %j", (source, texts) => {
  expect(requiredTexts(source)).toEqual(texts);
});
