/*
 * Feeds enterAction chords written as text, such as "Shift+Enter", after splitting each into the
 * event fields it reads.
 */
import { expect, test } from "vitest";
import { enterAction } from "./composerKeys.ts";

test.each([
  ["Enter", "linux", "send"],
  ["Shift+Enter", "linux", "newline"],
  ["Ctrl+Shift+Alt+Enter", "linux", "background"],
  ["Alt+Enter", "linux", null],
  ["Ctrl+Enter", "darwin", "send"],
  ["Meta+Enter", "darwin", "background"],
  ["Meta+Enter", "win32", "send"],
  ["Ctrl+a", "linux", null],
])("%s on %s", (chord, platform, expected) => {
  const keys = chord.split("+");
  const [ctrlKey, metaKey, altKey, shiftKey] = ["Ctrl", "Meta", "Alt", "Shift"].map((key) =>
    keys.includes(key),
  ) as [boolean, boolean, boolean, boolean];
  // The last piece is the key, so "Ctrl+a" gives null before its modifier is looked at.
  expect(enterAction({ key: keys.at(-1) ?? "", ctrlKey, metaKey, altKey, shiftKey }, platform)).toBe(
    expected,
  );
});
