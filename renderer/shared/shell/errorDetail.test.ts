/*
 * Checks the line of text made of whatever was thrown: errors, strings, records, a number, nothing
 * at all, and a proxy that fails at every property read.
 */
import { expect, test } from "vitest";
import { errorDetailText, fallbackDetail } from "./errorDetail.ts";

test.each([
  [new TypeError("a\n b\u200b"), "TypeError: a b\\u200b"],
  [Object.assign(new Error("  "), { name: "" }), "Error"],
  [" text ", "text"],
  [{ message: "of a record" }, "of a record"],
  [{ message: " " }, "[object Object]"],
  [0, "0"],
  [undefined, fallbackDetail],
  [" ", fallbackDetail],
  [new Proxy({}, { get: () => expect.fail() }), fallbackDetail],
])("errorDetailText %#", (failure, expected) => {
  expect(errorDetailText(failure)).toBe(expected);
});
