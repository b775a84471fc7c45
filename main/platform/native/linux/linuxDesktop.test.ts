/** A real panel, notices, keys and screen, all on a desktop of the test's own. */
import { execFileSync } from "node:child_process";
import { afterEach, beforeEach, expect, test } from "vitest";
import { parseChord } from "../../../../common/shortcuts/chords.ts";
import { until } from "../../../../testing/browserWindows.ts";
import { type LinuxDesktop, startLinuxDesktop } from "../../../../testing/linuxDesktop.ts";
import type { Point } from "../../desktopShell.ts";
import type { NativeDesktop, Picture } from "../../nativeDesktop.ts";
import { openLinuxDesktop } from "./linuxDesktop.ts";

/**
 * Each test runs against its own fresh desktop: `beforeEach` starts one and opens `native` on it,
 * `desktop.user` plays the person at keyboard and mouse, and callbacks push what they heard into a
 * list. Input takes its way through other processes, so effects are awaited with `until` instead
 * of being expected at once. `choose` and `findIcon` look at the screen through `native` and
 * therefore work only between the two hooks.
 */
let desktop: LinuxDesktop;
let native: NativeDesktop;
/**
 * One opaque pixel as red, green, blue and alpha. The icon is filled with it, and `findIcon`
 * searches the screen for the same four bytes.
 */
const cyan = Uint8Array.of(0, 255, 255, 255);
const chord = (text: string) => parseChord(text) as NonNullable<ReturnType<typeof parseChord>>;
/**
 * Opens one more program on the same desktop. The given variables win over the desktop's, and one
 * given as undefined hides the desktop's value.
 */
function open(variables: NodeJS.ProcessEnv = {}): Promise<NativeDesktop> {
  const env = { ...desktop.env, ...variables };
  return openLinuxDesktop({ name: "Mivo", id: "mivo-test", icon: "", env, log() {}, onGone() {} });
}

beforeEach(async () => {
  desktop = await startLinuxDesktop();
  native = await open();
});
afterEach(async () => {
  // Closed first, while the display and the bus that it talks to are still there.
  await native.close();
  await desktop.end();
});

test("a shortcut runs once however long it is held, only one program has it, and it can be given back", async () => {
  const pressed: string[] = [];
  const other = await open();
  try {
    const release = await native.grabKey?.(chord("Alt+Shift+D"), () => pressed.push("D"));
    await native.grabKey?.(chord("Ctrl++"), () => pressed.push("+"));
    // The same chord, written in another order and case, has to count as taken. `toBeNull` also
    // fails on undefined, so a missing `grabKey` wouldn't pass for a refusal.
    expect(await native.grabKey?.(chord("Shift+Alt+d"), () => {})).toBeNull();
    expect(await other.grabKey?.(chord("Alt+Shift+D"), () => {})).toBeNull();
    // Caps Lock is switched on before the D goes down, so the grab has to work with that modifier
    // set, too. The second press of it below switches it off for the steps that follow.
    await desktop.user("keydown", "alt", "keydown", "shift", "key", "Caps_Lock", "keydown", "d");
    // The keyboard repeats a key after 0.66 s.
    await desktop.user("sleep", "0.9", "keyup", "d", "keyup", "shift", "keyup", "alt", "key", "Caps_Lock");
    await desktop.user("key", "ctrl+plus");
    await until(() => pressed.length > 1, "the shortcuts");
    // A repeated D would end the wait above as well, but would then show up here as a second "D".
    expect(pressed).toEqual(["D", "+"]);

    release?.();
    const taken = await other.grabKey?.(chord("Alt+Shift+D"), () => pressed.push("other"));
    expect(taken).toBeTypeOf("function");
    await desktop.user("key", "alt+shift+d");
    await until(() => pressed.length > 2, "the other program's shortcut");
    // Exactly one new entry: the program that gave the shortcut back no longer hears it.
    expect(pressed).toEqual(["D", "+", "other"]);
  } finally {
    await other.close();
  }
});

test("shortcuts follow the keyboard's layout", async () => {
  const pressed: string[] = [];
  // The German layout swaps these two letters, so a shortcut left on its old key would report the
  // wrong one.
  await native.grabKey?.(chord("Alt+Shift+Y"), () => pressed.push("Y"));
  await native.grabKey?.(chord("Alt+Shift+Z"), () => pressed.push("Z"));
  execFileSync("setxkbmap", ["de"], { env: desktop.env });
  // The program learns of the new layout some time after the command, so the press is repeated.
  // Earlier tries may have left entries in the list, which is why only the last one counts.
  await until(async () => {
    await desktop.user("key", "alt+shift+y");
    return pressed.at(-1) === "Y";
  }, "the new layout");
  await desktop.user("key", "alt+shift+z");
  await until(() => pressed.at(-1) === "Z", "the other shortcut");
});

