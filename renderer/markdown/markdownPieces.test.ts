/*
 * Runs the two cutters on sample texts and compares the pieces they return, without drawing
 * anything. Most samples weigh more than 2000, as a lighter text comes back from `markdownPieces`
 * whole and uncut. The checks look at where a cut falls, which kind each piece has and whether the
 * lines of the text survive. `typedPieces` has a test of its own, since it keeps Markdown marks as
 * text and takes only fences out.
 */
import { expect, test } from "vitest";
import { markdownPieces, typedPieces } from "./markdownPieces.ts";

/**
 * Weighs 2502, so it fills a piece alone and whatever block follows must start the next one.
 */
const long = `${"word ".repeat(500)}\n\n`;
const rows = (count: number) => "| a | b |\n".repeat(count);
const table = `| A | B |\n|---|--:|\n${rows(300)}`;

// In the formula case the text has 87 letters, but its 20 formulas count 200 each: 4087 is over
// the limit.
test.each([
  ["between paragraphs", `${long}next\n`, ["next\n"]],
  ["a list goes on", `${long}- one\n\n- two\n\nafter`, ["- one\n\n- two\n\nafter"]],
  ["a long list goes on", `- one\n\n  ${long}- two\n\nafter`, ["after"]],
  ["a fence is open", `\`\`\`\n\`\`\`js\n${long}code\n\`\`\`\n\nafter`, ["after"]],
  ["a formula is open", `$$\n${long}x\n$$\n\nafter`, ["after"]],
  ["formulas take their time", `${"$x$ ".repeat(20)}\n\nafter`, ["after"]],
])("a long text is cut: %s", (_, text, rest) => {
  const { pieces } = markdownPieces(text);
  expect(pieces.map((piece) => piece.text).join("")).toBe(text);
  expect(pieces.slice(1).map((piece) => piece.text)).toEqual(rest);
});

// A row weighs 9 and a step ends before it passes 1000, so 300 rows come as 111, 111 and 78.
test("a long table is cut into steps of rows, each with the head; what stands around it is apart", () => {
  const { pieces } = markdownPieces(`before\n\n${table}\nafter`);
  expect(pieces.map(({ kind }) => kind)).toEqual(["markdown", "markdown", "rows", "rows", "markdown"]);
  const steps = pieces.slice(1, -1).map(({ text }) => text);
  expect(steps.every((text) => text.startsWith("| A | B |\n|---|--:|\n| a | b |"))).toBe(true);
  expect(steps.join("").split("| a | b |")).toHaveLength(301);
});

// Numbers follow the first mention in the text: n is 1, though m is defined and mentioned before
// it further down.
test("definitions hold for every piece that speaks of them; what looks like one in code is none", () => {
  const code = "```\n[key]: 1,\n```\n\n";
  const { pieces, notes } = markdownPieces(
    `${long}see [B] and[^n], not [key]\n\n${long}and [text][b][^m][^n]\n\n${code}[b]: https://x.y\n[^n]: A note\n[^m]: More\n`,
  );
  const about = (words: string) => pieces.find(({ text }) => text.includes(words))?.text;
  expect(about("see [B]")).toMatch(/not \[key\]\n\n\[b\]: https:\/\/x.y\n\n\[\^n\]: A note\n$/);
  expect(about("and [text]")).toContain("[^m]: More");
  expect(pieces.at(-1)).toEqual({ kind: "notes", text: "[^n][^m]\n\n[^n]: A note\n\n[^m]: More\n" });
  expect([...notes]).toEqual([
    ["n", 1],
    ["m", 2],
  ]);
});

// In the list with code, each step holds two items of over 10,000 letters. It still counts as a
// list, because code weighs a fifth: about 4200 a step.
test.each([
  ["a list", "- item\n  more\n\n".repeat(500), "markdown", "rows"],
  ["a list with code", `- a\n\n  ~~~\n${"  code\n".repeat(1500)}  ~~~\n\n`.repeat(6), "markdown", "rows"],
  ["code", `\`\`\`js\n${"code\n".repeat(3000)}\`\`\``, "code", "lines"],
  ["code of endless lines", `\`\`\`\n${`${"x".repeat(20_000)}\n`.repeat(3)}\`\`\``, "code", "lines"],
  ["data", `{\n${'  "key": "https://a.b",\n'.repeat(500)}}`, "plain", "plain"],
  ["a diff", "+ a\n- b\n".repeat(2000), "plain", "plain"],
  ["what can't be cut", "> quoted\n".repeat(2000), "plain", "plain"],
])("%s that is long comes in steps, and none of it is lost", (_, text, first, next) => {
  const { pieces } = markdownPieces(text);
  expect(pieces.length).toBeGreaterThan(2);
  expect(new Set(pieces.slice(1).map(({ kind }) => kind))).toEqual(new Set([next]));
  expect(pieces[0]?.kind).toBe(first);
  // Steps of code lose their fence and steps of a list may gain blank lines, so neither is
  // compared.
  const lines = (all: string) => all.split("\n").filter((line) => line && !line.startsWith("```"));
  expect(lines(pieces.map((piece) => piece.text).join("\n"))).toEqual(lines(text));
});

test("empty lines without end are no work", () => {
  const [piece] = markdownPieces(`a${"\n".repeat(300_000)}b`).pieces;
  expect(piece?.text.length).toBeLessThan(1000);
});

// The tildes inside the backtick fence don't close it, and the last fence, never closed, is code
// up to the end.
test("what was typed stands as it was written, but for code blocks", () => {
  const before = "  def __init__(self):\n    *a*\n\n1. $5$ ```b```";
  const code = "x = `1`\n\n  ~~~";
  expect(typedPieces(`${before}\n\n\`\`\`py\n${code}\n\`\`\`\n    after\n~~~\nopen`).pieces).toEqual([
    { kind: "plain", text: before },
    { kind: "code", text: code },
    { kind: "plain", text: "    after" },
    { kind: "code", text: "open" },
  ]);
});
