import { expect, test } from "vitest";
import { longArguments, previewArguments } from "./argumentPreview.ts";

test("an edit that changes nothing but blanks shows both texts as they are", () => {
  const edit = { path: "a.py", old_string: "return x", new_string: "  return x " };
  expect(longArguments(edit)).toEqual([
    { name: "old_string", text: "return x" },
    { name: "new_string", text: "  return x " },
  ]);
  expect(longArguments({ ...edit, new_string: "return y" })).toEqual([]);
});

test("what a call writes is shown whole, without secrets, and not twice", () => {
  const content = `${"a line\n".repeat(100)}API_TOKEN=hunter2hunter2\nthe end`;
  const args = { path: "notes.md", content, edits: [{ old: "a", new: "b" }], cwd: "/p" };
  const texts = longArguments(args);
  expect(texts).toEqual([{ name: "content", text: expect.stringMatching(/^a line\n[\s\S]*\nthe end$/) }]);
  expect(texts[0]?.text).not.toContain("hunter2");
  expect(previewArguments(args, { omit: ["content"] })).toEqual({
    shown: [
      { name: "path", value: "notes.md" },
      { name: "edits", value: '[{"old":"a","new":"b"}]' },
    ],
    omitted: 0,
  });
});