test("the panel shows the icon, its menu and its clicks, and a notice's click is heard", async () => {
  const happened: string[] = [];
  const item = (label: string) => ({
    type: "item" as const,
    label,
    enabled: true,
    run: () => happened.push(label),
  });
  // The four bytes are repeated over all 24 * 24 * 4 = 2304 bytes, which makes 576 pixels of one
  // colour.
  const icon = { width: 24, height: 24, pixels: Buffer.alloc(24 * 24 * 4, cyan) };
  // The panel may still be starting.
  const tray = await native.createTray?.({ icon, tip: "Mivo", onClick: () => happened.push("icon") });
  tray?.setMenu([
    item("Open"),
    { type: "separator" },
    { type: "submenu", label: "More", items: [item("In_it")] },
  ]);

  await until(async () => (await findIcon()) !== null, "the icon");
  const place = (await findIcon()) as Point;
  await desktop.user("mousemove", `${place.x}`, `${place.y}`, "click", "1");
  await until(() => happened.length === 1, "the click");
  expect(await native.pointer?.()).toEqual({ ...place, isPressed: false });
  // The first Down selects "Open". In the second round two of them reach "More", since the
  // separator is passed over; Right then opens the menu below and Return runs "In_it".
  await choose(place, "Down", "Return");
  await until(() => happened.length === 2, "the first item");
  await choose(place, "Down", "Down", "Right", "Return");
  await until(() => happened.length === 3, "the item in the menu below");
  expect(happened).toEqual(["icon", "Open", "In_it"]);

  const notify = await native.openNotices?.();
  await notify?.({ title: "Done", body: "a < b" }, () => happened.push("notice"));
  // Notices stand in the upper right corner; this one closes with a middle click, and its action runs.
  await until(async () => {
    // Repeated, because the notice may not be there yet at the first click.
    await desktop.user("mousemove", "1100", "80", "click", "2");
    return happened.includes("notice");
  }, "the notice");
  await tray?.remove();
  await until(async () => (await findIcon()) === null, "the icon to go");
});

test("a window is found that was there before", async () => {
  // `--sync` waits until the panel has a window. Several can match, one on each line, and the
  // first will do.
  const panel = (await desktop.user("search", "--sync", "--class", "xfce4-panel")).split("\n")[0];
  const pid = Number(await desktop.user("getwindowpid", `${panel}`));
  // Opened only now, so this connection gets no event of the window's creation and has to find it
  // by looking.
  const late = await open();
  try {
    expect(await late.windowOf?.("xfce4-panel", pid)).toMatchObject({ id: expect.any(Number) });
  } finally {
    await late.close();
  }
});

test("on Wayland the pointer is only known while it holds something, which is enough to drag a window", async () => {
  // `DISPLAY` stays set, so the X11 pointer is still there for the Wayland side to use.
  const wayland = await open({ WAYLAND_DISPLAY: "wayland-0" });
  try {
    await desktop.user("mousemove", "600", "400");
    expect(await wayland.pointer?.()).toBeNull();
    await desktop.user("mousedown", "1");
    expect(await wayland.pointer?.()).toEqual({ x: 600, y: 400, isPressed: true });
  } finally {
    await wayland.close();
  }
});

test("without a bus there are no notices and no tray, but keys and pictures", async () => {
  // Without the address a session bus is commonly looked for in the runtime folder, so that has to
  // lead nowhere, too. Opening still succeeds, because the bus is connected to only when something
  // needs it.
  const alone = await open({ DBUS_SESSION_BUS_ADDRESS: undefined, XDG_RUNTIME_DIR: "/nowhere" });
  try {
    await expect(alone.openNotices?.()).rejects.toThrow();
    await expect(alone.onLock?.(() => {})).rejects.toThrow();
    expect(await alone.grabKey?.(chord("Alt+F9"), () => {})).toBeTypeOf("function");
    expect(await alone.pictures?.screen()).toMatchObject({ width: 1200, height: 800 });
  } finally {
    await alone.close();
  }
});

/** Opens the icon's menu and goes through it with keys, once it stands there. */
async function choose({ x, y }: Point, ...keys: string[]): Promise<void> {
  // Taken before the click: any difference from this picture counts as the menu having appeared.
  const before = await screen();
  await desktop.user("mousemove", `${x}`, `${y}`, "click", "3");
  await until(async () => Buffer.compare(before, await screen()) !== 0, "the menu");
  for (const key of keys) await desktop.user("key", key, "sleep", "0.1");
}

async function screen(): Promise<Uint8Array> {
  const picture = (await native.pictures?.screen()) as Picture;
  return picture.pixels;
}

async function findIcon(): Promise<Point | null> {
  const found = Buffer.from(await screen()).indexOf(cyan) / 4;
  // Four bytes make a pixel and 1200 pixels a row, so pixel 2410 is x 10, y 2. The 5 added to each
  // leads from the icon's corner into its inside. Nothing found gives -1 / 4, which is below zero.
  return found < 0 ? null : { x: (found % 1200) + 5, y: Math.floor(found / 1200) + 5 };
}
