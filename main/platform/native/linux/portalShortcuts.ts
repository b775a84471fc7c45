/**
 * Shortcuts on Wayland. The desktop shows them to the user, who may refuse them or give them other keys, and remembers
 * them by their names from one start to the next: so a shortcut's name is its chord.
 */
import type { MessageBus } from "dbus-native";
import { errorText } from "../../../../common/records.ts";
import type { Modifier, ParsedChord } from "../../../../common/shortcuts/chords.ts";
import { DesktopRefusal } from "../../desktopRefusal.ts";
import type { ShortcutTerms, Unsubscribe } from "../../desktopShell.ts";
import { askPortal, type PortalOptions, portalService } from "./portalRequests.ts";
import { answerTimeoutMs, hearSignals } from "./sessionBus.ts";

const shortcutsPortal = "org.freedesktop.portal.GlobalShortcuts";
/** The program registers its shortcuts one after another; the desktop is asked once for all of them. */
const settleMs = 200;

interface HeldShortcut {
  chord: ParsedChord;
  action: () => void;
  label: string;
  onRefused?: () => void;
}

export async function openPortalShortcuts(bus: MessageBus, log: (line: string) => void) {
  const held = new Map<string, HeldShortcut>();
  let session = "";
  /** What the desktop was last asked for, and what it gave of that. */
  let asked: string[] = [];
  let given: string[] = [];
  let binding: NodeJS.Timeout | undefined;
  let isClosed = false;
  /** The user may take a while to answer, and is asked one thing after the other. */
  let last = Promise.resolve();

  const call = (message: Partial<Parameters<MessageBus["invoke"]>[0]>) =>
    bus.invoke({ ...portalService, ...message }, { timeout: answerTimeoutMs });
  const ask = (member: string, signature: string, body: unknown[] = [], options: PortalOptions = []) =>
    askPortal(bus, { interface: shortcutsPortal, member, signature, body, options });

  const activated = { interface: shortcutsPortal, member: "Activated" };
  await hearSignals(bus, activated, ({ body: [from, id] }) => {
    if (from === session) held.get(String(id))?.action();
  });

  /** A session takes its shortcuts only once, so each change needs a new one. */
  async function openSession(): Promise<void> {
    if (session) {
      const close = { path: session, interface: "org.freedesktop.portal.Session", member: "Close" };
      await call(close).catch(() => {});
    }
    // KDE knows a program without a name by this token.
    const token: PortalOptions = [["session_handle_token", ["s", "mivo"]]];
    session = String((await ask("CreateSession", "a{sv}", [], token)).session_handle);
  }

  /** The names of the shortcuts that the desktop has for the session. */
  async function known(): Promise<string[]> {
    const { shortcuts } = await ask("ListShortcuts", "oa{sv}", [session]);
    return (shortcuts as [id: string][]).map(([id]) => id);
  }

  /** Answers the names of those that the desktop gives; it may ask the user. */
  async function askFor(wanted: [name: string, shortcut: HeldShortcut][]): Promise<string[]> {
    await openSession();
    if (wanted.length === 0) return [];
    // KDE opens its settings whenever shortcuts are bound, but remembers those of before.
    const before = await known();
    const names = wanted.map(([name]) => name);
    if (haveSameNames(before, names)) return before;
    const shortcuts = wanted.map(([name, { chord, label }]) => [
      name,
      [
        ["description", ["s", label]],
        ["preferred_trigger", ["s", triggerOf(chord)]],
      ],
    ]);
    await ask("BindShortcuts", "oa(sa{sv})sa{sv}", [session, shortcuts, ""]).catch((error) => {
      // GNOME 48 may call it so when it has taken them.
      if (!(error instanceof DesktopRefusal)) throw error;
    });
    return known();
  }

  async function bind(): Promise<void> {
    // More may come and go while the user is asked.
    const wanted = [...held];
    const names = wanted.map(([name]) => name);
    try {
      if (!haveSameNames(names, asked)) {
        asked = [];
        given = await askFor(wanted);
        asked = names;
      }
    } catch (error) {
      if (isClosed) return;
      given = [];
      log(`The desktop took no shortcuts: ${errorText(error)}`);
    }
    for (const name of names) if (!given.includes(name)) held.get(name)?.onRefused?.();
  }

  function bindSoon(): void {
    clearTimeout(binding);
    binding = setTimeout(() => {
      last = last.then(bind);
    }, settleMs);
  }

  function hasShortcuts(): Promise<boolean> {
    const version = {
      interface: "org.freedesktop.DBus.Properties",
      member: "Get",
      signature: "ss",
      body: [shortcutsPortal, "version"],
    };
    return call(version).then(
      () => true,
      () => false,
    );
  }

  return {
    async grabKey(
      chord: ParsedChord,
      action: () => void,
      { label, onRefused }: ShortcutTerms = {},
    ): Promise<Unsubscribe | null> {
      const id = [...chord.modifiers, chord.key].join("+");
      if (!(await hasShortcuts()) || held.has(id)) return null;
      const mine = { chord, action, label: label ?? id, onRefused };
      held.set(id, mine);
      bindSoon();
      return () => {
        if (held.get(id) !== mine) return;
        held.delete(id);
        bindSoon();
      };
    },
    close(): void {
      isClosed = true;
      clearTimeout(binding);
    },
  };
}

/** In whatever order. */
function haveSameNames(some: string[], others: string[]): boolean {
  return some.toSorted().join(" ") === others.toSorted().join(" ");
}

const modifierNames: Record<Modifier, string> = {
  CommandOrControl: "CTRL",
  Control: "CTRL",
  Command: "LOGO",
  Super: "LOGO",
  Alt: "ALT",
  AltGr: "ALT",
  Shift: "SHIFT",
};

/** The desktop's names of keys, where they aren't ours. */
const keyNames: Record<string, string> = {
  Space: "space",
  Plus: "plus",
  Backspace: "BackSpace",
  PageUp: "Page_Up",
  PageDown: "Page_Down",
  PrintScreen: "Print",
  Capslock: "Caps_Lock",
  Numlock: "Num_Lock",
  Scrolllock: "Scroll_Lock",
  numdec: "KP_Decimal",
  numadd: "KP_Add",
  numsub: "KP_Subtract",
  nummult: "KP_Multiply",
  numdiv: "KP_Divide",
  "-": "minus",
  "=": "equal",
  "[": "bracketleft",
  "]": "bracketright",
  "\\": "backslash",
  ";": "semicolon",
  "'": "apostrophe",
  ",": "comma",
  ".": "period",
  "/": "slash",
  "`": "grave",
};

function triggerOf({ modifiers, key }: ParsedChord): string {
  const name = keyNames[key] ?? (/^[A-Z]$/.test(key) ? key.toLowerCase() : key.replace(/^num/, "KP_"));
  return [...modifiers.map((modifier) => modifierNames[modifier]), name].join("+");
}
