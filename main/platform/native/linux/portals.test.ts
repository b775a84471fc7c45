/** The portals of a Wayland desktop, played by a service on a bus of the test's own. */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { Transformer } from "@napi-rs/image";
import { defineInterface, type HandlerContext, type MessageBus } from "dbus-native";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type ParsedChord, parseChord } from "../../../../common/shortcuts/chords.ts";
import { removeFolder, until } from "../../../../testing/browserWindows.ts";
import { startBus } from "../../../../testing/linuxDesktop.ts";
import { DesktopRefusal } from "../../desktopRefusal.ts";
import type { NativeDesktop } from "../../nativeDesktop.ts";
import { openLinuxDesktop } from "./linuxDesktop.ts";
import { connectToBus } from "./sessionBus.ts";
import { createWaylandDesktop } from "./waylandDesktop.ts";

/**
 * Plays the desktop's side of the portals on a private bus: `service` owns the names and exports
 * the interfaces that a test needs, while `open` starts the program on the same bus. A request
 * travels to a handler here, which returns a path through `answer` and sends the result there as a
 * signal afterwards. The `play` functions hand back an object that the handlers read and write at
 * each call, so a test can both see what was asked and change the next answer. Folder, bus and
 * lists are renewed for each test.
 */
const portalPath = "/org/freedesktop/portal/desktop";
const shortcutsPortal = "org.freedesktop.portal.GlobalShortcuts";

let folder: string;
let desktop: Awaited<ReturnType<typeof startBus>>;
let service: MessageBus;
/**
 * Programs that `open` has started, kept so that they are closed even when a test fails halfway.
 */
let opened: NativeDesktop[];
/**
 * What the programs logged. Tests that expect everything to go well compare it with an empty list.
 */
let complaints: string[];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "mivo-portal-"));
  desktop = await startBus(folder);
  service = await connectToBus(desktop.env, () => {});
  // Owned before any program starts, since the program addresses its requests to this name.
  await service.ownName("org.freedesktop.portal.Desktop");
  opened = [];
  complaints = [];
});

afterEach(async () => {
  // The programs go first, while the bus and the service still answer. Some were already closed by
  // their test, so closing has to bear a second call.
  for (const native of opened) await native.close();
  await service.close();
  await desktop.end();
  await removeFolder(folder);
});

/**
 * Without `DISPLAY` no X11 connection is opened, so all abilities come from Wayland and the bus.
 * The data folder is the test's own, which keeps the entry among the applications out of the
 * user's.
 */
async function open(): Promise<NativeDesktop> {
  const native = await openLinuxDesktop({
    name: "Mivo",
    id: "mivo-test",
    icon: "",
    env: { ...desktop.env, XDG_DATA_HOME: folder, DISPLAY: undefined, WAYLAND_DISPLAY: "wayland-0" },
    log: (line) => complaints.push(line),
    onGone() {},
  });
  opened.push(native);
  return native;
}

/** Answers as a portal does: by a signal, after the call has returned. */
function answer(
  options: Record<string, string>,
  { sender = "" }: HandlerContext,
  results: unknown[],
  code = 0,
): string {
  // Has to come out as the path that `askPortal` listens on: the sender ":1.42" becomes "1_42",
  // followed by the token from the options. With any other path the program would wait until its
  // time limit.
  const path = `${portalPath}/request/${sender.slice(1).replaceAll(".", "_")}/${options.handle_token}`;
  // Put off so that the method's return goes out before the signal. Any code but 0 reaches the
  // program as a `DesktopRefusal`.
  setImmediate(() =>
    service.sendSignal(path, "org.freedesktop.portal.Request", "Response", "ua{sv}", [code, results]),
  );
  return path;
}

const out = { handle: "o" };

