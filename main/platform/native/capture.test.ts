import { expect, test } from "vitest";
import type { ShellImage } from "../desktopShell.ts";
import type { NativeDesktop } from "../nativeDesktop.ts";
import { decodePicture } from "../pictures.ts";
import { createCapture } from "./capture.ts";

const screen = (id: number, x: number, width: number, scale: number) => {
  const bounds = { x, y: 0, width, height: 2 };
  return { id, bounds, workArea: bounds, scale };
};

test.each([
  ["of one scale", [screen(1, 0, 2, 2), screen(2, 2, 4, 2)], 12, [0, 3], [4, 11]],
  ["of which the desktop enlarges one", [screen(1, 0, 2, 1), screen(2, 2, 4, 1)], 12, [0, 3], [4, 11]],
  ["of different scale", [screen(1, 0, 2, 1), screen(2, 2, 4, 2)], 12, [0, 3], [4, 11]],
  ["with the first on the right", [screen(1, 0, 2, 1), screen(2, -4, 4, 1)], 6, [4, 5], [0, 3]],
])("each of two screens %s gets its part of the picture", async (_, screens, width, ...parts) => {
  // Each column has its number for a colour.
  const pixels = Uint8Array.from({ length: width * 4 * 4 }, (_, i) => (i % 4 === 3 ? 255 : (i >> 2) % width));
  const cut: [number, number][] = [];
  const capture = createCapture({
    desktop: async () =>
      ({ pictures: { screen: async () => ({ width, height: 4, pixels }) } }) as NativeDesktop,
    displays: () => screens,
    fromPng: async (png) => png as unknown as ShellImage,
    ownWindows: () => [],
    lastHiddenAt: () => Number.NEGATIVE_INFINITY,
  });
  for (const source of await capture.sources("screen", { width: 100, height: 100 })) {
    const picture = await decodePicture((await source.thumbnail()) as unknown as Uint8Array);
    cut.push([picture.pixels[0] ?? -1, picture.pixels.at(-4) ?? -1]);
  }
  expect(cut).toEqual(parts);
});
