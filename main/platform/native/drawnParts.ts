import type { Rect } from "../desktopShell.ts";
import type { Picture } from "../nativeDesktop.ts";

/**
 * The parts of a see-through page that are drawn: what a window must be cut to, since it can't be see-through itself.
 * Rows that are alike share their parts. Half see-through counts as drawn.
 */
export function drawnParts({ width, height, pixels }: Picture): Rect[] {
  const parts: Rect[] = [];
  /** Those that reach down to the row above. */
  let open: Rect[] = [];
  for (let y = 0; y < height; y++) {
    const runs = drawnRuns(pixels.subarray(y * width * 4, (y + 1) * width * 4));
    const isAlike =
      runs.length === open.length &&
      runs.every(([from, to], index) => open[index]?.x === from && open[index].width === to - from);
    if (isAlike) for (const part of open) part.height++;
    else {
      open = runs.map(([from, to]) => ({ x: from, y, width: to - from, height: 1 }));
      parts.push(...open);
    }
  }
  return parts;
}

function drawnRuns(row: Uint8Array): [from: number, to: number][] {
  const runs: [number, number][] = [];
  let from = -1;
  for (let x = 0; x <= row.length / 4; x++) {
    const isDrawn = (row[x * 4 + 3] ?? 0) > 127;
    if (isDrawn && from < 0) from = x;
    if (isDrawn || from < 0) continue;
    runs.push([from, x]);
    from = -1;
  }
  return runs;
}
