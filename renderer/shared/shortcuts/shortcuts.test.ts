import { expect, test } from "vitest";
import { displayChord, partialChordText, readChord } from "./chordDisplay.ts";
import { type KeyPress, readKeyPress, windowShortcutOf } from "./keyPresses.ts";

const press = (code: string, held = "", key = code): KeyPress => ({
  code,
  key,
  ctrlKey: held.includes("c"),
  metaKey: held.includes("m"),
  altKey: held.includes("a"),
  shiftKey: held.includes("s"),
});

test.each([
  ["Alt+Shift+D", "⌥⇧D", "Alt+Shift+D", "Alt+Shift+D"],
  ["CommandOrControl+Shift+B", "⇧⌘B", "Ctrl+Shift+B", "Ctrl+Shift+B"],
  ["command+alt+pgup", "⌥⌘⇞", "Win+Alt+PageUp", "Super+Alt+PageUp"],
  [" Hyper+Q", "Hyper+Q", "Hyper+Q", "Hyper+Q"],
])("%j is shown as the system writes it", (chord, mac, windows, linux) => {
  const shown = ["darwin", "win32", "linux"].map((platform) => displayChord(chord, platform));
  expect(shown).toEqual([mac, windows, linux]);
});

test.each([
  ["⌥⇧D", "darwin", "Alt+Shift+D"],
  ["⌘K", "linux", "Super+K"],
  ["⌃⇪", "darwin", "Control+Capslock"],
  ["ctrl + shift + b", "linux", "Control+Shift+B"],
  ["Ctrl++", "linux", "Control+Plus"],
])("%j on %s means a chord", (text, platform, chord) => {
  expect(readChord(text, platform)).toEqual({ ok: true, chord });
});

test("a chord that can't be bound is refused in words", () => {
  expect(readChord("Shift+B", "linux")).toEqual({ ok: false, message: expect.stringMatching(/^Add Ctrl/) });
});

test.each([
  [press("KeyD", "as"), { kind: "chord", chord: "Alt+Shift+D" }],
  [press("KeyQ", "a"), { kind: "chord", chord: "Alt+A" }],
  [press("Numpad7", "c"), { kind: "chord", chord: "Control+num7" }],
  [press("Enter", "m"), { kind: "chord", chord: "Super+Return" }],
  [press("ShiftLeft", "as", "Shift"), { kind: "partial", modifiers: ["Alt", "Shift"] }],
  [press("Tab", "s"), { kind: "refused", key: "Tab" }],
  [press("MediaPlayPause", "c"), { kind: "unusable" }],
])("pressing %j", (pressed, expected) => {
  expect(readKeyPress(pressed, "linux", new Map([["KeyQ", "a"]]))).toEqual(expected);
});

test("keys held without an end are shown as such, and the window hears its own shortcuts", () => {
  expect(partialChordText(["Alt", "Shift"], "darwin")).toBe("⌥⇧…");
  expect(partialChordText(["Alt"], "linux")).toBe("Alt+…");
  expect(windowShortcutOf(press("KeyB", "cs"), "linux", null)).toBe("toggle-trigger-bar");
  expect(windowShortcutOf(press("Comma", "c"), "darwin", null)).toBeNull();
});
