/** Counts how often each value occurs. */
import type { Counted } from "../../../common/devData.ts";

export class Counter {
  readonly counts = new Map<string, number>();

  add(value: string): void {
    this.counts.set(value, (this.counts.get(value) ?? 0) + 1);
  }

  /** The most frequent first. */
  entries(): [value: string, count: number][] {
    // Equal counts fall back to the value in ascending order, so the result doesn't depend on what
    // was added first: b twice, a twice and c three times give c, a, b.
    return [...this.counts].sort(([a, many], [b, more]) => more - many || (a < b ? -1 : 1));
  }

  /**
   * The key names the field that holds the value: as("status") gives rows like { status: "new",
   * count: 2 }.
   */
  as<Key extends string>(key: Key): Counted<Key>[] {
    return this.entries().map(([value, count]) => ({ [key]: value, count }) as Counted<Key>);
  }
}

/** The earliest and the latest of some times. */
export class Period {
  first: number | null = null;
  last: number | null = null;

  /**
   * Null is skipped, but a time of 0 counts, since only null gives way to the first time.
   */
  add(time: number | null): void {
    if (time === null) return;
    this.first = Math.min(this.first ?? time, time);
    this.last = Math.max(this.last ?? time, time);
  }
}

/**
 * Numeric text such as "5" gives null as well, as do NaN and the infinities.
 */
export function finite(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}
