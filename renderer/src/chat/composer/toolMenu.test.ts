import { expect, test } from "vitest";
import { pickTool, toolMenuAt } from "./toolMenu.ts";

test.each([
  ["at the start", "/", { sigil: "/", query: "", start: 0 }],
  ["after a blank", "see $git_d", { sigil: "$", query: "git_d", start: 4 }],
  ["on a new line", "one\n/re", { sigil: "/", query: "re", start: 4 }],
  ["not in a path", "src/re", null],
  ["not past the word", "/re now", null],
])("a menu opens %s", (_, text, expected) => {
  expect(toolMenuAt(text, text.length)).toEqual(expected);
});

test("the mention takes the place of what was typed, and the rest stays", () => {
  const text = "use /gi on this";
  const menu = toolMenuAt(text, 7);
  if (!menu) throw new Error("no menu");
  const picked = pickTool(text, 7, menu, "git_status");
  expect(picked.text).toBe("use @tool:git_status  on this");
  expect(picked.text.slice(0, picked.caret)).toBe("use @tool:git_status ");
});
