import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Transformer } from "@napi-rs/image";
import { afterAll, expect, test } from "vitest";
import { createImages } from "./images.ts";

const images = createImages();
/** Left half red, right half blue. */
const pixels = Uint8Array.from({ length: 40 * 20 * 4 }, (_, i) =>
  i % 4 === 3 ? 255 : (i >> 2) % 40 < 20 === (i % 4 === 0) && i % 4 !== 1 ? 255 : 0,
);
const png = Transformer.fromRgbaPixels(pixels, 40, 20).pngSync();
const folder = mkdtempSync(join(tmpdir(), "images-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("resize keeps the proportion of the side left out, also when enlarging", async () => {
  const image = await images.fromPng(png);
  expect(image.size).toEqual({ width: 40, height: 20 });
  const larger = await images.toPng(await images.resize(image, { width: 100 }));
  expect((await images.fromPng(larger)).size).toEqual({ width: 100, height: 50 });
  expect((await images.resize(image, { height: 5 })).size).toEqual({ width: 10, height: 5 });
});

test("crop cuts the named area and stays inside the picture", async () => {
  const right = await images.crop(await images.fromPng(png), { x: 30, y: 10, width: 50, height: 50 });
  expect(right.size).toEqual({ width: 10, height: 10 });
  expect([...new Transformer(await images.toPng(right)).rawPixelsSync().subarray(0, 3)]).toEqual([0, 0, 255]);
  expect((await images.crop(right, { x: 99, y: 0, width: 5, height: 5 })).isEmpty).toBe(true);
});

test.each([
  [3, 40, 20, "blue"],
  [6, 20, 40, "red"],
  [8, 20, 40, "blue"],
  [9, 40, 20, "red"],
])(
  "a photo that says how the camera was held (%i) is seen upright",
  async (orientation, width, height, corner) => {
    const jpeg = await images.toJpeg(await images.fromPng(png), 90);
    const exif = `ffe100224578696600004d4d002a0000000800010112000300000001000${orientation}000000000000`;
    const photo = await images.fromPng(
      Buffer.concat([jpeg.subarray(0, 2), Buffer.from(exif, "hex"), jpeg.subarray(2)]),
    );
    expect(photo.size).toEqual({ width, height });
    const seen = [
      await images.crop(photo, { x: 0, y: 0, width: 4, height: 4 }),
      await images.resize(photo, { width: width / 2 }),
      await images.fromPng(await images.toJpeg(photo, 90)),
    ];
    expect(seen[1]?.size).toEqual({ width: width / 2, height: height / 2 });
    for (const image of seen) {
      const [red = 0, , blue = 0] = new Transformer(await images.toPng(image)).rawPixelsSync();
      expect(red > blue ? "red" : "blue").toBe(corner);
    }
  },
);

test("a JPEG file becomes a PNG, and what is no picture is empty", async () => {
  const file = join(folder, "photo.jpg");
  writeFileSync(file, await images.toJpeg(await images.fromPng(png), 80));
  const photo = await images.fromFile(file);
  expect(photo.size).toEqual({ width: 40, height: 20 });
  expect(Buffer.from(await images.toPng(photo)).toString("latin1", 1, 4)).toBe("PNG");

  writeFileSync(file, "no picture");
  expect((await images.fromFile(file)).isEmpty).toBe(true);
  expect((await images.fromFile(join(folder, "missing"))).isEmpty).toBe(true);
  expect((await images.toJpeg(await images.fromFile(file), 80)).length).toBe(0);
});
