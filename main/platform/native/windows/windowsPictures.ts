/** Pictures of the screen and of windows, also of covered ones. */
import type { Picture } from "../../nativeDesktop.ts";
import * as system from "./systemCalls.ts";

const copySourceWithLayers = 0x40cc0020;
const fullContent = 2;
/** Left, top, width and height of all screens together. */
const desktopMetrics = [76, 77, 78, 79] as const;

/** 0 is the whole desktop. */
export function takePicture(window: number): Picture | null {
  let [x, y, width, height] = desktopMetrics.map((index) => system.metrics(index)) as [
    number,
    number,
    number,
    number,
  ];
  if (window) {
    const place = { left: 0, top: 0, right: 0, bottom: 0 };
    system.rectangleOf(window, place);
    [x, y, width, height] = [0, 0, place.right - place.left, place.bottom - place.top];
  }
  if (width <= 0 || height <= 0) return null;
  const screen = system.getDeviceContext(0);
  const context = system.compatibleContext(screen);
  const bitmap = system.compatibleBitmap(screen, width, height);
  try {
    const before = system.selectObject(context, bitmap);
    const isTaken = window
      ? system.printWindow(window, context, fullContent)
      : system.copyPixels(context, 0, 0, width, height, screen, x, y, copySourceWithLayers);
    system.selectObject(context, before);
    const pixels = new Uint8Array(width * height * 4);
    // A negative height means that the top row comes first.
    const info = { ...bitmapInfo, width, height: -height };
    const lines = system.readPixels(context, bitmap, 0, height, pixels, info, 0);
    // A window that Windows can't print comes out black.
    const isDrawn = swapColours(pixels) || window === 0;
    return isTaken && lines > 0 && isDrawn ? { width, height, pixels } : null;
  } finally {
    system.deleteObject(bitmap);
    system.deleteContext(context);
    system.releaseDeviceContext(0, screen);
  }
}

const bitmapInfo = {
  size: 40,
  planes: 1,
  bits: 32,
  compression: 0,
  imageSize: 0,
  xPerMeter: 0,
  yPerMeter: 0,
  used: 0,
  important: 0,
};

/** From blue, green, red to red, green, blue, without see-through; whether there is any colour but black. */
function swapColours(pixels: Uint8Array): boolean {
  let isDrawn = false;
  for (let i = 0; i < pixels.length; i += 4) {
    const blue = pixels[i] as number;
    isDrawn ||= (blue | (pixels[i + 1] as number) | (pixels[i + 2] as number)) > 0;
    pixels[i] = pixels[i + 2] as number;
    pixels[i + 2] = blue;
    pixels[i + 3] = 255;
  }
  return isDrawn;
}
