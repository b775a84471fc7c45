/** Answers questions of geometry from the screens that the browser last told of. */
import type { Display, Point, Rect, ShellDisplays } from "../../desktopShell.ts";
import type { NativeDesktop } from "../../nativeDesktop.ts";

export interface DisplaysOptions {
  /** The primary one first. */
  screens(): Display[];
  desktop(): Promise<NativeDesktop>;
  /** Where the desktop doesn't tell where the pointer is, the window last used is the best guess. */
  lastWindow(): Rect | null;
}

const unknownScreen: Display = {
  id: 0,
  bounds: { x: 0, y: 0, width: 1280, height: 800 },
  workArea: { x: 0, y: 0, width: 1280, height: 800 },
  scale: 1,
};

export function createDisplays({ screens, desktop, lastWindow }: DisplaysOptions): ShellDisplays {
  const all = () => (screens().length > 0 ? screens() : [unknownScreen]);
  const primary = () => all()[0] ?? unknownScreen;
  return {
    all,
    primary,
    nearestTo: (point) => minBy(all(), ({ bounds }) => distance(point, bounds)),
    matching(area) {
      const best = minBy(all(), ({ bounds }) => -sharedArea(area, bounds));
      return sharedArea(area, best.bounds) > 0
        ? best
        : minBy(all(), ({ bounds }) => distance(centre(area), bounds));
    },
    async cursor() {
      const { pointer } = await desktop();
      const place = await pointer?.().catch(() => null);
      if (!place) return centre(lastWindow() ?? primary().workArea);
      const { scale } = primary();
      return { x: place.x / scale, y: place.y / scale };
    },
  };
}

function centre({ x, y, width, height }: Rect): Point {
  return { x: x + width / 2, y: y + height / 2 };
}

function distance({ x, y }: Point, area: Rect): number {
  const dx = Math.max(area.x - x, 0, x - (area.x + area.width));
  const dy = Math.max(area.y - y, 0, y - (area.y + area.height));
  return Math.hypot(dx, dy);
}

function sharedArea(a: Rect, b: Rect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}

/** The first of the displays for which a measure is least. */
function minBy(displays: Display[], measure: (display: Display) => number): Display {
  return displays.reduce((best, display) => (measure(display) < measure(best) ? display : best));
}
