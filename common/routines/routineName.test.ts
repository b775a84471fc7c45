/*
 * Puts each text through both naming functions, which differ in limit and fallback: 35 letters and
 * `_bcd` make 39 characters, which fit into 40 but not into 36.
 */
import { expect, test } from "vitest";
import { routineNameFromSentence, routineNameFromTitle } from "./routineName.ts";

test.each([
  ["Fix the CI, (flaky) tests!", "fix_the_ci_flaky_tests", "fix_the_ci_flaky_tests"],
  ["?!", "routine_from_session", "new_routine"],
  ["2 things", "routine_from_session", "new_routine"],
  [`${"a".repeat(35)} bcd efg`, `${"a".repeat(35)}_bcd`, "a".repeat(35)],
])("%j names a routine", (text, ofTitle, ofSentence) => {
  expect([routineNameFromTitle(text), routineNameFromSentence(text)]).toEqual([ofTitle, ofSentence]);
});
