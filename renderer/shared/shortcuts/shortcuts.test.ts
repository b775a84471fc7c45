/*
 * Checks how chords are written, read, recognised from key presses, recorded and saved. The tables
 * call functions that take the platform as an argument, so the spelling of one system can be
 * tested on another. The recording tests send made-up key presses to a fresh recorder, then read
 * its store and the chords that it committed. The last test runs the shortcut model against a fake
 * main process whose stored list changes from save to save.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { fakeMain } from "../../../testing/fakeMain.ts";
import { displayAccelerator, partialChordText, validateAccelerator } from "./chordDisplay.ts";
import { customShortcutModel } from "./customShortcuts.ts";
import { classifyKeyEvent, type KeyPress, matchInWindowShortcut } from "./keyPresses.ts";
import { createShortcutRecording, type ShortcutRecording } from "./shortcutRecording.ts";

/**
 * The letters in `held` stand for modifiers: c is Ctrl, m is Meta, a is Alt, s is Shift. Since
 * `key` defaults to the code, "KeyX" is too long to pass as a character, and the key's name has to
 * come from the layout or the code.
 */
const press = (code: string, held = "", key = code): KeyPress => ({
  code,
  key,
  ctrlKey: held.includes("c"),
  metaKey: held.includes("m"),
  altKey: held.includes("a"),
  shiftKey: held.includes("s"),
});

// Only macOS reorders the modifiers: `macOrder` has Shift before CommandOrControl, hence ⇧⌘B. The
// Hyper text doesn't parse as a chord, so it comes back trimmed but otherwise unchanged.
test.each([
  ["Alt+Shift+D", "⌥⇧D", "Alt+Shift+D", "Alt+Shift+D"],
  ["CommandOrControl+Shift+B", "⇧⌘B", "Ctrl+Shift+B", "Ctrl+Shift+B"],
  ["command+alt+pgup", "⌥⌘⇞", "Win+Alt+PageUp", "Super+Alt+PageUp"],
  [" Hyper+Q", "Hyper+Q", "Hyper+Q", "Hyper+Q"],
])("%j is shown as the system writes it", (chord, mac, windows, linux) => {
  const shown = ["darwin", "win32", "linux"].map((platform) => displayAccelerator(chord, platform));
  expect(shown).toEqual([mac, windows, linux]);
});

// ⌃⇪ is first rewritten to "Control+Capslock+" and then loses its last plus. "Ctrl++" contains no
// signs, so it skips that step and its last plus survives as the key Plus.
test.each([
  ["⌥⇧D", "darwin", "Alt+Shift+D"],
  ["⌘K", "linux", "Super+K"],
  ["⌃⇪", "darwin", "Control+Capslock"],
  ["ctrl + shift + b", "linux", "Control+Shift+B"],
  ["Ctrl++", "linux", "Control+Plus"],
])("%j on %s means a chord", (text, platform, chord) => {
  expect(validateAccelerator(text, platform)).toEqual({ ok: true, chord });
});

test("a chord that can't be bound is refused in words", () => {
  expect(validateAccelerator("Shift+B", "linux")).toEqual({
    ok: false,
    message: expect.stringMatching(/^Add Ctrl/),
  });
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
  // This layout knows only KeyQ, which gives "a", so that press becomes Alt+A. The other codes
  // fall back to their place on the keyboard or to `keyOfCode`.
  expect(classifyKeyEvent(pressed, "linux", new Map([["KeyQ", "a"]]))).toEqual(expected);
});

test("keys held without an end are shown as such, and the window hears its own shortcuts", () => {
  expect(partialChordText(["Alt", "Shift"], "darwin")).toBe("⌥⇧…");
  expect(partialChordText(["Alt"], "linux")).toBe("Alt+…");
  expect(matchInWindowShortcut(press("KeyB", "cs"), "linux", null)).toBe("toggle-trigger-bar");
  // Control stays apart from Command on macOS, so Control with a comma matches no shortcut of the
  // window there.
  expect(matchInWindowShortcut(press("Comma", "c"), "darwin", null)).toBeNull();
});

