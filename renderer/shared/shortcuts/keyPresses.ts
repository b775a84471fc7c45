/** Which chord a key press is, on the keyboard that the user has. */
import { canonicalChord, keyName, type Modifier } from "../../../common/shortcuts/chords.ts";
import { inWindowShortcuts } from "../../../common/shortcuts/shortcutBindings.ts";

export type KeyPress = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey">;

/** The character that each key gives; null where the system doesn't tell. */
export type KeyboardLayout = Pick<ReadonlyMap<string, string>, "get"> | null;

const sameNames = "Backspace Delete Insert Home End PageUp PageDown PrintScreen Space".split(" ");

const keyOfCode: Readonly<Record<string, string>> = {
  ...Object.fromEntries(sameNames.map((name) => [name, name])),
  Enter: "Return",
  NumpadEnter: "Return",
  ArrowUp: "Up",
  ArrowDown: "Down",
  ArrowLeft: "Left",
  ArrowRight: "Right",
  CapsLock: "Capslock",
  NumLock: "Numlock",
  ScrollLock: "Scrolllock",
  Minus: "-",
  Equal: "=",
  BracketLeft: "[",
  BracketRight: "]",
  Backslash: "\\",
  Semicolon: ";",
  Quote: "'",
  Comma: ",",
  Period: ".",
  Slash: "/",
  Backquote: "`",
  NumpadDecimal: "numdec",
  NumpadAdd: "numadd",
  NumpadSubtract: "numsub",
  NumpadMultiply: "nummult",
  NumpadDivide: "numdiv",
};

export type PressedKeys =
  | { kind: "refused"; key: "Tab" | "Escape" }
  | { kind: "partial"; modifiers: Modifier[] }
  | { kind: "chord"; chord: string }
  | { kind: "unusable" };

/** Tab and Escape stay what they are for, whatever is held with them. */
export function classifyKeyEvent(press: KeyPress, platform: string, layout: KeyboardLayout): PressedKeys {
  const { key } = press;
  if (key === "Tab" || key === "Escape") return { kind: "refused", key };
  if (isModifierKey(press)) return { kind: "partial", modifiers: heldModifiers(press, platform) };
  const chord = acceleratorFromEvent(press, platform, layout);
  return chord ? { kind: "chord", chord } : { kind: "unusable" };
}

/** The shortcut of the chat window that was pressed. */
export function matchInWindowShortcut(press: KeyPress, platform: string, layout: KeyboardLayout) {
  const pressed = acceleratorFromEvent(press, platform, layout);
  if (!pressed) return null;
  const chord = canonicalChord(pressed, platform);
  const shortcut = inWindowShortcuts.find(
    ({ accelerator }) => canonicalChord(accelerator, platform) === chord,
  );
  return shortcut?.id ?? null;
}

/** Null while only modifiers are held, and for keys that have no name. */
function acceleratorFromEvent(press: KeyPress, platform: string, layout: KeyboardLayout): string | null {
  const name = isModifierKey(press) ? undefined : keyNameFromEvent(press, layout);
  return name ? [...heldModifiers(press, platform), name].join("+") : null;
}

export function heldModifiers(press: KeyPress, platform: string): Modifier[] {
  return [
    ...(press.metaKey ? [platform === "darwin" ? ("Command" as const) : ("Super" as const)] : []),
    ...(press.ctrlKey ? ["Control" as const] : []),
    ...(press.altKey ? ["Alt" as const] : []),
    ...(press.shiftKey ? ["Shift" as const] : []),
  ];
}

function isModifierKey({ key, code }: KeyPress): boolean {
  return [key, code].some((name) => /^(?:Alt|Control|Shift|Meta|OS)(?:Left|Right)?$/.test(name));
}

/** By the character that the user sees on the key, where that is known. */
function keyNameFromEvent({ key, code }: KeyPress, layout: KeyboardLayout): string | undefined {
  const character = layout?.get(code) ?? "";
  const place = /^(?:Key([A-Z])|Digit(\d)|(F\d{1,2}))$/.exec(code)?.slice(1).find(Boolean);
  const onPad = /^Numpad(\d)$/.exec(code);
  return (
    (character.length === 1 ? keyName(character) : undefined) ??
    place ??
    (onPad ? `num${onPad[1]}` : (keyOfCode[code] ?? (key.length === 1 ? keyName(key) : undefined)))
  );
}

interface LayoutService extends EventTarget {
  getLayoutMap(): Promise<ReadonlyMap<string, string>>;
}

/** Follows the layout that the user has chosen; the answer is what holds at present. */
export function keyboardLayoutMap(service = (navigator as { keyboard?: LayoutService }).keyboard): {
  current(): KeyboardLayout;
  end(): void;
} {
  let layout: KeyboardLayout = null;
  let isOver = false;
  const read = () =>
    service?.getLayoutMap().then(
      (map) => {
        if (!isOver) layout = map;
      },
      () => {},
    );
  void read();
  service?.addEventListener?.("layoutchange", read);
  return {
    current: () => layout,
    end() {
      isOver = true;
      service?.removeEventListener?.("layoutchange", read);
    },
  };
}
