/*
 * Runs `writeInPlace` on real files in a fresh folder for each test. Successful writes must keep
 * the file itself, and failed ones its old content.
 */
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { onSmallDisk } from "../../../testing/onSmallDisk.ts";
import { writeInPlace } from "./writeInPlace.ts";

let folder: string;
beforeEach(() => {
  folder = fs.mkdtempSync(join(tmpdir(), "write-in-place-"));
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

test.each([
  ["longer", "old", "a new text"],
  ["shorter", "an old text", "new"],
  ["empty", "old", ""],
])("the %s text takes the old one's place, also behind a link", async (_, old, text) => {
  const [file, link] = [join(folder, "file"), join(folder, "link")];
  fs.writeFileSync(file, old, { mode: 0o640 });
  fs.symlinkSync("file", link);
  const { ino } = fs.statSync(file);
  await writeInPlace(link, text);
  expect(fs.readFileSync(file, "utf8")).toBe(text);
  // The same inode shows that no other file took its place; 0o100640 is the type of a regular file
  // plus the rights 0o640.
  expect(fs.statSync(file)).toMatchObject({ ino, mode: 0o100640 });
});

test("a disk that only fails at last leaves all of a longer text", async () => {
  const file = join(folder, "file");
  fs.writeFileSync(file, "an old text");
  const opened = await fs.promises.open(file);
  await opened.close();
  // File handles share this prototype, so a handle opened just for it lets the test reach the one
  // inside `writeInPlace`. Only the first sync fails: by then the file is cut to 3 bytes, and the
  // sync after putting back the old 11 succeeds.
  vi.spyOn(Object.getPrototypeOf(opened), "sync").mockRejectedValueOnce(new Error("EIO"));
  await expect(writeInPlace(file, "new")).rejects.toThrow("EIO");
  expect(fs.readFileSync(file, "utf8")).toBe("an old text");
});

test("on a full disk the old text stays, and no piece of a new file", async (context) => {
  const outcome = await onSmallDisk(
    folder,
    join(import.meta.dirname, "writeInPlace.ts"),
    `process.chdir(folder);
    fs.writeFileSync("old", "kept");
    const codes = [];
    for (const name of ["old", "new"]) await writeInPlace(name, "x".repeat(100_000)).catch((e) => codes.push(e.code));
    return [codes, fs.readdirSync("."), fs.readFileSync("old", "utf8")];`,
  );
  if (!outcome) return context.skip();
  // The new file was created before its write failed, so its absence shows that it was removed.
  expect(outcome).toEqual([["ENOSPC", "ENOSPC"], ["old"], "kept"]);
});
