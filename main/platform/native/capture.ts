import { setTimeout as wait } from "node:timers/promises";
import type { CaptureSource, Display, ShellCapture, ShellImage, Size } from "../desktopShell.ts";
import type { NativeDesktop, Picture } from "../nativeDesktop.ts";
import { cropPicture, encodePicture } from "../pictures.ts";

export interface CaptureOptions {
  desktop(): Promise<NativeDesktop>;
  displays(): Display[];
  fromPng(png: Uint8Array): ShellImage;
  /** The program's own windows, as the desktop numbers them. */
  ownWindows(): number[];
  /** When one of them was last taken from the screen. */
  lastHiddenAt(): number;
}

/** How long the desktop needs to redraw what a window covered. */
const redrawMs = 100;

export function createCapture({
  desktop,
  displays,
  fromPng,
  ownWindows,
  lastHiddenAt,
}: CaptureOptions): ShellCapture {
  const thumbnail = async (picture: Picture | null, size: Size) =>
    fromPng(picture ? await encodePicture(picture, size) : new Uint8Array());

  return {
    async sources(kind, size) {
      const { pictures } = await desktop();
      if (!pictures) return [];
      if (kind === "window") {
        const own = ownWindows();
        const others = (await pictures.windows()).filter(({ id }) => !own.includes(id));
        return others.map(
          ({ id, title }): CaptureSource => ({
            id: `window:${id}`,
            name: title,
            thumbnail: async () => thumbnail(await pictures.window(id), size),
          }),
        );
      }
      const stillSeenMs = lastHiddenAt() + redrawMs - performance.now();
      if (stillSeenMs > 0) await wait(stillSeenMs);
      const whole = await pictures.screen().catch(() => null);
      if (!whole) return [];
      return displays().map(({ id, bounds, scale }, index): CaptureSource => {
        const [x, y, width, height] = [bounds.x, bounds.y, bounds.width, bounds.height].map((side) =>
          Math.round(side * scale),
        ) as [number, number, number, number];
        return {
          id: `screen:${id}`,
          name: `Screen ${index + 1}`,
          thumbnail: () => thumbnail(cropPicture(whole, { x, y, width, height }), size),
        };
      });
    },
  };
}
