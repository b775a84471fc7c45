/*
 * Cuts one UTF-8 text into pieces of several sizes, so that characters of up to four bytes arrive
 * torn and must still come out whole.
 */
import { expect, test } from "vitest";
import { LineSplitter } from "./lineSplitter.ts";

test.each([1, 2, 3, 7, 100])("lines are whole when their bytes come %i at a time", (size) => {
  const bytes = Buffer.from("é\n\n日本 🙂 long\nrest é");
  const splitter = new LineSplitter();
  const lines: string[] = [];
  for (let at = 0; at < bytes.length; at += size) lines.push(...splitter.push(bytes.subarray(at, at + size)));
  expect(lines).toEqual(["é", "", "日本 🙂 long"]);
  expect(splitter.rest()).toBe("rest é");
});
