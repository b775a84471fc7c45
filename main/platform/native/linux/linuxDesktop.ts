/** A Linux desktop: its windows, keys and pictures by X11, its panel, notices and locks by D-Bus. */
import type { NativeDesktop } from "../../nativeDesktop.ts";
import { ask, connectToDisplay } from "./displayConnection.ts";
import { openNotifications } from "./notifications.ts";
import { openOnce } from "./openOnce.ts";
import { connectToBus, disconnect, hearSignals } from "./sessionBus.ts";
import { createTrayItem } from "./trayItem.ts";
import { createWaylandDesktop } from "./waylandDesktop.ts";
import { createKeys } from "./x11Keys.ts";
import { createPictures } from "./x11Pictures.ts";
import { openX11Windows } from "./x11Windows.ts";

export interface LinuxDesktopOptions {
  name: string;
  id: string;
  /** The file of the program's picture. */
  icon: string;
  env: NodeJS.ProcessEnv;
  log(line: string): void;
  onGone(): void;
}

export async function openLinuxDesktop({
  name,
  id,
  icon,
  env,
  log,
  onGone,
}: LinuxDesktopOptions): Promise<NativeDesktop> {
  // Without a name the package would try display 0.
  const x11 = env.DISPLAY ? await openX11(env.DISPLAY, { name, log, onGone }) : null;
  /** Opened by the first who needs it, since it would slow the first window. */
  const bus = openOnce(() => connectToBus(env, forgetBus));
  const notifications = openOnce(async () => openNotifications(await bus.get(), name));
  const wayland = env.WAYLAND_DISPLAY
    ? createWaylandDesktop({
        env,
        bus: bus.get,
        pointer: x11?.abilities.pointer,
        // The desktop wants a dot in such a name.
        entry: { id: `app.${id}`, name, icon },
        log,
      })
    : null;

  function forgetBus(): void {
    bus.forget();
    notifications.forget();
  }

  return {
    ...x11?.abilities,
    ...wayland?.abilities,
    createTray: async (options) => createTrayItem(await bus.get(), { ...options, id }),
    openNotices: notifications.get,
    // Every desktop's screen saver tells it alike, each under a name of its own.
    onLock: async (listener) =>
      hearSignals(await bus.get(), { member: "ActiveChanged" }, ({ interface: from, body: [isActive] }) => {
        if (from.endsWith(".ScreenSaver")) listener(isActive === true);
      }),
    async keychainReady() {
      const connection = await bus.get().catch(() => null);
      await connection?.invoke(readKeychain);
    },
    async close() {
      x11?.close();
      await wayland?.close();
      const connection = await bus.opened();
      if (connection) disconnect(connection);
    },
  };
}

/** Nobody is asked for this. At login the service may still have to start, which takes as long as it takes. */
const readKeychain = {
  destination: "org.freedesktop.secrets",
  path: "/org/freedesktop/secrets",
  interface: "org.freedesktop.Secret.Service",
  member: "ReadAlias",
  signature: "s",
  body: ["default"],
};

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
