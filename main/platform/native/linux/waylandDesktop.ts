/**
 * What works otherwise on Wayland. X11 shows only those who use it there, too: it would promise keys that it doesn't
 * hear, and know the windows of others as little as the pointer, except while that holds one of the program's own.
 */
import type { MessageBus } from "dbus-native";
import type { NativeDesktop } from "../../nativeDesktop.ts";
import { type AppEntry, writeAppEntry } from "./appEntry.ts";
import { openOnce } from "./openOnce.ts";
import { createPortalPictures } from "./portalPictures.ts";
import { openPortalShortcuts } from "./portalShortcuts.ts";
import { connectToBus } from "./sessionBus.ts";

export interface WaylandDesktopOptions {
  env: NodeJS.ProcessEnv;
  /** The connection of the other services. */
  bus(): Promise<MessageBus>;
  /** As X11 tells it. */
  pointer: NativeDesktop["pointer"];
  entry: AppEntry;
  log(line: string): void;
}

export function createWaylandDesktop({ env, bus, pointer, entry, log }: WaylandDesktopOptions) {
  const appEntry = openOnce(() => writeAppEntry(env, entry));
  const shortcuts = openOnce(async () => {
    // GNOME gives shortcuts only to a program that has one.
    await appEntry
      .get()
      .catch((error: Error) => log(`The program has no name on the desktop: ${error.message}`));
    return openPortalShortcuts({ bus: await connectToBus(env, forgetShortcuts), appId: entry.id, log });
  });

  function forgetShortcuts(): void {
    shortcuts.forget();
  }

  const abilities: Partial<NativeDesktop> = {
    pointer: async () => {
      const place = await pointer?.();
      return place?.isPressed ? place : null;
    },
    grabKey: async (chord, action, terms) => (await shortcuts.get()).grabKey(chord, action, terms),
    // Not over the connection with a name: GNOME asks about pictures for a known program only while that has the focus.
    pictures: createPortalPictures(bus),
  };
  return {
    abilities,
    async close() {
      (await shortcuts.opened())?.close();
      await (await appEntry.opened())?.();
    },
  };
}
