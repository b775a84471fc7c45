/** The program's windows on an X11 display, changed over the head of the browser that owns them. */
import { setTimeout as wait } from "node:timers/promises";
import type { Requests } from "x11";
import type { Point, Rect, Size } from "../../desktopShell.ts";
import type { NativeWindow, Pointer } from "../../nativeDesktop.ts";
import type { DisplayConnection } from "./displayConnection.ts";

/** What a window has to keep, because the browser writes it anew before the window appears, and later. */
interface Kept {
  /** Puts back what the program wants of a property, by the atom of the property. */
  properties: Map<number, () => Promise<void>>;
  /** Asks the window manager again, which forgets all each time that the window is hidden. */
  wishes: Map<string, () => Promise<void>>;
  parts: number[][] | null;
  /** Completes when the manager has shown the window for the first time, which a busy one does late. */
  appeared: Promise<void>;
}

const eventMasks = { structure: 0x20000, substructure: 0x80000, property: 0x400000 };
const anyButton = 0x1f00;
const everyWorkspace = 0xffffffff;
/** The source of a request: a program that acts for the user. */
const byProgram = 2;
/** The state of a window that the manager doesn't care for. */
const withdrawn = 0;
const unmapped = 0;
const bounding = 0;
const input = 2;

/** Windows have the program's name until their page has a title. */
export async function openX11Windows(display: DisplayConnection, programName: string) {
  const { root, tell } = display;
  const [shapes, managedWindows] = await Promise.all([
    display.extension("shape"),
    display.atom("_NET_CLIENT_LIST"),
  ]);
  const kept = new Map<number, Kept>();
  /** Who waits for a window, by the token in its name. */
  const expected = new Map<string, { pid: number; found(window: NativeWindow): void }>();
  let hasLookedBack = false;

  display.on("CreateNotify", ({ wid, overrideRedirect }) => {
    if (overrideRedirect || expected.size === 0) return;
    watch(wid).then(
      () => recognise(wid),
      () => {},
    );
  });
  display.on("PropertyNotify", ({ wid, atom }) => {
    const own = kept.get(wid);
    if (own)
      own.properties
        .get(atom)?.()
        .catch(() => {});
    else if (expected.size === 0) return;
    else if (wid !== root) void recognise(wid);
    else if (atom === managedWindows) void findManaged();
  });
  display.on("MapNotify", ({ wid }) => {
    for (const ask of kept.get(wid)?.wishes.values() ?? []) ask().catch(() => {});
  });
  display.on("ShapeNotify", ({ window, kind, shaped }) => {
    const parts = kept.get(window)?.parts;
    if (kind === bounding && !shaped && parts) cut(shapes, window, bounding, parts);
  });
  display.on("DestroyNotify", ({ wid }) => kept.delete(wid));
  tell("ChangeWindowAttributes", root, { eventMask: eventMasks.substructure | eventMasks.property });

  function watch(wid: number): Promise<void> {
    return display.call("ChangeWindowAttributes", wid, {
      eventMask: eventMasks.structure | eventMasks.property,
    });
  }

  /** The browser's first window may have come before this program heard of new ones. */
  async function lookBack(): Promise<void> {
    if (hasLookedBack) return;
    hasLookedBack = true;
    const { children } = await display.call<{ children: number[] }>("QueryTree", root);
    for (const wid of children) await recognise(wid);
    await findManaged();
  }

  /** A window that the manager is just framing is in its list only later, and nowhere else to be found. */
  async function findManaged(): Promise<void> {
    for (const wid of await display.readNumbers(root, "_NET_CLIENT_LIST")) await recognise(wid);
  }

  async function recognise(wid: number): Promise<void> {
    const [name, [pid]] = await Promise.all([
      display.read(wid, "WM_CLASS"),
      display.readNumbers(wid, "_NET_WM_PID"),
    ]);
    // Another copy of the program counts its windows alike.
    const match = [...expected].find(([token, one]) => name.includes(token) && one.pid === pid);
    if (!match) return;
    const [token, { found }] = match;
    expected.delete(token);
    void watch(wid).catch(() => {});
    const wishes: Kept["wishes"] = new Map();
    const appeared = new Promise<void>((resolve) => {
      wishes.set("appeared", async () => resolve());
      display.call<{ mapState: number }>("GetWindowAttributes", wid).then(
        ({ mapState }) => mapState !== unmapped && resolve(),
        () => {},
      );
    });
    kept.set(wid, { properties: new Map(), wishes, parts: null, appeared });
    void nameByProgram(wid, token).catch(() => {});
    shapes?.SelectInput?.(wid, 1);
    found(commandsOf(wid));
  }

  /** Until then the browser shows the address of the blank page. */
  async function nameByProgram(wid: number, token: string): Promise<void> {
    const property = "_NET_WM_NAME";
    const put = async () => {
      if ((await display.read(wid, property)).includes(token)) {
        await display.writeText(wid, property, programName);
      }
    };
    kept.get(wid)?.properties.set(await display.atom(property), put);
    await put();
  }

  async function keep(
    wid: number,
    property: string,
    type: string,
    change: (values: number[]) => number[],
  ): Promise<void> {
    const put = async () => {
      const now = await display.readNumbers(wid, property);
      const next = change(now);
      if (next.join() !== now.join()) await display.write(wid, property, type, next);
    };
    const name = await display.atom(property);
    kept.get(wid)?.properties.set(name, put);
    await put();
  }

  function wish(wid: number, name: string, ask: () => Promise<void>): void {
    kept.get(wid)?.wishes.set(name, ask);
    ask().catch(() => {});
  }

  function setState(wid: number, name: string, on: boolean): void {
    wish(wid, name, async () => {
      const state = await display.atom(`_NET_WM_STATE_${name}`);
      await display.askManager(wid, "_NET_WM_STATE", [on ? 1 : 0, state, 0, byProgram]);
    });
  }

  async function setWorkspace(wid: number, all: boolean): Promise<void> {
    const [current = 0] = await display.readNumbers(root, "_NET_CURRENT_DESKTOP");
    await display.askManager(wid, "_NET_WM_DESKTOP", [all ? everyWorkspace : current, byProgram]);
  }

  async function setFocusable(wid: number, on: boolean): Promise<void> {
    const take = await display.atom("WM_TAKE_FOCUS");
    // Both at once: the browser is about to show the window.
    await Promise.all([
      // The first flag says that the second value, whether the window takes keys, counts.
      keep(wid, "WM_HINTS", "WM_HINTS", (hints) => {
        const next = Array.from({ length: 9 }, (_, index) => hints[index] ?? 0);
        return next.with(0, (next[0] ?? 0) | 1).with(1, on ? 1 : 0);
      }),
      keep(wid, "WM_PROTOCOLS", "ATOM", (protocols) => {
        const others = protocols.filter((one) => one !== take);
        return on ? [...others, take] : others;
      }),
    ]);
  }

  /** The manager gives a new window the focus, or not, by what that says when it is shown. */
  async function letFocus(wid: number): Promise<void> {
    await kept.get(wid)?.appeared;
    await setFocusable(wid, true);
  }

  /** A desktop that lays windows side by side leaves a dialog its size. */
  async function setFloating(wid: number): Promise<void> {
    const dialog = await display.atom("_NET_WM_WINDOW_TYPE_DIALOG");
    await keep(wid, "_NET_WM_WINDOW_TYPE", "ATOM", () => [dialog]);
  }

  async function hide(wid: number): Promise<void> {
    // One that the manager doesn't know yet can't be let go.
    await kept.get(wid)?.appeared;
    const { x, y } = await placeOf(display, wid);
    tell("UnmapWindow", wid);
    // For one that is minimised, and so not on the screen.
    tell("SendEvent", root, 0, 0x180000, { name: "UnmapNotify", event: root, wid });
    // The manager leaves a window hidden that is shown again before it has let go of it.
    for (let tries = 0; tries < 100; tries++) {
      const [state = withdrawn] = await display.readNumbers(wid, "WM_STATE");
      // GNOME leaves the window where its frame was, so that it would climb by the height of its title each time.
      if (state === withdrawn) return tell("MoveWindow", wid, x, y);
      await wait(10);
    }
  }

  async function show(wid: number, withFocus: boolean): Promise<void> {
    await display.write(wid, "_NET_WM_USER_TIME", "CARDINAL", [withFocus ? 1 : 0]);
    tell("MapWindow", wid);
    if (!withFocus) return tell("RaiseWindow", wid);
    // The manager gives the focus only to a window that says beforehand that it takes it.
    await setFocusable(wid, true);
    const hasManager = (await display.read(root, "_NET_SUPPORTING_WM_CHECK")).length > 0;
    if (hasManager) return display.askManager(wid, "_NET_ACTIVE_WINDOW", [byProgram, 0, 0]);
    tell("RaiseWindow", wid);
    tell("SetInputFocus", wid, 1);
  }

  function commandsOf(wid: number): NativeWindow {
    const attempt = (change: Promise<unknown>) => void change.catch(() => {});
    return {
      id: wid,
      frame(on) {
        attempt(keep(wid, "_MOTIF_WM_HINTS", "_MOTIF_WM_HINTS", () => [2, 0, on ? 1 : 0, 0, 0]));
        if (!on) attempt(setFloating(wid));
      },
      onTop: (on) => setState(wid, "ABOVE", on),
      inTaskbar: (on) => setState(wid, "SKIP_TASKBAR", !on),
      onAllWorkspaces: (on) => wish(wid, "workspace", () => setWorkspace(wid, on)),
      focusable: (on) => attempt(on ? letFocus(wid) : setFocusable(wid, false)),
      minSize: ({ width, height }: Size) =>
        attempt(
          keep(wid, "WM_NORMAL_HINTS", "WM_SIZE_HINTS", (hints) => {
            const next = Array.from({ length: 18 }, (_, index) => hints[index] ?? 0);
            const hasMinSize = 16;
            return next
              .with(0, (next[0] ?? 0) | hasMinSize)
              .with(5, width)
              .with(6, height);
          }),
        ),
      show: (withFocus) => attempt(show(wid, withFocus)),
      hide: () => hide(wid).catch(() => {}),
      place: () => placeOf(display, wid),
      moveTo: ({ x, y }) => tell("MoveWindow", wid, Math.round(x), Math.round(y)),
      shape(parts) {
        const rectangles = parts && rectanglesOf(parts);
        const own = kept.get(wid);
        if (own) own.parts = rectangles;
        cut(shapes, wid, bounding, rectangles);
      },
      passPointer: (on) => cut(shapes, wid, input, on ? [] : null),
    };
  }

  return {
    windowOf: (token: string, pid: number) =>
      new Promise<NativeWindow>((found) => {
        expected.set(token, { pid, found });
        lookBack().catch(() => {});
      }),
    async pointer(): Promise<Pointer> {
      const { childX, childY, keyMask } = await display.call<{
        childX: number;
        childY: number;
        keyMask: number;
      }>("QueryPointer", root);
      return { x: childX, y: childY, isPressed: (keyMask & anyButton) !== 0 };
    },
  };
}

/** Where a window's content lies on the screen. */
export async function placeOf({ call, root }: DisplayConnection, wid: number): Promise<Rect> {
  const { width, height } = await call<Size>("GetGeometry", wid);
  const { destX, destY } = await call<{ destX: number; destY: number }>(
    "TranslateCoordinates",
    wid,
    root,
    0,
    0,
  );
  return { x: destX, y: destY, width, height };
}

function rectanglesOf(parts: readonly Rect[]): number[][] {
  return parts.map(({ x, y, width, height }: Rect & Point) => [x, y, width, height]);
}

/** Cuts what is drawn or hit of a window to some parts; null is all of it. */
function cut(shapes: Requests | null, wid: number, kind: number, parts: number[][] | null): void {
  if (parts) shapes?.Rectangles?.(0, kind, wid, 0, 0, parts);
  else shapes?.Mask?.(0, kind, wid, 0, 0, 0);
}
