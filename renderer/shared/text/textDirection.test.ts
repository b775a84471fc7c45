/*
 * The first letter decides, past digits and punctuation; without one it is ltr.
 */
import { expect, test } from "vitest";
import { textDirection } from "./textDirection.ts";

test.each([
  ["שלום world", "rtl"],
  ["1. (مرحبا)", "rtl"],
  ["Say שלום", "ltr"],
  ["123 …", "ltr"],
])("the direction of %s", (text, expected) => {
  expect(textDirection(text)).toBe(expected);
});
