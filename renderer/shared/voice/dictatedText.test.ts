/*
 * Checks insertDictation in two steps: where words and blanks land, then how a later version of
 * the same utterance finds its place in an edited text.
 */
import { expect, test } from "vitest";
import { insertDictation } from "./dictatedText.ts";

test.each([
  ["behind a text", "Find ", null, "it", "Find it|"],
  ["into an empty slot between words", "File x of y", { start: 5, end: 6 }, "a b", "File a b| of y"],
  ["where words would touch", "Fileof", { start: 4, end: 4 }, "it", "File it| of"],
])("what was said is put %s", (_, text, place, said, expected) => {
  const { text: written = "", caret = 0 } = insertDictation(text, place, said) ?? {};
  // The bar marks the caret, which stands before an added blank.
  expect(`${written.slice(0, caret)}|${written.slice(caret)}`).toBe(expected);
});

test.each([
  ["typed behind it", "Find it now", "Find them now"],
  ["put before it", "Ask.\n\nFind it", "Ask.\n\nFind them"],
  ["changed in it", "Found it", null],
])("what was %s while the user spoke on stays", (_, changed, expected) => {
  const written = insertDictation("", null, "Find it");
  // "Ask." and two line breaks move the range from 0–7 to 6–13.
  expect(insertDictation(changed, written, "Find them")?.text ?? null).toBe(expected);
});
