import { expect, test } from "vitest";
import {
  boundModeHotkeys,
  resolveShortcuts,
  shortcutBindings,
  toolShortcutPrompt,
  triggerHotkeyConflict,
} from "./shortcutBindings.ts";

const rules = { reserved: ["Alt+Shift+D", "CommandOrControl+,"], platform: "linux" };
const taken = "That shortcut is already bound to something else.";

test("the first binding of a chord has it, tools before triggers, and reserved chords nobody", () => {
  const bindings = shortcutBindings(
    [
      { tool: "shell", hotkey: "Alt+K" },
      { tool: "search", hotkey: "shift+option+d" },
    ],
    [
      { id: "t1", hotkey: "Option+k" },
      { id: "t2" },
      { id: "t3", hotkey: "Ctrl+," },
      { id: "t4", hotkey: "Alt+J" },
    ],
  );
  const { direct, conflicts } = resolveShortcuts(bindings, rules);
  expect(direct).toEqual([
    { accelerator: "Alt+K", id: "tool:shell" },
    { accelerator: "Alt+J", id: "trigger:t4" },
  ]);
  expect(conflicts.map(({ id, reason }) => [id, reason])).toEqual([
    ["tool:search", taken],
    ["trigger:t1", taken],
    ["trigger:t3", taken],
  ]);
});

test("a trigger is checked against the others, not against itself", () => {
  const triggers = [
    { id: "a", hotkey: "Alt+A" },
    { id: "b", hotkey: "Alt+B" },
  ];
  expect(triggerHotkeyConflict({ id: "a", hotkey: "Alt+A" }, triggers, rules)).toBeNull();
  expect(triggerHotkeyConflict({ id: "new", hotkey: "Alt+B" }, triggers, rules)?.reason).toBe(taken);
  expect(triggerHotkeyConflict({ id: "a", hotkey: "A" }, triggers, rules)?.reason).toContain(
    "Add Ctrl or Alt",
  );
});

test("an emptied mode hotkey has its default again, and a tool's name can't break out of its prompt", () => {
  expect(boundModeHotkeys({ hotkeyMini: " ", hotkeyInvestigate: "Alt+I" }).map(({ bound }) => bound)).toEqual(
    ["Alt+Shift+M", "Alt+I", "Alt+Shift+S"],
  );
  expect(toolShortcutPrompt('a"\nb', " go ")).toMatch(/^Use the tool named "a\\" b" for this.*\n\ngo$/);
  expect(toolShortcutPrompt("", "")).toContain('named "the bound tool" for');
});