/** As KDE, it knows the shortcuts of earlier sessions, and shows its settings whenever shortcuts are bound. */
async function playShortcuts() {
  // `bound` outlives the sessions, and that is what lets a second start find the shortcuts of the
  // first.
  const played = {
    bound: [] as [id: string, properties: unknown][],
    timesAsked: 0,
    session: "",
    /** What the user doesn't allow. */
    refused: "",
  };
  // The version has to be readable: `grabKey` asks for it first and answers null where that fails.
  const shortcuts = defineInterface({
    name: shortcutsPortal,
    properties: { version: { type: "u", access: "read", value: 1 } },
    methods: {
      CreateSession: {
        in: { options: "a{sv}" },
        out,
        handler({ options }, context) {
          // For the caller ":1.42" and the token "mivo" this gives "/session/_1_42/mivo". Each
          // session of one connection gets the same path, so tests empty `session` to notice that
          // a new one was opened.
          played.session = `/session/${context.sender?.replaceAll(/\W/g, "_")}/${options.session_handle_token}`;
          return answer(options, context, [["session_handle", ["s", played.session]]]);
        },
      },
      ListShortcuts: {
        in: { session: "o", options: "a{sv}" },
        out,
        // The names are enough, since the program reads nothing else from this list.
        handler: ({ options }, context) =>
          answer(options, context, [["shortcuts", ["a(sa{sv})", played.bound.map(([id]) => [id, []])]]]),
      },
      BindShortcuts: {
        in: { session: "o", shortcuts: "a(sa{sv})", parent: "s", options: "a{sv}" },
        out,
        handler({ shortcuts, options }, context) {
          played.timesAsked++;
          // Replaces the whole list. The answer is a success even when a shortcut was left out, so
          // the program learns of the refusal only by listing again.
          played.bound = shortcuts.filter(([id]: [string]) => id !== played.refused);
          return answer(options, context, []);
        },
      },
    },
  });
  await service.export(portalPath, shortcuts);
  return played;
}

test("shortcuts are bound together, and the next start asks nobody about those that the desktop knows", async () => {
  const played = await playShortcuts();
  const pressed: string[] = [];
  const grab = (native: NativeDesktop, text: string) =>
    native.grabKey?.(parseChord(text) as ParsedChord, () => pressed.push(text), { label: `Do ${text}` });
  // Sends the signal again and again, because the program ignores it until it knows the session.
  // One press may thus be heard several times, so tests look at the first entry, and the list has
  // to be empty before.
  const press = (id: string) =>
    until(() => {
      const values = [played.session, id, 0, []];
      service.sendSignal(portalPath, shortcutsPortal, "Activated", "osta{sv}", values);
      return pressed.length > 0;
    }, `${id} to be heard`);

  const first = await open();
  // Both come within the time that the program lets its shortcuts settle, so they are bound by one
  // request.
  await grab(first, "Alt+Shift+D");
  await grab(first, "Ctrl+,");
  await until(() => played.bound.length > 0, "the shortcuts");
  // A shortcut's name is its parsed chord, so "Ctrl+," becomes "Control+,". The trigger uses the
  // desktop's own names: the letter in lower case, and "comma" for the sign.
  expect(played.bound).toEqual([
    ["Alt+Shift+D", { description: "Do Alt+Shift+D", preferred_trigger: "ALT+SHIFT+d" }],
    ["Control+,", { description: "Do Ctrl+,", preferred_trigger: "CTRL+comma" }],
  ]);
  await press("Control+,");
  expect(pressed[0]).toBe("Ctrl+,");
  await first.close();

  // Emptied because `press` would otherwise end at once, and a session of the first start would
  // pass for one of the second.
  pressed.length = 0;
  played.session = "";
  const second = await open();
  const release = await grab(second, "Alt+Shift+D");
  const releaseOther = await grab(second, "Ctrl+,");
  await until(() => played.session !== "", "the second start");
  // While the user records a shortcut, all others are given back.
  played.session = "";
  // With nothing held any more the program still opens a new session, which stays without
  // shortcuts. That is what the next wait sees.
  release?.();
  releaseOther?.();
  await until(() => played.session !== "", "the shortcuts to be given back");
  played.session = "";
  // Taken in the other order than before, which must not make them look like a different set.
  for (const text of ["Ctrl+,", "Alt+Shift+D"]) await grab(second, text);
  await until(() => played.session !== "", "the shortcuts to be taken again");
  await press("Alt+Shift+D");
  // One question over both starts and the taking again: each later time the listed names were the
  // same as the wanted ones, so nothing was bound anew.
  expect([played.timesAsked, complaints]).toEqual([1, []]);
});

test("a shortcut that the user refuses is told of each time, but not asked for again", async () => {
  const played = await playShortcuts();
  // The handler leaves this one out of what it binds, as if the user had said no to it alone.
  played.refused = "Alt+F8";
  const refused: string[] = [];
  const native = await open();
  const grabAll = () =>
    Promise.all(
      ["Alt+F8", "Alt+F9"].map((text) =>
        native.grabKey?.(parseChord(text) as ParsedChord, () => {}, { onRefused: () => refused.push(text) }),
      ),
    );
  const releases = await grabAll();
  await until(() => refused.length > 0, "the refusal");
  // Given back and taken again before the program has settled, so it sees the same names as it
  // last asked for. It then skips the desktop but still tells of each shortcut that wasn't given.
  for (const release of releases) release?.();
  await grabAll();
  await until(() => refused.length > 1, "the refusal of the same");
  // Two refusals from a single question, and none for "Alt+F9".
  expect([refused, played.timesAsked]).toEqual([["Alt+F8", "Alt+F8"], 1]);
});

