import { expect, test } from "vitest";
import { drawnParts } from "./drawnParts.ts";

test("a page is cut to what it draws, with one part for rows that are alike", () => {
  const rows = ["..###", "..###", "##.##", "....."];
  const alpha = { ".": 127, "#": 128 } as Record<string, number>;
  const pixels = Uint8Array.from([...rows.join("")].flatMap((dot) => [9, 9, 9, alpha[dot] as number]));
  expect(drawnParts({ width: 5, height: 4, pixels })).toEqual([
    { x: 2, y: 0, width: 3, height: 2 },
    { x: 0, y: 2, width: 2, height: 1 },
    { x: 3, y: 2, width: 2, height: 1 },
  ]);
});
