/** Pictures on Wayland, where the desktop gives them only of the whole screen, and may ask the user about them. */
import { readFile, rm } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import type { MessageBus } from "dbus-native";
import type { NativePictures, Picture } from "../../nativeDesktop.ts";
import { decodePicture } from "../../pictures.ts";
import { askPortal } from "./portalRequests.ts";

export function createPortalPictures(bus: () => Promise<MessageBus>): NativePictures {
  return {
    screen: async () => takePicture(await bus()),
    windows: async () => [],
    window: async () => null,
  };
}

async function takePicture(bus: MessageBus): Promise<Picture> {
  const { uri } = await askPortal(bus, {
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
}
