/** A Linux desktop: its windows, keys and pictures by X11, its panel, notices and locks by D-Bus. */
import type { NativeDesktop } from "../../nativeDesktop.ts";
import { ask, connectToDisplay } from "./displayConnection.ts";
import { openNotifications } from "./notifications.ts";
import { openPortals } from "./portals.ts";
import { connectToBus, hearSignals } from "./sessionBus.ts";
import { createTrayItem } from "./trayItem.ts";
import { createKeys } from "./x11Keys.ts";
import { createPictures } from "./x11Pictures.ts";
import { openX11Windows } from "./x11Windows.ts";

export interface LinuxDesktopOptions {
  name: string;
  id: string;
  env: NodeJS.ProcessEnv;
  log(line: string): void;
  onGone(): void;
}

export async function openLinuxDesktop({
  name,
  id,
  env,
  log,
  onGone,
}: LinuxDesktopOptions): Promise<NativeDesktop> {
  // Without a name the package would try display 0.
  const x11 = env.DISPLAY ? await openX11(env.DISPLAY, { name, log, onGone }) : null;
  /** Opened by the first who needs it, since it would slow the first window. */
  const bus = openOnce(() => connectToBus(env, forgetBus));
  const notifications = openOnce(async () => openNotifications(await bus.get(), name));
  const portals = openOnce(async () => openPortals(await bus.get(), log));

  function forgetBus(): void {
    bus.forget();
    notifications.forget();
    portals.forget();
  }

  return {
    ...x11?.abilities,
    ...(env.WAYLAND_DISPLAY && throughPortals(portals.get)),
    createTray: async (options) => createTrayItem(await bus.get(), { ...options, id }),
    openNotices: notifications.get,
    // Every desktop's screen saver tells it alike, each under a name of its own.
    onLock: async (listener) =>
      hearSignals(await bus.get(), { member: "ActiveChanged" }, ({ interface: from, body: [isActive] }) => {
        if (from.endsWith(".ScreenSaver")) listener(isActive === true);
      }),
    async close() {
      x11?.close();
      (await portals.opened()?.catch(() => null))?.close();
      await (await bus.opened()?.catch(() => null))?.close();
    },
  };
}

/**
 * On Wayland, X11 shows only those who use it, too: it would promise keys that it doesn't hear, and know neither the
 * pointer nor the windows of others.
 */
function throughPortals(portals: () => ReturnType<typeof openPortals>): Partial<NativeDesktop> {
  return {
    pointer: undefined,
    grabKey: async (chord, action) => (await portals()).grabKey(chord, action),
    pictures: {
      screen: async () => (await portals()).screen(),
      windows: async () => [],
      window: async () => null,
    },
  };
}

async function openX11(
  displayName: string,
  { name, log, onGone }: Pick<LinuxDesktopOptions, "name" | "log" | "onGone">,
) {
  const display = await connectToDisplay({ name: displayName, log, onGone });
  const [windows, pictures, saver] = await Promise.all([
    openX11Windows(display, name),
    createPictures(display),
    display.extension("screen-saver"),
  ]);
  const abilities: Partial<NativeDesktop> = {
    ...windows,
    ...createKeys(display),
    pictures,
    idleMs: async () => (saver ? (await ask<{ idle: number }>(saver, "QueryInfo", display.root)).idle : null),
  };
  return { abilities, close: display.close };
}

/** Something that is opened when it is first needed, and again when that failed. */
function openOnce<T>(open: () => Promise<T>) {
  let opening: Promise<T> | null = null;
  return {
    get(): Promise<T> {
      opening ??= open().catch((error) => {
        opening = null;
        throw error;
      });
      return opening;
    },
    opened: () => opening,
    forget(): void {
      opening = null;
    },
  };
}
