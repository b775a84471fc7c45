/*
 * Runs the same tests against the asynchronous and the blocking writer, on real files in a
 * temporary folder. They look at the target's content and mode, and at the folder's listing to see
 * which temporary files remain. Each test gets a fresh folder, which also matters for the sweep:
 * targets already swept are remembered by path for the whole process.
 */
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { atomicWriteFile, atomicWriteFileSync } from "./atomicWrite.ts";

let folder: string;
beforeEach(() => {
  folder = fs.mkdtempSync(join(tmpdir(), "atomic-"));
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

// The async wrapper turns what the blocking version throws into a rejection, so `rejects` works
// for both.
describe.each([
  ["atomicWriteFile", atomicWriteFile],
  [
    "atomicWriteFileSync",
    async (...args: Parameters<typeof atomicWriteFileSync>) => atomicWriteFileSync(...args),
  ],
])("%s", (_, write) => {
  test("replaces the file with the mode asked for, whatever the mask", async () => {
    const target = join(folder, "state.json");
    // This mask would cut 0644 down to 0600. It holds for the whole process, so `finally` restores
    // it.
    const mask = process.umask(0o077);
    try {
      await write(target, "old");
      expect(fs.statSync(target).mode & 0o777).toBe(0o600);
      await write(target, "new", { mode: 0o644 });
    } finally {
      process.umask(mask);
    }
    expect(fs.readFileSync(target, "utf8")).toBe("new");
    expect(fs.statSync(target).mode & 0o777).toBe(0o644);
    expect(fs.readdirSync(folder)).toEqual(["state.json"]);
  });

  test("a failed rename leaves the target and no temporary file", async () => {
    const target = join(folder, "taken");
    // A file can't be renamed onto a folder, so the write fails at its last step, after the
    // temporary file is complete.
    fs.mkdirSync(join(target, "inside"), { recursive: true });
    await expect(write(target, "x")).rejects.toThrow();
    expect(fs.readdirSync(folder)).toEqual(["taken"]);
  });

  test("the first write removes what a crash left long ago, later ones nothing", async () => {
    const target = join(folder, "swept.json");
    const leaveBehind = (name: string, ageMs: number) => {
      const path = join(folder, name);
      fs.writeFileSync(path, "");
      const then = new Date(Date.now() - ageMs);
      fs.utimesSync(path, then, then);
    };
    // By the default limit of one hour, two hours is stale and half an hour isn't; `other.json`
    // belongs to another target.
    leaveBehind("swept.json.1.a.tmp", 7_200_000);
    leaveBehind("swept.json.1.b.tmp", 1_800_000);
    leaveBehind("other.json.1.c.tmp", 7_200_000);
    await write(target, "1");
    expect(fs.readdirSync(folder).sort()).toEqual(["other.json.1.c.tmp", "swept.json", "swept.json.1.b.tmp"]);
    leaveBehind("swept.json.1.d.tmp", 7_200_000);
    await write(target, "2");
    expect(fs.readdirSync(folder)).toContain("swept.json.1.d.tmp");
  });
});
