import { setTimeout as wait } from "node:timers/promises";
import { DesktopRefusal } from "../desktopRefusal.ts";
import type { CaptureSource, Display, ShellCapture, ShellImage, Size } from "../desktopShell.ts";
import type { NativeDesktop, Picture } from "../nativeDesktop.ts";
import { cropPicture, encodePicture } from "../pictures.ts";

export interface CaptureOptions {
  desktop(): Promise<NativeDesktop>;
  displays(): Display[];
  fromPng(png: Uint8Array): Promise<ShellImage>;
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
      const whole = await pictures.screen().catch((error) => {
        if (error instanceof DesktopRefusal) throw error;
        return null;
      });
      if (!whole) return [];
      const screens = displays();
      const left = Math.min(...screens.map(({ bounds }) => bounds.x));
      const top = Math.min(...screens.map(({ bounds }) => bounds.y));
      const right = Math.max(...screens.map(({ bounds }) => bounds.x + bounds.width));
      // The picture has one scale for all screens, which on Wayland may be none of theirs.
      const scale = whole.width / (right - left);
      return screens.map(({ id, bounds: { x, y, width, height } }, index): CaptureSource => {
        const area = {
          x: Math.round((x - left) * scale),
          y: Math.round((y - top) * scale),
          width: Math.round(width * scale),
          height: Math.round(height * scale),
        };
        return {
          id: `screen:${id}`,
          name: `Screen ${index + 1}`,
          thumbnail: () => thumbnail(cropPicture(whole, area), size),
        };
      });
    },
  };
}