test("shortcuts are asked for under the name of an entry among the applications, which goes with the program", async () => {
  // Needed although the test is about the entry: without this portal `grabKey` would give up
  // before anything else.
  await playShortcuts();
  const entries = () => readdirSync(join(folder, "applications"));
  const registered: unknown[] = [];
  const registry = defineInterface({
    name: "org.freedesktop.host.portal.Registry",
    methods: {
      Register: {
        in: { id: "s", options: "a{sv}" },
        handler({ id }) {
          // The folder is read during the call, which proves that the entry was there when the
          // program registered and not just afterwards.
          registered.push(id, entries());
        },
      },
    },
  });
  await service.export(portalPath, registry);
  const native = await open();
  await native.grabKey?.(parseChord("Alt+F9") as ParsedChord, () => {});
  expect(registered).toEqual(["app.mivo-test", ["app.mivo-test.desktop"]]);
  await native.close();
  // Closing has taken the entry away again.
  expect(entries()).toEqual([]);
});

async function playPictures() {
  const shot = join(folder, "shot.png");
  // A picture of a single opaque pixel, whose bytes can be compared exactly after decoding.
  writeFileSync(shot, Transformer.fromRgbaPixels(Buffer.from([1, 2, 3, 255]), 1, 1).pngSync());
  const played = { shot, code: 0, timesAsked: 0 };
  const screenshot = defineInterface({
    name: "org.freedesktop.portal.Screenshot",
    methods: {
      Screenshot: {
        in: { parent: "s", options: "a{sv}" },
        out,
        handler({ options }, context) {
          played.timesAsked++;
          // The code is read at each call, so a test can turn a yes into a no between two
          // pictures.
          return answer(options, context, [["uri", ["s", String(pathToFileURL(shot))]]], played.code);
        },
      },
    },
  });
  await service.export(portalPath, screenshot);
  return played;
}

test("the file of a picture is not left behind, and a picture that is not allowed is told as such", async () => {
  const played = await playPictures();
  const { pictures } = await open();
  const picture = await pictures?.screen();
  // Width and height, then the four bytes of the only pixel.
  expect([picture?.width, picture?.height, ...(picture?.pixels ?? [])]).toEqual([1, 1, 1, 2, 3, 255]);
  expect(existsSync(played.shot)).toBe(false);
  // The file is already gone by now. That doesn't matter, since a refusal ends the request before
  // any file is read.
  played.code = 2;
  await expect(pictures?.screen()).rejects.toThrow(DesktopRefusal);
});

test("GNOME is asked about pictures for a program of its menu while that has the focus, until the user has decided", async () => {
  const played = await playPictures();
  // Null plays a store that has no entry for pictures at all, which is different from one that
  // only knows other programs.
  let decisions: [program: string, answers: string[]][] | null = null;
  const store = defineInterface({
    name: "org.freedesktop.impl.portal.PermissionStore",
    methods: {
      Lookup: {
        in: { table: "s", id: "s" },
        out: { permissions: "a{sas}", data: "v" },
        handler() {
          // Reaches the program as a failed call, which it has to take as "not decided yet".
          if (!decisions) throw new Error("No entry for screenshot");
          return { permissions: decisions, data: ["y", 0] };
        },
      },
    },
  });
  await service.export("/org/freedesktop/impl/portal/PermissionStore", store);
  // The store has a name of its own on the bus, beside that of the portals.
  await service.ownName(store.name);
  // Builds only the Wayland part, so that the groups of processes can be made up. The service's
  // own connection serves as the program's bus here.
  const startOf = (processGroup: string) =>
    createWaylandDesktop({
      env: { ...desktop.env, XDG_DATA_HOME: folder, XDG_CURRENT_DESKTOP: "ubuntu:GNOME" },
      bus: async () => service,
      pointer: undefined,
      entry: { id: "app.mivo-test", name: "Mivo", icon: "" },
      log: (line) => complaints.push(line),
      processGroups: () => `1:name=systemd:/\n0::/user.slice/app.slice/${processGroup}\n`,
    });

  // A program started from a terminal has no entry behind it. The "app.slice" in the path doesn't
  // make one: the last part has to begin with "app-" and end in ".scope" or ".service".
  expect(startOf("vte-spawn-12.scope").abilities.noteFocus).toBeUndefined();
  expect(startOf("app-mivo@autostart.service").abilities.noteFocus).toBeDefined();
  const started = startOf("app-gnome-mivo\\x2dlocal-4711.scope");
  try {
    // Another program has got the focus meanwhile.
    played.code = 2;
    // The refusal must not come out of this call. It also decides nothing, so the next focus asks
    // again.
    await started.abilities.noteFocus?.();
    // There is an entry now, but for another program, so this one still counts as undecided.
    decisions = [["app.other", ["no"]]];
    played.code = 0;
    await started.abilities.noteFocus?.();
    // Once for the refusal and once for the picture that was allowed.
    expect(played.timesAsked).toBe(2);
    // With a decision of its own the program asks no more, so the count below stays at 2.
    decisions = [["app.mivo-test", ["yes"]]];
    await started.abilities.noteFocus?.();
    expect([played.timesAsked, complaints]).toEqual([2, []]);
  } finally {
    await started.close();
  }
});

