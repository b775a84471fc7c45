import { expect, test } from "vitest";
import { canonicalChord, checkChord, parseChord } from "./chords.ts";

test.each([
  ["ctrl++", "Control+Plus"],
  ["Ctrl+", "Control+Plus"],
  ["shift + option + i", "Alt+Shift+I"],
  ["Alt+,", "Alt+,"],
  ["Cmd+pgdn", "Command+PageDown"],
  ["Alt+Option+A", null],
  ["Alt+constructor", null],
  ["", null],
])("parseChord %s", (text, expected) => {
  const chord = parseChord(text);
  expect(chord && [...chord.modifiers, chord.key].join("+")).toBe(expected);
});

test.each([
  ["Alt+,", null],
  [" ", "Enter a shortcut"],
  ["Alt+G, T", "One chord only"],
  ["Shift+A", "Add Ctrl or Alt"],
  ["Alt++A", "empty slot"],
  ["Ctrl+Alt", "Add a key"],
  ["Hyper+A", "“Hyper” isn't a modifier"],
  ["Ctrl+Control+A", "“Control” is repeated"],
  ["Alt+é", "can't be written"],
  ["Alt+Banana", "“Banana” isn't a key"],
])("checkChord %s", (text, reason) => {
  const checked = checkChord(text, { platform: "linux" });
  if (reason === null) expect(checked).toEqual({ kind: "direct", accelerator: text });
  else expect(checked).toEqual({ kind: "invalid", reason: expect.stringContaining(reason) });
});

test("chords are compared by the keys that they mean", () => {
  expect(canonicalChord("Shift+Alt+i", "linux")).toBe(canonicalChord("Alt+Shift+I", "linux"));
  expect(canonicalChord("CmdOrCtrl+K", "linux")).toBe(canonicalChord("Ctrl+K", "linux"));
  expect(canonicalChord("CmdOrCtrl+K", "darwin")).not.toBe(canonicalChord("Ctrl+K", "darwin"));
});
