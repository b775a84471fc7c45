/*
 * Tests the clipboard tool, the planning of an image and the tool that writes the image. The two
 * tools run against one set of services built on a test shell, so the clipboard keeps its text
 * from one copy to the next. Planning is tested on plain numbers without files, while the image
 * tool works on real files in a temporary folder that is removed at the end.
 */
import { existsSync, linkSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Transformer } from "@napi-rs/image";
import { afterAll, expect, test } from "vitest";
import { createTestShell } from "../../../testing/testShell.ts";
import { desktopCapabilities } from "../../app/windows/desktopCapabilities.ts";
import { createImages } from "../../platform/images.ts";
import { createCopyTextTool } from "./copyText.ts";
import { planImageTransform } from "./imagePlan.ts";
import { createTransformImageTool } from "./transformImage.ts";

const folder = mkdtempSync(join(tmpdir(), "desktop-tools-"));
afterAll(() => rmSync(folder, { recursive: true }));
const services = desktopCapabilities({ ...createTestShell(), images: createImages() }, new Set());

// The copies build on each other: each success leaves the text that the next one displaces, so
// their order decides the expected messages.
test("a text is copied whole, and what it replaced is told", async () => {
  const tool = createCopyTextTool();
  const copy = async (text: string) => {
    const result = await tool.run({ text }, services);
    return [result.output, tool.render?.(result)];
  };
  // The clipboard is still empty here, so neither message tells of a replacement.
  expect(await copy("😀")).toEqual([
    "Copied 1 character to the clipboard.",
    "[copied 1 character to the clipboard]",
  ]);
  // Exactly at the limit of 256 * 1024 = 262144 code points, though the text has 524288 UTF-16
  // units. Counting by `length` would refuse it.
  expect((await copy("😀".repeat(262_144)))[0]).toBe(
    "Copied 262144 characters to the clipboard, replacing 1 that were there.",
  );
  expect((await copy("a".repeat(262_145)))[0]).toMatch(
    /^error: 262145 characters is too much .*limit 262144/,
  );
  expect((await copy(""))[0]).toMatch(/^error: nothing to copy/);
  // The leading space and the `\r\n` count, giving 10 + 2 + 5 = 17 characters, but the quoted
  // start is trimmed.
  expect(tool.summarize?.({ text: " Dear all,\r\nhello" })).toBe(
    'copy to the clipboard: 17 characters, 2 lines starting "Dear all,"',
  );
  expect((await tool.run({ text: "a" }, {})).output).toBe("error: no clipboard is available in this session");
});

// In the case of a part, the crop keeps the full height and is 500×3000, so a height of 300 gives
// a width of 300 * 500 / 3000 = 50. Without leave to enlarge, a width of 8000 falls back to
// 4000×3000, which counts as converted and not as resized.
test.each([
  ["one side", { width: 800 }, "photo-800w.jpg", 800, 600],
  ["another format", { format: "png" }, "photo-converted.png", 4000, 3000],
  ["no enlarging", { width: 8000 }, "photo-converted.jpg", 4000, 3000],
  ["enlarging", { width: "8000", enlarge: true }, "photo-8000w.jpg", 8000, 6000],
  ["both sides", { width: 800, height: 800 }, "photo-800w.jpg", 800, 800],
  ["a part", { crop: { x: 3000, width: 500 }, height: 300 }, "photo-50w.jpg", 50, 300],
  ["a place with a format", { output: "/b.png" }, "/b.png", 4000, 3000],
])("plan of an image: %s", (_, args, outPath, width, height) => {
  const plan = planImageTransform({ path: "photo.jpg", ...args }, { width: 4000, height: 3000 });
  const format = outPath.endsWith("png") ? "png" : "jpeg";
  expect(plan).toMatchObject({ outPath, format, width, height, quality: 82 });
});

// The first crop fails because 3950 + 100 = 4050 passes the width of 4000. The last case allows
// enlarging, so that the pixel limit is what refuses it.
test.each([
  [
    { crop: { x: 3950, width: 100, height: 100 } },
    "crop 100×100 at 3950,0 falls outside the 4000×3000 image",
  ],
  [{ crop: { x: -1 } }, "crop needs non-negative numbers"],
  [{ crop: { width: "wide" } }, "crop needs non-negative numbers"],
  [{ format: "webp" }, "cannot write webp — this can write png or jpeg"],
  [{ width: -5 }, "width and height must be positive"],
  [{ output: "photo.jpg" }, "refusing to write over the original — pass a different `output`"],
  [
    { width: 60_000, height: 60_000, enlarge: true },
    "60000×60000 is too large — this writes up to 100 million pixels",
  ],
])("no plan for %j", (args, error) => {
  expect(planImageTransform({ path: "photo.jpg", ...args }, { width: 4000, height: 3000 })).toEqual({
    error,
  });
});

// The steps share one folder and depend on their order: the first run makes the file that the
// second must refuse and the third may replace.
test("an image is written anew beside itself and never over itself", async () => {
  const tool = createTransformImageTool();
  const source = join(folder, "a.b.png");
  writeFileSync(source, Transformer.fromRgbaPixels(new Uint8Array(40 * 20 * 4), 40, 20).pngSync());
  const bytes = readFileSync(source);
  const context = { ...services, defaultCwd: folder };
  const run = (args: object) => tool.run({ path: "a.b.png", ...args }, context);
  // Only the last extension is taken off, so the first dot of `a.b.png` stays in the new name.
  const output = join(folder, "a.b-10w.png");
  expect(await run({ width: 10 })).toMatchObject({ exitCode: 0, path: output, width: 10, height: 5 });
  expect((await run({ width: 10 })).output).toBe(
    `error: ${output} already exists — pass overwrite: true or a different output`,
  );
  expect((await run({ width: 10, overwrite: true })).output).toMatch(
    /10×5 png, \d+ B \(resized from 40×20\)$/,
  );
  const elsewhere = { output: "new/folder/b.png" };
  expect(await run(elsewhere)).toMatchObject({ exitCode: 0, path: join(folder, elsewhere.output) });
  symlinkSync(source, join(folder, "link.png"));
  linkSync(source, join(folder, "hard.png"));
  // With `overwrite` set, an existing output is no obstacle, so the refusal must come from
  // recognising the source under another name.
  for (const other of ["link.png", "hard.png", "./a.b.png"]) {
    expect((await run({ width: 10, output: other, overwrite: true })).output).toContain("over the original");
  }
  // Compared after all the refused writes, since a write through either link would have changed
  // these bytes.
  expect(readFileSync(source).equals(bytes)).toBe(true);
  expect((await run({ path: "none.png" })).output).toBe(
    `error: could not read ${join(folder, "none.png")} as an image: not a readable image`,
  );
  expect(existsSync(join(folder, "none-converted.png"))).toBe(false);
  const judged = (args: object) =>
    tool.classify?.({ path: "a.b.png", ...args }, { cwd: folder, root: folder });
  // An existing output is harmless without `overwrite`, because the run refuses to replace it.
  // With it, the verdict depends on whether the output exists.
  expect(judged({ output: "hard.png" })).toBe("safe");
  expect(judged({ output: "new.png", overwrite: true })).toBe("safe");
  expect(judged({ output: "hard.png", overwrite: true })).toMatchObject({ danger: true });
  const use = tool.capabilityUse?.({ path: "a.b.png" }, context);
  expect(use?.destinations).toEqual([source, folder]);
});