test("the program needn't wait for a service that the bus has started", async () => {
  const services = join(folder, "dbus-1/services");
  mkdirSync(services, { recursive: true });
  const pidFile = join(folder, "pid");
  // The shell writes down its process number and then becomes `sleep` under the same number, so
  // the file names the process to end. It never takes the name "test.Slow", which leaves the start
  // unfinished.
  const command = `/bin/sh -c "echo $$ > ${pidFile}; exec sleep 60"`;
  writeFileSync(join(services, "test.Slow.service"), `[D-BUS Service]\nName=test.Slow\nExec=${command}\n`);
  const native = await open();
  // Makes the program connect to the bus, which it does only on demand. Otherwise closing would
  // have nothing to disconnect.
  await native.onLock?.(() => {});
  const start = { destination: "org.freedesktop.DBus", path: "/", interface: "org.freedesktop.DBus" };
  // Not awaited, as the service never gets ready. The call may fail once the process is ended, and
  // that failure is of no interest.
  service
    .invoke({ ...start, member: "StartServiceByName", signature: "su", body: ["test.Slow", 0] })
    .catch(() => {});
  await until(() => existsSync(pidFile), "the service");
  try {
    await native.close();
  } finally {
    // Done even when closing fails, or the process would outlive the test.
    process.kill(Number(readFileSync(pidFile, "utf8")));
  }
});

test("the screen saver of any desktop tells of locks", async () => {
  const locks: boolean[] = [];
  // Awaited before any signal is sent, since one that comes before the program listens would be
  // lost.
  await (await open()).onLock?.((locked) => locks.push(locked));
  for (const isActive of [true, false]) {
    // One desktop's name stands for all: the program goes by the member and by the ending
    // ".ScreenSaver", whatever comes before it.
    const name = "org.cinnamon.ScreenSaver";
    service.sendSignal("/org/cinnamon/ScreenSaver", name, "ActiveChanged", "b", [isActive]);
  }
  await until(() => locks.length === 2, "the locks");
  expect(locks).toEqual([true, false]);
});

test("a keychain whose service is still starting is waited for", async () => {
  let start = () => {};
  const started = new Promise<void>((resolve) => {
    // Runs while the promise is being made, so `start` is already the real function when it is
    // called below.
    start = resolve;
  });
  const happened: string[] = [];
  const secrets = defineInterface({
    name: "org.freedesktop.Secret.Service",
    methods: {
      ReadAlias: {
        in: { name: "s" },
        out: { collection: "o" },
        async handler() {
          happened.push("asked");
          // Holds the reply back, as a service does that hasn't finished starting.
          await started;
          return "/";
        },
      },
    },
  });
  await service.ownName("org.freedesktop.secrets");
  await service.export("/org/freedesktop/secrets", secrets);
  // Left running, so that the test can act while the question is still open.
  const ready = (await open()).keychainReady?.().then(() => happened.push("ready"));
  await until(() => happened.length > 0, "the question");
  // Noted before the service is let go. Had the program not waited, "ready" would stand ahead of
  // "started" in the list.
  happened.push("started");
  start();
  await ready;
  expect(happened).toEqual(["asked", "started", "ready"]);
});
