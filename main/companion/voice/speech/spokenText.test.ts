/*
 * Pins down how results are put into words: what tools did becomes one sentence, and written
 * answers become text fit for reading aloud, whole or in pieces. The cases are tables of input and
 * exact output, so a change of wording shows up here.
 */
import { expect, test } from "vitest";
import { condenseForSpeech, speechChunks } from "./spokenText.ts";
import { toolOutcomeSentence } from "./toolOutcome.ts";

const call = (tool: string) => ({ type: "tool_call", tool });
const result = (tool: string, fields: object) => ({ type: "tool_result", tool, ...fields });
/**
 * A call and its result are two events but one tool, so twelve of these pairs are counted as 12
 * and not 24.
 */
const read = [call("read_file"), result("read_file", { exitCode: 0 })];

test.each([
  ["nothing ran", [{ type: "assistant_done", text: "Hi" }], ""],
  ["one succeeded", read, "One tool ran and succeeded."],
  ["many succeeded", Array(12).fill(read).flat(), "12 tools ran and succeeded."],
  [
    "an error counts whatever the exit code",
    [...read, call("run_command"), result("run_command", { exitCode: 0, error: true })],
    "Two tools ran; read file succeeded; the run command failed.",
  ],
  [
    "a denied call has no row of its own",
    [result("run_command", { exitCode: null, denied: true }), ...read],
    "Two tools ran; read file succeeded; run command was not approved.",
  ],
  [
    "three names, cut off and unanswered calls",
    [
      ...["glob", "grep", "locate"].flatMap((tool) => [call(tool), result(tool, { aborted: true })]),
      call("x y"),
    ],
    "Four tools ran; glob, grep, and locate were cancelled; a tool did not report a result.",
  ],
])("what tools did is said: %s", (_, events, expected) => {
  expect(toolOutcomeSentence(events)).toBe(expected);
});

// The length cases show the limit: 200 words of five characters are cut to 90, which is 450 before
// trimming. Where a sentence ends earlier, the cut falls there, so the run of "c" is dropped
// whole.
test.each([
  ["code and links", "See `npm test` and [the page](https://x.test/a).", "See npm test and the page."],
  ["a picture that leads somewhere", "[![A cat](cat.png)](https://x.test) sits.", "A cat sits."],
  ["much that looks like links", "![a](".repeat(100_000), "![a](".repeat(90)],
  ["an open block", "Run:\n```sh\nrm x", "Run: (code omitted)"],
  ["headings and lists", "# Plan\n- first\n2) second!\n> so", "Plan. first. second! so."],
  ["emphasis", "**Very** _good_ *file* some_name_here", "Very good file some_name_here"],
  [
    "paths, not dates",
    "/home/me/notes/plan.txt of 12/31/2024 in src/a/b.ts",
    "plan.txt of 12/31/2024 in b.ts",
  ],
  ["a long sentence", `${"word ".repeat(200)}`, "word ".repeat(90).trim()],
  ["long text ends with a sentence", `${"A b. ".repeat(80)}${"c".repeat(200)}`, "A b. ".repeat(80).trim()],
])("an answer is made speakable: %s", (_, text, expected) => {
  expect(condenseForSpeech(text)).toBe(expected);
});

test("the first piece of a long reply is its first sentence", () => {
  // The sixty sentences come to 1200 characters, so with at most 500 in a piece they need several.
  const [first, ...others] = speechChunks(`Well then. ${"This is a sentence. ".repeat(60)}`);
  expect(first).toBe("Well then.");
  expect(others.length).toBeGreaterThan(1);
  expect(Math.max(...others.map(({ length }) => length))).toBeLessThanOrEqual(500);
  // Blank text gives no pieces at all, not one empty piece.
  expect(speechChunks("  ")).toEqual([]);
});
