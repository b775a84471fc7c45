/** The chords of global shortcuts, such as "Alt+Shift+I": their grammar, and what is wrong with a text that is none. */
import { foldText } from "../text/text.ts";

/** In the order in which a parsed chord names them. */
const modifierOrder = ["CommandOrControl", "Command", "Super", "Control", "Alt", "AltGr", "Shift"] as const;

export type Modifier = (typeof modifierOrder)[number];

export interface ParsedChord {
  modifiers: Modifier[];
  /** The canonical name of the key, such as "I", "F5" or "PageUp". */
  key: string;
}

const modifiers: Record<string, Modifier> = {
  commandorcontrol: "CommandOrControl",
  cmdorctrl: "CommandOrControl",
  command: "Command",
  cmd: "Command",
  super: "Super",
  meta: "Super",
  win: "Super",
  windows: "Super",
  control: "Control",
  ctrl: "Control",
  alt: "Alt",
  option: "Alt",
  altgr: "AltGr",
  shift: "Shift",
};

const namedKeys = [
  ..."0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-=[]\\;',./`",
  ...Array.from({ length: 24 }, (_, i) => `F${i + 1}`),
  ...Array.from({ length: 10 }, (_, i) => `num${i}`),
  ..."numdec numadd numsub nummult numdiv".split(" "),
  ..."Space Backspace Delete Insert Return Up Down Left Right Home End PageUp PageDown".split(" "),
  ..."Escape Tab Capslock Numlock Scrolllock PrintScreen Plus".split(" "),
];

const keys: Record<string, string> = {
  ...Object.fromEntries(namedKeys.map((name) => [name.toLowerCase(), name])),
  "+": "Plus",
  esc: "Escape",
  enter: "Return",
  arrowup: "Up",
  arrowdown: "Down",
  arrowleft: "Left",
  arrowright: "Right",
  spacebar: "Space",
  del: "Delete",
  pgup: "PageUp",
  pgdn: "PageDown",
};

/** A chord's parts in canonical names and order, or null when the text is none. */
export function parseChord(text: string): ParsedChord | null {
  const parts = splitAccelerator(text);
  const key = keyName(parts.pop() ?? "");
  const named = parts.map(modifierName);
  if (!key || named.includes(undefined) || new Set(named).size < named.length) return null;
  return { key, modifiers: modifierOrder.filter((modifier) => named.includes(modifier)) };
}

/** Without one of these a shortcut that works everywhere would swallow ordinary typing. */
export function hasRequiredModifier({ modifiers }: ParsedChord): boolean {
  return modifiers.some((modifier) => modifier !== "Shift");
}

/** What the user must change before a text can be a global shortcut; null when it can. */
export function hotkeyProblem(text: string, platform: string): string | null {
  if (!text.trim()) return "Enter a shortcut, or press one.";
  const chord = parseChord(text);
  if (chord) {
    if (hasRequiredModifier(chord)) return null;
    const names = platform === "darwin" ? "⌘, ⌃ or ⌥" : "Ctrl or Alt";
    return `Add ${names} — a press-anywhere shortcut needs one, or it would swallow ordinary typing.`;
  }
  const parts = splitAccelerator(text).map((part) => part.trim());
  const before = parts.slice(0, -1);
  const last = parts.at(-1) ?? "";
  if (parts.includes("")) return `“${text.trim()}” has an empty slot between its “+” separators.`;
  if (parts.every(modifierName)) {
    return "Add a key — modifiers on their own aren't a shortcut.";
  }
  const stranger = before.find((part) => !modifierName(part));
  if (stranger !== undefined) {
    return `“${stranger}” isn't a modifier — use Command, Control, Alt, AltGr, Shift or Super.`;
  }
  const named = before.map(modifierName);
  const repeated = named.find((name, index) => named.indexOf(name) < index);
  if (repeated) return `“${repeated}” is repeated — each modifier can only appear once.`;
  if (/^[^ -~]$/u.test(fold(last))) {
    return `“${last}” can't be written in a global shortcut — the OS names keys by their US-layout position. Press the key instead and Mivo will record what it binds.`;
  }
  return `“${last}” isn't a key Mivo can bind.`;
}

export type CheckedChord = { kind: "direct"; accelerator: string } | { kind: "invalid"; reason: string };

/** Whether a text can be a global shortcut, or else the reason for the user. */
export function checkChord(text: string, { platform }: { platform: string }): CheckedChord {
  const problem = hotkeyProblem(text, platform);
  if (!problem) return { kind: "direct", accelerator: text.trim() };
  const isSequence = text.includes(",") && !parseChord(text);
  return {
    kind: "invalid",
    reason: isSequence ? "One chord only — a sequence like “Alt+G, T” can't be a global shortcut." : problem,
  };
}

/** Equal for two texts that mean the same keys on a platform. */
export function canonicalChord(text: string, platform: string): string {
  const chord = parseChord(text);
  if (!chord) return fold(text);
  const either = platform === "darwin" ? "Command" : "Control";
  const names = new Set(chord.modifiers.map((name) => (name === "CommandOrControl" ? either : name)));
  return [...[...names].sort(), chord.key.toLowerCase()].join("+");
}

/** At its plus signs; one at the end is the key itself. */
function splitAccelerator(text: string): string[] {
  const trimmed = text.trim();
  if (!trimmed.endsWith("+")) return trimmed.split("+");
  return [
    ...trimmed
      .slice(0, -1)
      .split("+")
      .filter((part) => part.trim()),
    "+",
  ];
}

function modifierName(part: string): Modifier | undefined {
  return lookUp(modifiers, part);
}

/** Also of a character that a key gives. */
export function keyName(part: string): string | undefined {
  return lookUp(keys, part);
}

function lookUp<T>(names: Record<string, T>, part: string): T | undefined {
  const name = fold(part);
  return Object.hasOwn(names, name) ? names[name] : undefined;
}

function fold(text: string): string {
  return foldText(text, "NFKC").toLowerCase();
}
