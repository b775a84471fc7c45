/*
 * Feeds one filter list after list; the order of calls counts, since each answer depends on the
 * list before.
 */
import { expect, test } from "vitest";
import { growingFilter } from "./growingFilter.ts";

test("a growing list is looked at once, and what matters in it is the same list until there is more", () => {
  const looked: number[] = [];
  const even = growingFilter(({ n }: { n: number }) => {
    looked.push(n);
    return n % 2 === 0;
  });
  const [one, two, three, four] = [{ n: 1 }, { n: 2 }, { n: 3 }, { n: 4 }] as const;
  const first = even([one, two]);
  expect(first).toEqual([two]);
  // Three is odd, so the same array must come back, not merely an equal one.
  expect(even([one, two, three])).toBe(first);
  expect(even([one, two, three, four])).toEqual([two, four]);
  expect(looked).toEqual([1, 2, 3, 4]);
  // Earlier rows come above, and another list in its place.
  expect(even([four, one, two, three])).toEqual([four, two]);
  expect(even([three])).toEqual([]);
});
