import { expect, test } from "vitest";
import { markdownPieces } from "./markdownPieces.ts";

const long = `${"word ".repeat(500)}\n\n`;

test.each([
  ["between paragraphs", `${long}next\n`, ["next\n"]],
  ["a list goes on", `${long}- one\n\n- two\n\nafter`, ["after"]],
  ["a fence is open", `\`\`\`\n\`\`\`js\n${long}code\n\`\`\`\n\nafter`, ["after"]],
  ["a formula is open", `$$\n${long}x\n$$\n\nafter`, ["after"]],
  ["a link is defined below", `${long}[a][b]\n\n[b]: https://x.y`, []],
])("a long text is cut: %s", (_, text, rest) => {
  const pieces = markdownPieces(text);
  expect(pieces.join("")).toBe(text);
  expect(pieces.slice(1)).toEqual(rest);
});
