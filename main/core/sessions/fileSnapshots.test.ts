/*
 * Drives the snapshot store against real files in a fresh temporary folder, where the store's own
 * data lies in a subfolder beside the files that change. The helper plays a whole turn: it begins
 * a snapshot, announces the named files, makes the change and returns what finishing reports.
 * Tests then rewind and look at the disk, or tamper with the files or the store's data first to
 * see the refusal. The last test calls the line counter alone.
 */
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type FileChange, FileSnapshotStore } from "./fileSnapshots.ts";
import { countLineChanges } from "./lineChanges.ts";

let folder: string;
let store: FileSnapshotStore;
beforeEach(() => {
  folder = fs.mkdtempSync(join(tmpdir(), "snapshots-"));
  store = new FileSnapshotStore(join(folder, "sessions"));
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

const at = (name: string) => join(folder, name);

/** A turn that announces its files and then changes them. */
async function turn(names: string[], change: () => void, id = "t1") {
  const snapshot = await store.beginTurn("s", id);
  await Promise.all(names.map((name) => snapshot.beforeFileMutation(at(name))));
  change();
  const row = await snapshot.finish();
  return (row?.files ?? []) as FileChange[];
}

test("a turn's changes are told and put back, with rights and links as they were", async () => {
  fs.writeFileSync(at("edited"), "a\nb\nc\n", { mode: 0o755 });
  fs.writeFileSync(at("deleted"), "x\n", { mode: 0o600 });
  fs.writeFileSync(at("real"), "old");
  fs.symlinkSync("real", at("link"));
  fs.writeFileSync(at("same"), "1");
  const files = await turn(["edited", "deleted", "link", "same", "new/made"], () => {
    fs.writeFileSync(at("edited"), "a\nB\nc\nd\n");
    fs.rmSync(at("deleted"));
    fs.writeFileSync(at("link"), "new");
    // Ends with the content it began with, so the file must be missing from the report although it
    // was written twice.
    fs.writeFileSync(at("same"), "2");
    fs.writeFileSync(at("same"), "1");
    fs.mkdirSync(at("new"));
    fs.writeFileSync(at("new/made"), "1\r\n2");
  });
  // In "edited", "b" became "B" and "d" was added: two lines in, one out. "new/made" counts two
  // lines though the last has no line break.
  expect(
    files.map(({ path, insertions, deletions }) => [path.slice(folder.length + 1), insertions, deletions]),
  ).toEqual([
    ["edited", 2, 1],
    ["deleted", 0, 1],
    ["link", 1, 1],
    ["new/made", 2, 0],
  ]);
  expect(await store.rewind("s", "t1")).toMatchObject({ ok: true, restored: files.map(({ path }) => path) });
  expect(fs.readFileSync(at("edited"), "utf8")).toBe("a\nb\nc\n");
  expect(fs.statSync(at("edited")).mode & 0o777).toBe(0o755);
  expect(fs.statSync(at("deleted")).mode & 0o777).toBe(0o600);
  expect([fs.readlinkSync(at("link")), fs.readFileSync(at("real"), "utf8")]).toEqual(["real", "old"]);
  expect(fs.existsSync(at("new/made"))).toBe(false);
  // The files no longer are as the turn left them, so a second rewind finds a conflict.
  expect(await store.rewind("s", "t1")).toMatchObject({ error: "conflict" });
});

test("what changed since, or whose backup is damaged, isn't overwritten", async () => {
  fs.writeFileSync(at("a"), "1");
  fs.writeFileSync(at("b"), "2");
  await turn(["a", "b"], () => {
    fs.writeFileSync(at("a"), "1!");
    fs.writeFileSync(at("b"), "2!");
  });
  fs.writeFileSync(at("b"), "by hand");
  expect(await store.rewind("s", "t1")).toMatchObject({ error: "conflict", conflicts: [at("b")] });
  // "a" could have been put back, but one conflict keeps the whole turn from being touched.
  expect(fs.readFileSync(at("a"), "utf8")).toBe("1!");

  // Clears the conflict, so that the next refusal can come only from the damaged contents.
  fs.writeFileSync(at("b"), "2!");
  const blobs = join(folder, "sessions/s/file-snapshots/blobs");
  for (const name of fs.readdirSync(blobs)) fs.writeFileSync(join(blobs, name), "rotten");
  expect(await store.rewind("s", "t1")).toMatchObject({
    error: "restore-failed",
    conflicts: [at("a")],
    restored: [],
  });
  expect(fs.readFileSync(at("a"), "utf8")).toBe("1!");
});

test("a file that grows too large is told but can't be put back", async () => {
  fs.writeFileSync(at("big"), "1");
  const files = await turn(["big"], () => fs.writeFileSync(at("big"), Buffer.alloc(16_777_217)));
  expect(files).toEqual([
    { path: at("big"), insertions: 0, deletions: 0, rewindable: false, approximate: true },
  ]);
  expect(await store.rewind("s", "t1")).toMatchObject({ error: "unavailable", conflicts: [at("big")] });
});

test("a file of the last turn is watched also when nothing announces its change", async () => {
  fs.writeFileSync(at("a"), "1");
  await turn(["a"], () => fs.writeFileSync(at("a"), "2"));
  // The second turn announces nothing; it knows "a" from the list that the first one left.
  expect(await turn([], () => fs.writeFileSync(at("a"), "3"), "t2")).toHaveLength(1);
  expect(await store.rewind("s", "t2")).toMatchObject({ ok: true });
  expect(fs.readFileSync(at("a"), "utf8")).toBe("2");
});

test("only so many turns stay, with only the contents that they need", async () => {
  // Each reading of the clock is one later, which gives the turns a clear order by age.
  let time = 1_000_000_000_000;
  store = new FileSnapshotStore(join(folder, "sessions"), { maxTurns: 2, now: () => ++time });
  for (const id of ["t1", "t2", "t3"]) {
    fs.writeFileSync(at(id), id);
    await turn([id], () => fs.writeFileSync(at(id), "!"), id);
    // Empties the list of watched files; otherwise the next turn would also keep the "!" of
    // earlier ones, and the count of blobs would be off.
    fs.writeFileSync(join(folder, "sessions/s/file-snapshots/tracked.json"), "{}");
  }
  const snapshots = join(folder, "sessions/s/file-snapshots");
  expect(fs.readdirSync(snapshots).sort()).toEqual(["blobs", "t2", "t3", "tracked.json"]);
  expect(fs.readdirSync(join(snapshots, "blobs"))).toHaveLength(2);
  // Thirty days on, the remaining turns are past their time, and their contents go with them.
  time += 2_592_000_000;
  await store.cleanup();
  expect(fs.readdirSync(join(snapshots, "blobs"))).toEqual([]);
});

test("a session deleted during its turn doesn't come back", async () => {
  fs.writeFileSync(at("a"), "1");
  const snapshot = await store.beginTurn("s", "t1");
  // The turn's folder goes too, and its absence tells the later steps to write nothing.
  fs.rmSync(join(folder, "sessions/s"), { recursive: true });
  await snapshot.beforeFileMutation(at("a"));
  expect(await snapshot.finish()).toBeNull();
  expect(fs.existsSync(join(folder, "sessions/s"))).toBe(false);
  expect(await store.rewind("s", "../t1")).toMatchObject({ ok: false, error: "not-found", files: [] });
});

test("long files are compared by their beginning and end", () => {
  const lines = Array.from({ length: 3000 }, (_, i) => `line ${i}`);
  // Only the tenth of 3000 lines differs; the count is right but marked as approximate.
  const changes = countLineChanges(Buffer.from(lines.join("\n")), Buffer.from(lines.with(9, "x").join("\n")));
  expect(changes).toEqual({ insertions: 1, deletions: 1, approximate: true });
});