describe("a shortcut field", () => {
  let committed: string[];
  let recording: ShortcutRecording;
  beforeEach(() => {
    committed = [];
    recording = createShortcutRecording({
      platform: "linux",
      layout: () => null,
      value: () => "Alt+Shift+D",
      onCommit: (chord) => committed.push(chord),
    });
    recording.begin();
  });

  test("shows what is held, goes on after what can't be bound, and ends with a chord", () => {
    recording.press(press("AltLeft", "a", "Alt"));
    expect(recording.store.get().pressed).toBe("Alt+…");
    // Shift+X is a chord but fails validation, so it stays visible with its error and recording
    // goes on until a valid one is pressed.
    recording.press(press("KeyX", "s"));
    expect(recording.store.get()).toMatchObject({ isRecording: true, pressed: "Shift+X" });
    expect(recording.store.get().error).toMatch(/^Add Ctrl or Alt/);
    recording.press(press("KeyX", "as"));
    expect(recording.store.get()).toMatchObject({ isRecording: false, error: "" });
    expect(committed).toEqual(["Alt+Shift+X"]);
  });

  test("leaves Tab to the page, and Escape gives up", () => {
    expect(recording.press(press("Tab"))).toBe(false);
    expect(recording.press(press("Escape"))).toBe(true);
    expect(recording.store.get()).toMatchObject({ isRecording: false, announcement: "Recording cancelled." });
  });

  test("takes a chord as text, but none that holds already", () => {
    recording.switchMode();
    expect(recording.store.get().typed).toBe("Alt+Shift+D");
    // The text still equals `value()`, so nothing is committed here.
    recording.submit();
    recording.type("");
    recording.submit();
    expect(recording.store.get().error).toBe("Enter a shortcut, or press one.");
    recording.type("ctrl+alt+k");
    // Leaving typing mode submits the text first, which is why this chord is committed without a
    // call to `submit`.
    recording.switchMode();
    expect(committed).toEqual(["Control+Alt+K"]);
  });
});

test("each binding is added to what is stored then, and a refused one is told at its field", async () => {
  const trigger = { id: "tr_standup", name: "Stand-up", hotkey: "" };
  let toolShortcuts = [{ tool: "grep", hotkey: "Alt+G" }];
  const main = fakeMain({
    getSettings: async () => ({ toolShortcuts, hotkeyFailures: {} }),
    async saveSettings(patch: { toolShortcuts: typeof toolShortcuts }) {
      // The delay keeps the first save open while the other bindings are already asked for.
      // Without the queue in `bind`, removing grep would start from the old list and overwrite the
      // new glob entry.
      await new Promise((done) => setTimeout(done, 1));
      ({ toolShortcuts } = patch);
      return { toolShortcuts, hotkeyFailures: {} };
    },
    listTriggers: () => ({ triggers: [trigger] }),
    saveTrigger: () => ({ ok: false, errors: ["Taken."], triggers: [trigger] }),
  });
  const custom = customShortcutModel(main.api);
  custom.follow();
  await Promise.all([
    custom.bind({ kind: "tool", tool: "glob" }, "Alt+O"),
    custom.bind({ kind: "tool", tool: "grep" }, ""),
    custom.bind({ kind: "trigger", id: "tr_standup" }, "Alt+S"),
  ]);
  // The first save stores grep and glob; the second reads that list again and takes out grep,
  // which leaves glob.
  expect(toolShortcuts).toEqual([{ tool: "glob", hotkey: "Alt+O" }]);
  expect(custom.store.get().shortcuts).toMatchObject([{ id: "tool:glob", hotkey: "Alt+O" }]);
  expect(custom.store.get().refusals["trigger:tr_standup"]).toBe("Taken.");
});
