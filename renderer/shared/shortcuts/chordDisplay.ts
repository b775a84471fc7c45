/** How chords are written for the user of each system, and read as the user writes them. */
import { checkChord, type Modifier, parseChord } from "../../../common/shortcuts/chords.ts";

/** For each modifier: the sign of macOS, and the names on the keys elsewhere. */
const modifierTexts: Record<Modifier, { mac: string; windows: string; linux: string }> = {
  CommandOrControl: { mac: "⌘", windows: "Ctrl", linux: "Ctrl" },
  Command: { mac: "⌘", windows: "Win", linux: "Super" },
  Super: { mac: "⌘", windows: "Win", linux: "Super" },
  Control: { mac: "⌃", windows: "Ctrl", linux: "Ctrl" },
  Alt: { mac: "⌥", windows: "Alt", linux: "Alt" },
  AltGr: { mac: "⌥", windows: "AltGr", linux: "AltGr" },
  Shift: { mac: "⇧", windows: "Shift", linux: "Shift" },
};

const macOrder: readonly Modifier[] = [
  "Control",
  "Alt",
  "AltGr",
  "Shift",
  "CommandOrControl",
  "Command",
  "Super",
];

const macKeys: Readonly<Record<string, string>> = {
  Return: "↩",
  Space: "␣",
  Backspace: "⌫",
  Delete: "⌦",
  Escape: "⎋",
  Tab: "⇥",
  Up: "↑",
  Down: "↓",
  Left: "←",
  Right: "→",
  PageUp: "⇞",
  PageDown: "⇟",
  Home: "↖",
  End: "↘",
  Capslock: "⇪",
};

/** A text that isn't a chord is shown as it is. */
export function displayAccelerator(text: string, platform: string): string {
  const chord = parseChord(text);
  if (!chord) return text.trim();
  const { modifiers, key } = chord;
  if (platform === "darwin") return modifierSigns(modifiers) + (macKeys[key] ?? key);
  return [...modifierNames(modifiers, platform), key].join("+");
}

/** What is held so far while a chord is being pressed. */
export function partialChordText(modifiers: readonly Modifier[], platform: string): string {
  if (modifiers.length === 0) return "";
  if (platform === "darwin") return `${modifierSigns(modifiers)}…`;
  return [...modifierNames(modifiers, platform), "…"].join("+");
}

function modifierSigns(modifiers: readonly Modifier[]): string {
  const held = macOrder.filter((modifier) => modifiers.includes(modifier));
  return held.map((modifier) => modifierTexts[modifier].mac).join("");
}

function modifierNames(modifiers: readonly Modifier[], platform: string): string[] {
  return modifiers.map((modifier) => modifierTexts[modifier][platform === "win32" ? "windows" : "linux"]);
}

/** The chord that the user means by a text, also by the signs that they see; or what is wrong with it. */
export function validateAccelerator(
  text: string,
  platform: string,
): { ok: true; chord: string } | { ok: false; message: string } {
  const written = parseDisplayedAccelerator(text.trim(), platform);
  const checked = checkChord(written, { platform });
  if (checked.kind === "invalid") return { ok: false, message: checked.reason };
  return { ok: true, chord: canonicalAccelerator(written) };
}

/** The same chord in the names and the order in which it is stored. */
function canonicalAccelerator(text: string): string {
  const chord = parseChord(text);
  return chord ? [...chord.modifiers, chord.key].join("+") : "";
}

function parseDisplayedAccelerator(text: string, platform: string): string {
  const names = new Map([
    ...Object.entries(macKeys).map(([key, sign]) => [sign, key] as const),
    ["⇪", "Capslock+"],
    ["⌘", platform === "darwin" ? "Command+" : "Super+"],
    ["⌃", "Control+"],
    ["⌥", "Alt+"],
    ["⇧", "Shift+"],
  ]);
  const written = [...text].map((character) => names.get(character) ?? character).join("");
  return written === text ? text : written.replace(/\+$/, "");
}
