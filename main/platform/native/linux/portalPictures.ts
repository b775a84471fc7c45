/** Pictures on Wayland, where the desktop gives them only of the whole screen, and may ask the user about them. */
import { readFile, rm } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import type { MessageBus } from "dbus-native";
import type { NativePictures } from "../../nativeDesktop.ts";
import { decodePicture } from "../../pictures.ts";
import { askPortal } from "./portalRequests.ts";

export function createPortalPictures(bus: () => Promise<MessageBus>): NativePictures {
  return {
    async screen() {
      const { uri } = await askPortal(await bus(), {
        interface: "org.freedesktop.portal.Screenshot",
        member: "Screenshot",
        signature: "sa{sv}",
        body: [""],
        options: [["interactive", ["b", false]]],
      });
      const file = fileURLToPath(String(uri));
      try {
        return await decodePicture(await readFile(file));
      } finally {
        // The desktop leaves it among the user's pictures.
        await rm(file, { force: true });
      }
    },
    windows: async () => [],
    window: async () => null,
  };
}
