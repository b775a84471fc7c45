/** The portals of a Wayland desktop, played by a service on a bus of the test's own. */
import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { Transformer } from "@napi-rs/image";
import { defineInterface, type HandlerContext } from "dbus-native";
import { expect, test } from "vitest";
import { type ParsedChord, parseChord } from "../../../../common/shortcuts/chords.ts";
import { removeFolder, until } from "../../../../testing/browserWindows.ts";
import { startBus } from "../../../../testing/linuxDesktop.ts";
import { openLinuxDesktop } from "./linuxDesktop.ts";
import { connectToBus } from "./sessionBus.ts";

const portalPath = "/org/freedesktop/portal/desktop";

test("shortcuts are bound together, a picture's file is not left behind, and locks are heard", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mivo-portal-"));
  const { env, end } = await startBus(folder);
  const service = await connectToBus(env, () => {});
  const bound: unknown[] = [];
  const shot = join(folder, "shot.png");
  writeFileSync(shot, Transformer.fromRgbaPixels(Buffer.from([1, 2, 3, 255]), 1, 1).pngSync());

  const answer = (options: Record<string, string>, { sender = "" }: HandlerContext, results: unknown[]) => {
    const path = `${portalPath}/request/${sender.slice(1).replaceAll(".", "_")}/${options.handle_token}`;
    setImmediate(() =>
      service.sendSignal(path, "org.freedesktop.portal.Request", "Response", "ua{sv}", [0, results]),
    );
    return path;
  };
  const out = { handle: "o" };
  const shortcuts = defineInterface({
    name: "org.freedesktop.portal.GlobalShortcuts",
    properties: { version: { type: "u", access: "read", value: 1 } },
    methods: {
      CreateSession: {
        in: { options: "a{sv}" },
        out,
        handler: ({ options }, context) =>
          answer(options, context, [["session_handle", ["s", "/session/1"]]]),
      },
      BindShortcuts: {
        in: { session: "o", shortcuts: "a(sa{sv})", parent: "s", options: "a{sv}" },
        out,
        handler({ shortcuts, options }, context) {
          bound.push(...shortcuts);
          return answer(options, context, []);
        },
      },
    },
  });
  const screenshot = defineInterface({
    name: "org.freedesktop.portal.Screenshot",
    methods: {
      Screenshot: {
        in: { parent: "s", options: "a{sv}" },
        out,
        handler: ({ options }, context) =>
          answer(options, context, [["uri", ["s", String(pathToFileURL(shot))]]]),
      },
    },
  });
  for (const portal of [shortcuts, screenshot]) await service.export(portalPath, portal);
  await service.ownName("org.freedesktop.portal.Desktop");

  const complaints: string[] = [];
  const native = await openLinuxDesktop({
    name: "Mivo",
    id: "mivo-test",
    env: { ...env, DISPLAY: undefined, WAYLAND_DISPLAY: "wayland-0" },
    log: (line) => complaints.push(line),
    onGone() {},
  });
  try {
    const pressed: string[] = [];
    for (const text of ["Alt+Shift+D", "Ctrl+,"]) {
      await native.grabKey?.(parseChord(text) as ParsedChord, () => pressed.push(text));
    }
    await until(() => bound.length > 0, "the shortcuts");
    expect(bound).toEqual([
      ["shortcut-1", { description: "Alt+Shift+D", preferred_trigger: "ALT+SHIFT+d" }],
      ["shortcut-2", { description: "Control+,", preferred_trigger: "CTRL+comma" }],
    ]);
    await until(() => {
      const values = ["/session/1", "shortcut-2", 0, []];
      service.sendSignal(portalPath, shortcuts.name, "Activated", "osta{sv}", values);
      return pressed.length > 0;
    }, "the shortcut's action");
    expect(pressed[0]).toBe("Ctrl+,");

    const picture = await native.pictures?.screen();
    expect([picture?.width, picture?.height, ...(picture?.pixels ?? [])]).toEqual([1, 1, 1, 2, 3, 255]);
    expect([existsSync(shot), complaints]).toEqual([false, []]);

    const locks: boolean[] = [];
    await native.onLock?.((locked) => locks.push(locked));
    for (const isActive of [true, false]) {
      const name = "org.cinnamon.ScreenSaver";
      service.sendSignal("/org/cinnamon/ScreenSaver", name, "ActiveChanged", "b", [isActive]);
    }
    await until(() => locks.length === 2, "the locks");
    expect(locks).toEqual([true, false]);
  } finally {
    await native.close();
    await service.close();
    await end();
    await removeFolder(folder);
  }
});
