/** The fixed words of the tools pages. */

export function costWord(cost: string): string {
  return { cheap: "instant", moderate: "a few seconds", heavy: "can take a while" }[cost] ?? "";
}

/**
 * Keeps out null, NaN and infinite values, which are shown as a dash.
 */
const isNumber = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);

/**
 * Takes a share from 0 to 1: 0.456 gives "46%".
 */
export function percentText(share: unknown): string {
  return isNumber(share) ? `${Math.round(share * 100)}%` : "—";
}

export function countText(count: unknown): string {
  return isNumber(count) ? count.toLocaleString() : "—";
}

/**
 * Only exactly 1 is singular; 0 reads "0 times".
 */
export const timesText = (count: number): string => `${countText(count)} ${count === 1 ? "time" : "times"}`;
