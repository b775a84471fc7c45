/** Plain pixels from encoded pictures and back, beside the main thread. */
import type { Size } from "./desktopShell.ts";
import type { Picture } from "./nativeDesktop.ts";
import { pictureLibrary } from "./pictureLibrary.ts";

/**
 * Whatever the source held, the result has four bytes a pixel, red, green, blue and alpha, which
 * encodePicture and cropPicture count on.
 */
export async function decodePicture(encoded: Uint8Array): Promise<Picture> {
  const image = new (pictureLibrary().Transformer)(encoded);
  const { width, height } = await image.metadata();
  const raw = await image.rawPixels();
  // The channel count comes from the byte count: 10 × 10 pixels in 300 bytes make 3. Anything but
  // 3 or 4 is refused below.
  const channels = raw.length / (width * height);
  if (channels === 4) return { width, height, pixels: raw };
  if (channels !== 3) throw new Error("The picture has an unknown kind of pixels.");
  // Filled with 255 first, as the loop leaves each fourth byte alone and the picture must be
  // opaque.
  const pixels = new Uint8Array(width * height * 4).fill(255);
  for (let i = 0; i < width * height; i++) pixels.set(raw.subarray(i * 3, i * 3 + 3), i * 4);
  return { width, height, pixels };
}

/** As PNG, made smaller where it doesn't fit into a size. */
export function encodePicture({ width, height, pixels }: Picture, { width: w, height: h }: Size) {
  const { ResizeFit, Transformer } = pictureLibrary();
  const image = Transformer.fromRgbaPixels(pixels, width, height);
  // The tighter side decides: 400 × 200 into 100 × 100 gives min(0.25, 0.5), so 100 × 50.
  const ratio = Math.min(w / width, h / height);
  if (ratio >= 1) return image.png();
  // A side may round to 0, as 1000 × 1 at 0.1 does, so each keeps at least one pixel.
  const size = {
    width: Math.max(1, Math.round(width * ratio)),
    height: Math.max(1, Math.round(height * ratio)),
  };
  return image.resize({ ...size, fit: ResizeFit.Fill }).png();
}

/** A part of a picture; what lies outside is left out. */
export function cropPicture(
  { width, height, pixels }: Picture,
  area: { x: number; y: number } & Size,
): Picture {
  const left = Math.min(width, Math.max(0, area.x));
  const top = Math.min(height, Math.max(0, area.y));
  // Never left of the left edge: an area wholly outside gives an empty picture, not a negative
  // length.
  const right = Math.max(left, Math.min(width, area.x + area.width));
  const bottom = Math.max(top, Math.min(height, area.y + area.height));
  const cropped = new Uint8Array((right - left) * (bottom - top) * 4);
  for (let y = top; y < bottom; y++) {
    const row = pixels.subarray((y * width + left) * 4, (y * width + right) * 4);
    cropped.set(row, (y - top) * (right - left) * 4);
  }
  return { width: right - left, height: bottom - top, pixels: cropped };
}
