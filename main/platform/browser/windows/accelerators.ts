/** Accelerators such as "CmdOrCtrl+Shift+N" as keys that a page can hear. */
import type { KeyChord } from "../../../../common/pages/hostMessages.ts";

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

/** Where the keys of other characters than letters and digits lie. */
const keyPlaces: Record<string, string> = {
  ".": "Period",
  ",": "Comma",
  "/": "Slash",
  ";": "Semicolon",
  "'": "Quote",
  "[": "BracketLeft",
  "]": "BracketRight",
  "\\": "Backslash",
  "`": "Backquote",
  "-": "Minus",
  "=": "Equal",
  "+": "Equal",
};

/** The chord of an accelerator, or null when it names no key. */
export function chordOf(accelerator: string, platform: NodeJS.Platform): KeyChord | null {
  const parts = accelerator.split("+").map((part) => part.trim().toLowerCase());
  const last = parts.pop();
  if (!last) return null;
  const key = keyNames[last] ?? last;
  const chord = { accelerator, key, ctrl: false, meta: false, alt: false, shift: false };
  for (const part of parts) {
    if (part === "cmdorctrl" || part === "commandorcontrol")
      chord[platform === "darwin" ? "meta" : "ctrl"] = true;
    else if (part === "ctrl" || part === "control") chord.ctrl = true;
    else if (part === "cmd" || part === "command" || part === "super" || part === "meta") chord.meta = true;
    else if (part === "alt" || part === "option") chord.alt = true;
    else if (part === "shift") chord.shift = true;
    else return null;
  }
  const isLetter = /^[a-z]$/.test(key);
  const isChanged = (chord.shift && !isLetter) || (chord.alt && platform === "darwin");
  // Plus has a key of its own on some keyboards and needs Shift on others.
  if (key === "+") return { ...chord, code: placeOf(key), shift: undefined };
  return isChanged ? { ...chord, code: placeOf(key) } : chord;
}

function placeOf(key: string): string | undefined {
  if (/^[a-z]$/.test(key)) return `Key${key.toUpperCase()}`;
  return /^\d$/.test(key) ? `Digit${key}` : keyPlaces[key];
}

/** How a menu writes an accelerator. */
export function acceleratorLabel(accelerator: string, platform: NodeJS.Platform): string {
  const onMac = platform === "darwin";
  return accelerator
    .replace(/CmdOrCtrl|CommandOrControl/gi, onMac ? "⌘" : "Ctrl")
    .replace(/Command|Cmd/gi, onMac ? "⌘" : "Super")
    .replaceAll("+", onMac ? " " : "+");
}
