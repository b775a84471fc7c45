import { expect, test } from "vitest";
import { boundToLines, requiredTexts } from "./linePattern.ts";

const text = "foo bar\r\nbar foo\n\n a\tb\rfoo\u00a0\n-]^ end";
const lines = text.split(/\r\n|\n|\r/);

test.each([
  "foo\\s*bar",
  "foo(?!\\s*bar)",
  "foo(?![^])",
  "[^o]bar",
  "[\\s,]+b",
  "o\\W*$",
  "\\D+end",
  "^$",
  "^\\s",
  "[\\]^-]",
  "(?<=\\s)end",
  "a.b|\\bend\\b",
])("over many lines /%s/ finds what it finds in single ones", (source) => {
  const alone = lines.filter((line) => new RegExp(source).test(line));
  const bound = new RegExp(boundToLines(source) ?? "never", "gm");
  const together = [...new Set([...text.matchAll(bound)].map(({ index }) => lineAt(index)))];
  expect(together.filter((line) => new RegExp(source).test(line))).toEqual(alone);
});

test.each(["\\p{L}", "(a)\\1", "[\\W]", "[\t-z]", "\\x0a"])("/%s/ is matched line by line", (source) => {
  expect(boundToLines(source)).toBeNull();
});

test.each([
  ["needle", ["needle"]],
  ["a\\.b\\bc", ["a.b", "c"]],
  ["ab?c+d{0,2}e", ["a", "c", "e"]],
  ["x[ab]y.z\\w", ["x", "y", "z"]],
  ["😀a", ["a"]],
  ["a|b", []],
])("/%s/ needs %j", (source, texts) => {
  expect(requiredTexts(source)).toEqual(texts);
});

function lineAt(index: number): string {
  const before = text.slice(0, index).split(/\r\n|\n|\r/).length - 1;
  return lines[before] ?? "";
}
