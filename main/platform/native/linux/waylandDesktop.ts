/**
 * What works otherwise on Wayland. X11 shows only those who use it there, too: it would promise keys that it doesn't
 * hear, and know the windows of others as little as the pointer, except while that holds one of the program's own.
 */
import { readFileSync } from "node:fs";
import type { MessageBus } from "dbus-native";
import type { NativeDesktop } from "../../nativeDesktop.ts";
import { type AppEntry, writeAppEntry } from "./appEntry.ts";
import { openOnce } from "./openOnce.ts";
import { createPictureConsent, isStartedByEntry } from "./pictureConsent.ts";
import { createPortalPictures } from "./portalPictures.ts";
import { portalService } from "./portalRequests.ts";
import { openPortalShortcuts } from "./portalShortcuts.ts";
import { answerTimeoutMs, connectToBus, disconnect } from "./sessionBus.ts";

export interface WaylandDesktopOptions {
  env: NodeJS.ProcessEnv;
  /** The connection of the other services. */
  bus(): Promise<MessageBus>;
  /** As X11 tells it. */
  pointer: NativeDesktop["pointer"];
  entry: AppEntry;
  log(line: string): void;
  /** What the system says of the group of processes that the program belongs to. */
  processGroups?: () => string;
}

export function createWaylandDesktop({
  env,
  bus,
  pointer,
  entry,
  log,
  processGroups = () => readFileSync("/proc/self/cgroup", "utf8"),
}: WaylandDesktopOptions) {
  const appEntry = openOnce(() => writeAppEntry(env, entry));
  /** A connection that has the program's name on the desktop: GNOME gives shortcuts to no other. */
  const named = openOnce(async () => {
    await appEntry.get().catch((error: Error) => log(`The desktop can't know the program: ${error.message}`));
    const connection = await connectToBus(env, forgetNamed);
    const register = {
      ...portalService,
      interface: "org.freedesktop.host.portal.Registry",
      member: "Register",
      signature: "sa{sv}",
      body: [entry.id, []],
    };
    // Older desktops find out by themselves, though they may take the program for the terminal.
    await connection.invoke(register, { timeout: answerTimeoutMs }).catch(() => {});
    return connection;
  });
  const shortcuts = openOnce(async () => openPortalShortcuts(await named.get(), log));

  function forgetNamed(): void {
    named.forget();
    shortcuts.forget();
  }

  const isGnome = env.XDG_CURRENT_DESKTOP?.split(":").includes("GNOME");
  const asksOnlyInFront = isGnome && isStartedByEntry(processGroups());
  // GNOME asks at any time for a program that it doesn't know.
  const pictures = createPortalPictures(asksOnlyInFront ? named.get : bus);

  const abilities: Partial<NativeDesktop> = {
    pointer: async () => {
      const place = await pointer?.();
      return place?.isPressed ? place : null;
    },
    grabKey: async (chord, action, terms) => (await shortcuts.get()).grabKey(chord, action, terms),
    pictures,
    ...(asksOnlyInFront && { noteFocus: createPictureConsent({ bus, program: entry.id, pictures }) }),
  };
  return {
    abilities,
    async close() {
      (await shortcuts.opened())?.close();
      const connection = await named.opened();
      if (connection) disconnect(connection);
      await (await appEntry.opened())?.();
    },
  };
}
