/**
 * What a Wayland desktop gives a program only through its portals: shortcuts, whose keys the user may change there, and
 * pictures of the screen, for which the desktop may ask.
 */
import { randomUUID } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import type { MessageBus } from "dbus-native";
import type { Modifier, ParsedChord } from "../../../../common/shortcuts/chords.ts";
import type { Unsubscribe } from "../../desktopShell.ts";
import type { Picture } from "../../nativeDesktop.ts";
import { decodePicture } from "../../pictures.ts";
import { answerTimeoutMs, hearSignals } from "./sessionBus.ts";

const desktop = { destination: "org.freedesktop.portal.Desktop", path: "/org/freedesktop/portal/desktop" };
const shortcutsPortal = "org.freedesktop.portal.GlobalShortcuts";
/** The program registers its shortcuts one after another; the desktop is asked once for all of them. */
const settleMs = 200;
/** The desktop may ask the user first. One that forgot about it would be waited for in vain. */
const maxAskMs = 120_000;

type Options = [key: string, value: [type: string, value: unknown]][];

export async function openPortals(bus: MessageBus, log: (line: string) => void) {
  const held = new Map<string, { chord: ParsedChord; action: () => void }>();
  let session = "";
  let lastId = 0;
  let binding: NodeJS.Timeout | undefined;
  await hearSignals(bus, { interface: shortcutsPortal, member: "Activated" }, ({ body: [from, id] }) => {
    if (from === session) held.get(String(id))?.action();
  });

  /** A portal answers by a signal, on a path that the caller knows before, so that it can't miss it. */
  async function ask(
    portal: string,
    member: string,
    signature: string,
    body: unknown[],
    options: Options = [],
  ) {
    const token = newToken();
    const caller = (bus.name ?? "").slice(1).replaceAll(".", "_");
    const path = `${desktop.path}/request/${caller}/${token}`;
    let end: Unsubscribe = () => {};
    let limit: NodeJS.Timeout | undefined;
    const answer = new Promise<Record<string, unknown>>((resolve, reject) => {
      limit = setTimeout(() => reject(new Error("The desktop didn't answer.")), maxAskMs).unref();
      const hearing = hearSignals(bus, { path, member: "Response" }, ({ body: [code, results] }) => {
        if (code === 0) resolve(results as Record<string, unknown>);
        else reject(new Error("The desktop refused."));
      });
      hearing
        .then(async (endHearing) => {
          end = endHearing;
          const all = [...body, [["handle_token", ["s", token]], ...options]];
          await bus.invoke(
            { ...desktop, interface: portal, member, signature, body: all },
            { timeout: answerTimeoutMs },
          );
        }, reject)
        .catch(reject);
    });
    return answer.finally(() => {
      clearTimeout(limit);
      end();
    });
  }

  /** A session takes its shortcuts only once, so each change needs a new one. */
  async function bind(): Promise<void> {
    if (session) {
      const close = { path: session, interface: "org.freedesktop.portal.Session", member: "Close" };
      await bus.invoke({ ...desktop, ...close }, { timeout: answerTimeoutMs }).catch(() => {});
    }
    const created = await ask(
      shortcutsPortal,
      "CreateSession",
      "a{sv}",
      [],
      [["session_handle_token", ["s", newToken()]]],
    );
    session = String(created.session_handle);
    const shortcuts = [...held].map(([id, { chord }]) => [
      id,
      [
        ["description", ["s", [...chord.modifiers, chord.key].join("+")]],
        ["preferred_trigger", ["s", triggerOf(chord)]],
      ],
    ]);
    await ask(shortcutsPortal, "BindShortcuts", "oa(sa{sv})sa{sv}", [session, shortcuts, ""]);
  }

  function bindSoon(): void {
    clearTimeout(binding);
    binding = setTimeout(() => {
      bind().catch((error: Error) => log(`The desktop took no shortcuts: ${error.message}`));
    }, settleMs);
  }

  async function hasShortcuts(): Promise<boolean> {
    const version = {
      ...desktop,
      interface: "org.freedesktop.DBus.Properties",
      member: "Get",
      signature: "ss",
      body: [shortcutsPortal, "version"],
    };
    return bus.invoke(version, { timeout: answerTimeoutMs }).then(
      () => true,
      () => false,
    );
  }

  return {
    async grabKey(chord: ParsedChord, action: () => void): Promise<Unsubscribe | null> {
      if (!(await hasShortcuts())) return null;
      const id = `shortcut-${++lastId}`;
      held.set(id, { chord, action });
      bindSoon();
      return () => {
        if (held.delete(id)) bindSoon();
      };
    },
    async screen(): Promise<Picture> {
      const options: Options = [["interactive", ["b", false]]];
      const { uri } = await ask("org.freedesktop.portal.Screenshot", "Screenshot", "sa{sv}", [""], options);
      const file = fileURLToPath(String(uri));
      try {
        return await decodePicture(await readFile(file));
      } finally {
        // The desktop leaves it among the user's pictures.
        await rm(file, { force: true });
      }
    },
    close(): void {
      clearTimeout(binding);
    },
  };
}

function newToken(): string {
  return `mivo${randomUUID().replaceAll("-", "")}`;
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
