/** A Windows desktop, asked through a thread of its own. */
import { setTimeout as wait } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import koffi from "koffi";
import type { Modifier, ParsedChord } from "../../../../common/shortcuts/chords.ts";
import { Emitter } from "../../emitter.ts";
import type { NativeDesktop, NativeMenuItem, NativeWindow } from "../../nativeDesktop.ts";
import type { LoopCall, LoopCommands, LoopEvent, LoopMenu, WindowStyle } from "./windowsLoopWorker.ts";

/** How long a window may take to appear. */
const appearTimeoutMs = 20_000;

type Loop = Awaited<ReturnType<typeof startLoop>>;

/**
 * Starts the thread and wraps its calls as desktop commands. The thread knows only numbers for
 * keys and menu items; the functions they stand for stay here and are looked up when its events
 * arrive.
 */
export async function openWindowsDesktop(): Promise<NativeDesktop> {
  const loop = await startLoop();
  // Counts up and is never reset, so a late event of a released key can't match a newer one.
  let lastKey = 0;
  // One slot for all notices: a click runs the action of the one shown last.
  let onNotice = () => {};
  const awakeFor = new Set<symbol>();
  loop.events.on("noticeClicked", () => onNotice());

  return {
    async windowOf(token, pid) {
      // At most 20,000 / 20 = 1000 tries. Only the pauses are counted, so the time of the calls
      // comes on top.
      for (let waitedMs = 0; waitedMs < appearTimeoutMs; waitedMs += 20) {
        const window = await loop.call("find", token, pid);
        if (window) return windowCommands(loop, window);
        await wait(20);
      }
      throw new Error("The window didn't appear.");
    },
    pointer: () => loop.call("pointer"),
    idleMs: () => loop.call("idleMs"),
    async grabKey({ key, modifiers }, action) {
      const code = keyCodeOf(key);
      if (code === undefined) return null;
      const id = ++lastKey;
      const noRepeat = 0x4000;
      // Control and Shift give 0x4000 | 2 | 4 = 0x4006; the high bit keeps a held key from firing
      // again and again.
      const mask = modifiers.reduce((all, modifier) => all | modifierMasks[modifier], noRepeat);
      if (!(await loop.call("grabKey", id, mask, code))) return null;
      const end = loop.events.on("key", (event) => event.id === id && action());
      return () => {
        // The listener goes first, so a press already on its way from the thread runs nothing.
        end();
        void loop.call("releaseKey", id);
      };
    },
    pictures: {
      async screen() {
        const picture = await loop.call("picture", 0);
        if (!picture) throw new Error("Windows took no picture.");
        return picture;
      },
      windows: () => loop.call("windows"),
      window: (id) => loop.call("picture", id),
    },
    async createTray({ icon, tip, onClick }) {
      if (!(await loop.call("showIcon", icon, tip))) throw new Error("Windows shows no icon.");
      let actions: (() => void)[] = [];
      const ends = [
        loop.events.on("iconClicked", onClick),
        loop.events.on("itemClicked", ({ id }) => actions[id - 1]?.()),
      ];
      return {
        setMenu(items) {
          actions = [];
          void loop.call("setMenu", numbered(items, actions));
        },
        async remove() {
          for (const end of ends) end();
          await loop.call("removeIcon");
        },
      };
    },
    openNotices:
      async () =>
      async ({ title, body }, onClick) => {
        if (!(await loop.call("notify", title, body))) throw new Error("Notices need the tray icon.");
        // Set only after Windows took the notice; a refused one leaves the earlier action in
        // place.
        onNotice = onClick;
      },
    onLock: async (listener) => loop.events.on("lock", ({ locked }) => listener(locked)),
    async keepAwake() {
      const reason = Symbol("awake");
      awakeFor.add(reason);
      await loop.call("keepAwake", true);
      return () => {
        // A second call finds its symbol gone and does nothing. The thread's state is a single
        // switch, so it is turned off only when the last holder has left.
        if (awakeFor.delete(reason) && awakeFor.size === 0) void loop.call("keepAwake", false);
      };
    },
    close: loop.end,
  };
}

type LoopEvents = { [T in LoopEvent["type"]]: [Extract<LoopEvent, { type: T }>] };

