/** Keys that the program hears on an X11 display whichever window has the focus. */
import type { Modifier, ParsedChord } from "../../../../common/shortcuts/chords.ts";
import type { Unsubscribe } from "../../desktopShell.ts";
import type { DisplayConnection, KeyEvent } from "./displayConnection.ts";

const shift = 1;
const capsLock = 2;
const numLock = 16;

const modifierMasks: Record<Modifier, number> = {
  CommandOrControl: 4,
  Control: 4,
  Command: 64,
  Super: 64,
  Alt: 8,
  AltGr: 128,
  Shift: shift,
};

/** The numbers of keys whose names don't say them; others have that of their character. */
const keysyms: Record<string, number> = {
  Space: 0x20,
  Plus: 0x2b,
  Backspace: 0xff08,
  Tab: 0xff09,
  Return: 0xff0d,
  Scrolllock: 0xff14,
  Escape: 0xff1b,
  Home: 0xff50,
  Left: 0xff51,
  Up: 0xff52,
  Right: 0xff53,
  Down: 0xff54,
  PageUp: 0xff55,
  PageDown: 0xff56,
  End: 0xff57,
  PrintScreen: 0xff61,
  Insert: 0xff63,
  Numlock: 0xff7f,
  nummult: 0xffaa,
  numadd: 0xffab,
  numsub: 0xffad,
  numdec: 0xffae,
  numdiv: 0xffaf,
  Capslock: 0xffe5,
  Delete: 0xffff,
};

function keysymOf(key: string): number {
  const [, kind, number] = /^(F|num)(\d+)$/.exec(key) ?? [];
  if (kind === "F") return 0xffbd + Number(number);
  if (kind === "num") return 0xffb0 + Number(number);
  return keysyms[key] ?? key.toLowerCase().charCodeAt(0);
}

interface Grab {
  keycode: number;
  masks: number[];
}

export function createKeys(display: DisplayConnection) {
  const { root } = display;
  const held = new Map<Grab, { chord: ParsedChord; action: () => void }>();
  /** A key that stays down is reported as released and pressed again in the same moment. */
  let lastReleased: KeyEvent | null = null;

  display.on("KeyRelease", (event) => {
    lastReleased = event;
  });
  display.on("KeyPress", (event) => {
    const isRepeated = lastReleased?.keycode === event.keycode && lastReleased.time === event.time;
    if (isRepeated) return;
    for (const [{ keycode, masks }, { action }] of held) {
      if (event.keycode === keycode && masks.includes(event.buttons & 0xff)) action();
    }
  });
  // Chords may lie on other keys now. Mostly none does: this also comes when the user turns to another keyboard, whose
  // first chord would be lost if its key were given back meanwhile.
  display.on("MappingNotify", async () => {
    const moved: [Grab, Grab][] = [];
    for (const [grab, { chord }] of [...held]) {
      const next = (await locate(chord).catch(() => null)) ?? { keycode: 0, masks: [] };
      if (next.keycode !== grab.keycode || next.masks.join() !== grab.masks.join()) moved.push([grab, next]);
    }
    const stillHeld = moved.filter(([grab]) => held.has(grab));
    for (const [grab] of stillHeld) release(grab);
    for (const [grab, next] of stillHeld) {
      if (held.has(grab)) await take(Object.assign(grab, next));
    }
  });

  /** The key that bears a chord's character, with all states of the locks, which count as modifiers. */
  async function locate({ key, modifiers }: ParsedChord): Promise<Grab | null> {
    const { min, max } = display.keycodes;
    const rows = await display.call<number[][]>("GetKeyboardMapping", min, max - min + 1);
    const keysym = keysymOf(key);
    const plain = rows.findIndex(([first]) => first === keysym);
    const index = plain >= 0 ? plain : rows.findIndex((row) => row.includes(keysym));
    if (index < 0) return null;
    const mask = modifiers.reduce((all, modifier) => all | modifierMasks[modifier], 0);
    // Such as Plus, which needs Shift on many keyboards.
    const needsShift = plain < 0 && rows[index]?.[1] === keysym;
    const wanted = needsShift ? [mask, mask | shift] : [mask];
    const masks = wanted.flatMap((one) =>
      [0, capsLock, numLock, capsLock | numLock].map((lock) => one | lock),
    );
    return { keycode: min + index, masks: [...new Set(masks)] };
  }

  /** False when another program has the key. */
  async function take({ keycode, masks }: Grab): Promise<boolean> {
    const grabs = await Promise.allSettled(
      masks.map((mask) => display.call("GrabKey", root, 1, mask, keycode, 1, 1)),
    );
    return grabs.every(({ status }) => status === "fulfilled");
  }

  function release({ keycode, masks }: Grab): void {
    for (const mask of masks) display.tell("UngrabKey", root, keycode, mask);
  }

  return {
    async grabKey(chord: ParsedChord, action: () => void): Promise<Unsubscribe | null> {
      const grab = await locate(chord);
      if (!grab) return null;
      // The display lets one program grab a key twice.
      const isOwn = [...held.keys()].some(
        ({ keycode, masks }) => keycode === grab.keycode && masks.some((mask) => grab.masks.includes(mask)),
      );
      if (isOwn) return null;
      held.set(grab, { chord, action });
      const end = () => {
        if (held.delete(grab)) release(grab);
      };
      if (await take(grab)) return end;
      end();
      return null;
    },
  };
}
