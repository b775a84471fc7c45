/** Places small bubbles beside the window that the user works in, without covering it or each other. */

export interface WindowRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface BubbleSize {
  width: number;
  height: number;
}

export interface BubblePlacement {
  /** The item's position among those given. */
  index: number;
  /**
   * False exactly when `side` is null.
   */
  anchored: boolean;
  x: number;
  y: number;
  /** Null in the corner. */
  side: BubbleSide | null;
}

export type BubbleSide = "top-right" | "top-left" | "bottom-right";

/**
 * Between window and bubble, between bubbles, and to the edges in the corner.
 */
const defaultGap = 12;

export interface BubbleLayoutOptions {
  bubble: BubbleSize;
  gap?: number;
  displays: readonly WindowRect[];
  /** The display in whose corner stands what fits beside no window. */
  corner?: WindowRect;
}

/**
 * The order of the items matters: earlier ones get the better places, and each placed bubble is an
 * obstacle for those after it. What finds no place goes to the top right corner, where a count of
 * its own stacks it downwards: with a height of 44 at 12, 68 and 124 below the display's top.
 */
export function layoutBubbles(
  items: readonly { anchor: WindowRect | null }[],
  { bubble, gap = defaultGap, displays, corner = displays[0] }: BubbleLayoutOptions,
): BubblePlacement[] {
  const taken: WindowRect[] = [];
  let inCorner = 0;
  return items.map(({ anchor }, index) => {
    const placed = placeBubbleBesideAnchor(anchor, { ...bubble, gap, displays, taken });
    if (placed) {
      taken.push({ x: placed.x, y: placed.y, ...bubble });
      return { index, ...placed };
    }
    // Without any display the coordinates start from 0.
    const x = corner ? corner.x + corner.width - bubble.width - gap : gap;
    const y = (corner?.y ?? 0) + gap + inCorner++ * (bubble.height + gap);
    return { index, anchored: false, x, y, side: null };
  });
}

export interface AnchorOptions extends BubbleSize {
  gap: number;
  displays: readonly WindowRect[];
  taken: readonly WindowRect[];
}

/** Null when there is no room on any side. */
export function placeBubbleBesideAnchor(
  anchor: WindowRect | null,
  { width, height, gap, displays, taken }: AnchorOptions,
): { anchored: true; x: number; y: number; side: BubbleSide } | null {
  // A window that shows on no display, or has no area, gets no place beside it.
  const display = anchor && displayOf(anchor, displays);
  if (!display) return null;
  const [right, left] = [anchor.x + anchor.width + gap, anchor.x - gap - width];
  const [above, below] = [anchor.y - gap - height, anchor.y + anchor.height + gap];
  const sides: [BubbleSide, x: number, y: number][] = [
    ["top-right", right, above],
    ["top-left", left, above],
    ["bottom-right", right, below],
  ];
  // A side is filled downwards before the next one is tried.
  for (const [side, x, top] of sides) {
    for (let step = 0; step <= taken.length; step++) {
      const y = top + step * (height + gap);
      const place = { x, y, width, height };
      // The first place outside the display ends this side, also when it lies too high. A window
      // at y 0 puts "above" at -56, so the bubble goes on to the next sides and doesn't slide down
      // to fit.
      if (!contains(display, place)) break;
      if (![anchor, ...taken].some((other) => overlapArea(place, other) > 0))
        return { anchored: true, x, y, side };
    }
  }
  return null;
}

/** The display that shows most of a window. */
function displayOf(anchor: WindowRect, displays: readonly WindowRect[]): WindowRect | null {
  const areas = displays.map((display) => overlapArea(anchor, display));
  // The 0 keeps an empty list from giving -Infinity. When two displays show equally much, the
  // first one wins.
  const largest = Math.max(0, ...areas);
  return largest > 0 ? (displays[areas.indexOf(largest)] ?? null) : null;
}

/** The smallest rectangle around all bubbles; null without any. */
export function placementBounds(
  placements: readonly Pick<BubblePlacement, "x" | "y">[],
  bubble: BubbleSize,
): WindowRect | null {
  // The minimum of no numbers would be Infinity.
  if (placements.length === 0) return null;
  const [xs, ys] = [placements.map(({ x }) => x), placements.map(({ y }) => y)];
  // Edges are rounded and the size is taken from them, so all four numbers are whole and fit each
  // other. An x of 0.4 with a width of 10.2 gives 0 to 11, so 11 wide.
  const [x, y] = [Math.round(Math.min(...xs)), Math.round(Math.min(...ys))];
  const right = Math.round(Math.max(...xs) + bubble.width);
  const bottom = Math.round(Math.max(...ys) + bubble.height);
  return { x, y, width: right - x, height: bottom - y };
}

/** 0 also for rectangles that only touch. */
function overlapArea(one: WindowRect, other: WindowRect): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  // Each length is cut off at 0 before multiplying. Rectangles 10 apart in both directions would
  // otherwise give -10 * -10 = 100.
  return Math.max(0, width) * Math.max(0, height);
}

/**
 * Touching the edge from inside still counts as contained.
 */
function contains(outer: WindowRect, inner: WindowRect): boolean {
  return (
    inner.x >= outer.x &&
    inner.y >= outer.y &&
    inner.x + inner.width <= outer.x + outer.width &&
    inner.y + inner.height <= outer.y + outer.height
  );
}

/** Lets only the newest of overlapping requests take effect. */
export interface RequestSequence {
  /**
   * The highest number given out; 0 before the first.
   */
  latestRequest: number;
  /**
   * Null until a request was accepted.
   */
  committedRequest: number | null;
}

export function newRequestSequence(): RequestSequence {
  return { latestRequest: 0, committedRequest: null };
}

/**
 * Leaves the given state as it is. The caller must keep the returned one, or the next request gets
 * the same number again.
 */
export function beginRequest(state: RequestSequence): { request: number; state: RequestSequence } {
  const request = state.latestRequest + 1;
  return { request, state: { ...state, latestRequest: request } };
}

/**
 * Needs the present state, not the one that `beginRequest` returned for this request, in which it
 * is still the newest. With 2 as the latest, request 1 is refused and the state comes back
 * unchanged.
 */
export function commitRequest(
  state: RequestSequence,
  request: number,
): { accepted: boolean; state: RequestSequence } {
  if (request !== state.latestRequest) return { accepted: false, state };
  return { accepted: true, state: { ...state, committedRequest: request } };
}
