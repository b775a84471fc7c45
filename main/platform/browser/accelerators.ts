/** Accelerators such as "CmdOrCtrl+Shift+N" as keys that a page can hear. */
import type { KeyChord } from "../../../common/hostMessages.ts";

/**
 * Looked up after lower-casing, so the names on the left must be lower case. "plus" is needed
 * because "+" itself separates the parts.
 */
const keyNames: Record<string, string> = {
  plus: "+",
  space: " ",
  esc: "escape",
  return: "enter",
  up: "arrowup",
  down: "arrowdown",
  left: "arrowleft",
  right: "arrowright",
};

/** The chord of an accelerator, or null when it names no key. */
export function chordOf(accelerator: string, platform: NodeJS.Platform): KeyChord | null {
  // "CmdOrCtrl+Shift+N" becomes "cmdorctrl", "shift" and "n"; the last is the key, the rest are
  // modifiers.
  const parts = accelerator.split("+").map((part) => part.trim().toLowerCase());
  const last = parts.pop();
  // "Ctrl+" ends in an empty part, so it has no key.
  if (!last) return null;
  const chord = {
    accelerator,
    key: keyNames[last] ?? last,
    ctrl: false,
    meta: false,
    alt: false,
    shift: false,
  };
  // One unknown modifier voids the whole chord, so that it can't fire on fewer keys than were
  // asked for.
  for (const part of parts) {
    if (part === "cmdorctrl" || part === "commandorcontrol")
      chord[platform === "darwin" ? "meta" : "ctrl"] = true;
    else if (part === "ctrl" || part === "control") chord.ctrl = true;
    else if (part === "cmd" || part === "command" || part === "super" || part === "meta") chord.meta = true;
    else if (part === "alt" || part === "option") chord.alt = true;
    else if (part === "shift") chord.shift = true;
    else return null;
  }
  return chord;
}

/** How a menu writes an accelerator. */
export function acceleratorLabel(accelerator: string, platform: NodeJS.Platform): string {
  const onMac = platform === "darwin";
  // The combined names go first: otherwise the second step would turn "CmdOrCtrl" into
  // "SuperOrCtrl".
  return accelerator
    .replace(/CmdOrCtrl|CommandOrControl/gi, onMac ? "⌘" : "Ctrl")
    .replace(/Command|Cmd/gi, onMac ? "⌘" : "Super")
    .replaceAll("+", onMac ? " " : "+");
}
