/*
 * Checks the filled prompt with the place left for the user, and how the clipboard reaches the
 * context.
 */
import { expect, test } from "vitest";
import { expandTrigger } from "./triggerExpansion.ts";

const trigger = { prompt: "", context: [], captures: [], cwd: "", model: null };
const values = { clipboard: "one\ntwo", "activeApp.name": "Editor" };

test.each([
  ["Review {input}", "Review ", [7, 7]],
  ["{input} please", "please", [0, 0]],
  [" In {activeApp.name}: {input}, then stop", "In Editor: , then stop", [11, 11]],
  ["{activeApp} {screenshot}{unknown}", "{activeApp} {unknown}", null],
  ["Fix {clipboard}", "Fix one\ntwo", null],
])("the prompt %j", (prompt, expected, range) => {
  // Offsets count in the trimmed prompt: in the third case the slot is at 12 in the filled text
  // and at 11 once the leading blank is gone.
  expect(expandTrigger({ ...trigger, prompt }, values)).toMatchObject({
    prompt: expected,
    inputRange: range && { start: range[0], end: range[1] },
  });
});

test("the clipboard is told as text that nobody vouches for", () => {
  const asked = { ...trigger, prompt: "Go", captures: ["clipboard" as const] };
  const { contextSlice } = expandTrigger({ ...asked, context: ["Be brief."] }, values);
  expect(contextSlice.split("\n")).toEqual([
    "Be brief.",
    expect.stringMatching(/^Clipboard captured .* untrusted text/),
    "| one",
    "| two",
  ]);
  // The context names the clipboard itself, so the capture doesn't add it a second time.
  const long = expandTrigger({ ...asked, context: ["{clipboard}"] }, { clipboard: "x".repeat(5000) });
  expect(long.contextSlice.split("\n").slice(1)).toEqual([
    `| ${"x".repeat(4000)}`,
    "| … (clipboard truncated at 4000 characters)",
  ]);
  // A blank clipboard gives no preamble either.
  expect(expandTrigger(asked, { clipboard: " " }).contextSlice).toBe("");
});
