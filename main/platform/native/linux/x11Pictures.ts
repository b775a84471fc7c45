/** Pictures of an X11 display and of its windows. */
import type { Rect, Size } from "../../desktopShell.ts";
import type { NativePictures, Picture } from "../../nativeDesktop.ts";
import type { DisplayConnection } from "./displayConnection.ts";
import { placeOf } from "./x11Windows.ts";

const everyPlane = 0xffffffff;
/**
 * Asks for each pixel whole instead of plane by plane, which the four bytes per pixel in toRgba
 * rely on.
 */
const wholePixmap = 2;

export async function createPictures(display: DisplayConnection): Promise<NativePictures> {
  const { root, call } = display;
  const composite = await display.extension("composite");

  async function take(drawable: number, area?: Rect): Promise<Picture> {
    const { x, y, width, height } = area ?? { x: 0, y: 0, ...(await call<Size>("GetGeometry", drawable)) };
    const image = await call<{ data: Buffer }>(
      "GetImage",
      wholePixmap,
      drawable,
      x,
      y,
      width,
      height,
      everyPlane,
    );
    return { width, height, pixels: toRgba(image.data, width * height) };
  }

  /** The window manager's frame around a window, or the window itself. */
  async function frameOf(window: number): Promise<number> {
    const { parent } = await call<{ parent: number }>("QueryTree", window);
    // Climbs until the parent is the root. The root itself has parent 0, which ends the climb as
    // well.
    return parent === root || parent === 0 ? window : frameOf(parent);
  }

  async function hasCompositor(): Promise<boolean> {
    // A compositor owns this selection for as long as it runs; 0 means that nobody does.
    return (await call<number>("GetSelectionOwner", await display.atom("_NET_WM_CM_S0"))) !== 0;
  }

  /** What a compositor has drawn of a window, also below others. */
  async function takeCovered(frame: number): Promise<Picture> {
    const pixmap = display.newId();
    // The pixmap belongs to this connection once named, so it is freed even when reading it fails.
    composite?.NameWindowPixmap?.(frame, pixmap);
    try {
      return await take(pixmap);
    } finally {
      display.tell("FreePixmap", pixmap);
    }
  }

  /** A window's place on the screen, when nothing lies over it: what does is no part of the window. */
  async function takeVisible(frame: number): Promise<Picture | null> {
    const { children } = await call<{ children: number[] }>("QueryTree", root);
    const area = await placeOf(display, frame);
    // The children of the root come from bottom to top, so those after the frame lie above it.
    for (const above of children.slice(children.indexOf(frame) + 1)) {
      const { mapState } = await call<{ mapState: number }>("GetWindowAttributes", above);
      if (mapState !== 0 && overlaps(area, await placeOf(display, above))) return null;
    }
    const screen = await call<Size>("GetGeometry", root);
    // Reading outside the root is an error. A window at x -100 that is 300 wide gives x 0 and
    // width 200.
    const seen = shared(area, { x: 0, y: 0, ...screen });
    return seen.width > 0 && seen.height > 0 ? take(root, seen) : null;
  }

  return {
    screen: () => take(root),
    async windows() {
      // The list runs from bottom to top; reversed, it begins with the topmost window.
      const ids = await display.readNumbers(root, "_NET_CLIENT_LIST_STACKING");
      return Promise.all(
        ids.reverse().map(async (id) => {
          const title = await display.read(id, "_NET_WM_NAME");
          return { id, title: String(title) || (await display.read(id, "WM_NAME")).toString("latin1") };
        }),
      );
    },
    async window(id) {
      try {
        const frame = await frameOf(id);
        const { mapState } = await call<{ mapState: number }>("GetWindowAttributes", frame);
        if (mapState === 0) return null;
        // The inner await keeps a failure inside this try, so a window that closes meanwhile gives
        // null.
        return await ((await hasCompositor()) ? takeCovered(frame) : takeVisible(frame));
      } catch {
        return null;
      }
    },
  };
}

/** From blue, green, red and one unused byte. */
function toRgba(data: Buffer, count: number): Uint8Array {
  if (data.length < count * 4) throw new Error("The display has an unknown kind of pixels.");
  const pixels = new Uint8Array(count * 4);
  const to = new Uint32Array(pixels.buffer);
  // The slice copies the bytes to offset 0, because a Uint32Array can't begin at an offset that is
  // no multiple of 4.
  const from = new Uint32Array(data.buffer.slice(data.byteOffset, data.byteOffset + count * 4));
  for (let i = 0; i < count; i++) {
    const pixel = from[i] as number;
    // Swaps red and blue and makes the pixel opaque: 0x00112233 becomes 0xff332211, which lies in
    // little-endian memory as 11 22 33 ff.
    to[i] = 0xff000000 | ((pixel & 0xff) << 16) | (pixel & 0xff00) | ((pixel >> 16) & 0xff);
  }
  return pixels;
}

/**
 * Rectangles that lie apart give a negative size, so callers test for more than 0: x 0 to 10 and x
 * 30 to 35 give width -20.
 */
function shared(a: Rect, b: Rect): Rect {
  const x = Math.max(a.x, b.x);
  const y = Math.max(a.y, b.y);
  return {
    x,
    y,
    width: Math.min(a.x + a.width, b.x + b.width) - x,
    height: Math.min(a.y + a.height, b.y + b.height) - y,
  };
}

function overlaps(a: Rect, b: Rect): boolean {
  const { width, height } = shared(a, b);
  return width > 0 && height > 0;
}