async function startLoop() {
  const post = koffi
    .load("user32.dll")
    .func("bool __stdcall PostMessageW(intptr_t hwnd, uint32_t message, uintptr_t w, intptr_t l)");
  const worker = new Worker(new URL("./windowsLoopWorker.js", import.meta.url));
  worker.unref();
  const events = new Emitter<LoopEvents>();
  const waiting = new Map<number, (answer: LoopEvents["answer"][0]) => void>();
  let count = 0;
  worker.on("message", (event: LoopEvent) => events.emit(event.type, event as never));
  events.on("answer", (answer) => {
    waiting.get(answer.call)?.(answer);
    waiting.delete(answer.call);
  });
  const window = await new Promise<number>((resolve, reject) => {
    events.on("ready", (event) => resolve(event.window));
    worker.once("error", reject);
  });
  worker.on("error", () => {});

  function call<Name extends keyof LoopCommands>(
    name: Name,
    ...args: Parameters<LoopCommands[Name]>
  ): Promise<ReturnType<LoopCommands[Name]>> {
    const message: LoopCall = { call: ++count, name, args };
    const answer = new Promise<ReturnType<LoopCommands[Name]>>((resolve, reject) => {
      waiting.set(message.call, ({ value, error }) =>
        error ? reject(new Error(error)) : resolve(value as ReturnType<LoopCommands[Name]>),
      );
    });
    // The call must lie in the port before the thread is woken: it reads the port at once, and a
    // call that came later would wait for the next wake-up.
    worker.postMessage(message);
    // The thread sleeps until Windows has something for it.
    post(window, 0x8000, 0, 0);
    return answer;
  }

  return {
    events,
    call,
    async end(): Promise<void> {
      // Awaited before the thread is stopped, so that the tray icon is gone by then.
      await call("end");
      await worker.terminate();
    },
  };
}

function windowCommands(loop: Loop, window: number): NativeWindow {
  const style: WindowStyle = {
    frame: true,
    onTop: false,
    inTaskbar: true,
    focusable: true,
    passPointer: false,
  };
  // The thread takes all five settings at once, so they are merged here and sent whole. Posting
  // copies the object, and later changes don't touch a message already sent. The first change also
  // applies the defaults above: inTaskbar(false) alone sends frame as true, too.
  const change = (part: Partial<WindowStyle>) => void loop.call("style", window, Object.assign(style, part));
  return {
    id: window,
    frame: (frame) => change({ frame }),
    onTop: (onTop) => change({ onTop }),
    inTaskbar: (inTaskbar) => change({ inTaskbar }),
    // Windows has neither for windows of other programs.
    onAllWorkspaces() {},
    minSize() {},
    focusable: (focusable) => change({ focusable }),
    show: (withFocus) => void loop.call("show", window, withFocus),
    hide: () => loop.call("hide", window),
    place: () => loop.call("place", window),
    moveTo: ({ x, y }) => void loop.call("move", window, Math.round(x), Math.round(y)),
    shape: (parts) => void loop.call("shape", window, parts),
    passPointer: (passPointer) => change({ passPointer }),
  };
}

/**
 * Numbers items depth first through the shared array: push returns the new length, which becomes
 * the id. Open, a submenu with A and B, then Quit give the ids 1, 2, 3 and 4, and a click on 3
 * runs actions[2]. Submenus get 0, which is never the id of an item.
 */
function numbered(items: NativeMenuItem[], actions: (() => void)[]): LoopMenu {
  return items.map((item) => {
    if (item.type === "separator") return null;
    const { label } = item;
    if (item.type === "submenu") return { label, enabled: true, id: 0, items: numbered(item.items, actions) };
    return { label, enabled: item.enabled, id: actions.push(item.run) };
  });
}

const modifierMasks: Record<Modifier, number> = {
  Alt: 1,
  Control: 2,
  CommandOrControl: 2,
  AltGr: 3,
  Shift: 4,
  Super: 8,
  Command: 8,
};

const keyCodes: Record<string, number> = {
  Backspace: 0x08,
  Tab: 0x09,
  Return: 0x0d,
  Capslock: 0x14,
  Escape: 0x1b,
  Space: 0x20,
  PageUp: 0x21,
  PageDown: 0x22,
  End: 0x23,
  Home: 0x24,
  Left: 0x25,
  Up: 0x26,
  Right: 0x27,
  Down: 0x28,
  PrintScreen: 0x2c,
  Insert: 0x2d,
  Delete: 0x2e,
  nummult: 0x6a,
  numadd: 0x6b,
  numsub: 0x6d,
  numdec: 0x6e,
  numdiv: 0x6f,
  Numlock: 0x90,
  Scrolllock: 0x91,
  ";": 0xba,
  Plus: 0xbb,
  "=": 0xbb,
  ",": 0xbc,
  "-": 0xbd,
  ".": 0xbe,
  "/": 0xbf,
  "`": 0xc0,
  "[": 0xdb,
  "\\": 0xdc,
  "]": 0xdd,
  "'": 0xde,
};

/**
 * Windows numbers these keys in rows: F1 is 0x6f + 1 = 0x70 and num7 is 0x60 + 7 = 0x67. Capital
 * letters and digits have their character codes, so A is 0x41. Names such as nummult have no
 * digits and come from the table; an unknown one gives undefined, and grabKey then answers null.
 */
function keyCodeOf(key: ParsedChord["key"]): number | undefined {
  const [, kind, number] = /^(F|num)(\d+)$/.exec(key) ?? [];
  if (kind === "F") return 0x6f + Number(number);
  if (kind === "num") return 0x60 + Number(number);
  return /^[A-Z\d]$/.test(key) ? key.charCodeAt(0) : keyCodes[key];
}
