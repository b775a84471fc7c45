/*
 * Runs the snapshot store against real files, links and file modes in a temporary folder, since
 * its results depend on what the file system does. Most tests take one path: write files, run a
 * turn that announces and changes them, check the reported changes, then rewind and read the files
 * back. The store's own data lies under "sessions" in the same folder, so some tests reach in
 * there to damage a backup, block a write or delete a session midway. The last two tests stand
 * apart: one runs its code on a small disk, the other calls the line counter directly.
 */
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { onSmallDisk } from "../../../../testing/onSmallDisk.ts";
import { type FileChange, FileSnapshotStore } from "./fileSnapshots.ts";
import { countLineChanges } from "./lineChanges.ts";
import { type Manifest, SnapshotFolder } from "./snapshotFolder.ts";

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
  // The order matters: "ready" ends once the files of earlier turns are captured, and each
  // announcement must be done before the change, or the backup would hold the new content.
  // Announcing all at once still keeps the order of the names, because the store queues the work
  // of a session. A null row, meaning no change, becomes an empty list.
  const snapshot = await store.beginTurn("s", id);
  await snapshot.ready;
  await Promise.all(names.map((name) => snapshot.beforeFileMutation(at(name))));
  change();
  const row = await snapshot.finish();
  return (row?.files ?? []) as FileChange[];
}

test("a turn's changes are told and put back, with rights and links as they were", async () => {
  fs.writeFileSync(at("edited"), "a\nb\nc\n", { mode: 0o755 });
  fs.writeFileSync(at("deleted"), "x\n");
  // The mode given when a file is created is cut by the umask, so 0o666 would often end up as
  // 0o644. An explicit chmod gets round that, and a rewind must do as much when it makes the
  // deleted file again.
  fs.chmodSync(at("deleted"), 0o666);
  fs.writeFileSync(at("real"), "old");
  fs.symlinkSync("real", at("link"));
  fs.writeFileSync(at("same"), "1");
  const files = await turn(["edited", "deleted", "link", "same", "new/made"], () => {
    // Line b becomes B and d is new, which makes two insertions and one deletion.
    fs.writeFileSync(at("edited"), "a\nB\nc\nd\n");
    fs.rmSync(at("deleted"));
    fs.writeFileSync(at("link"), "new");
    // The content ends as it began, so its hash equals the one taken before the turn and the file
    // is missing from the expected list.
    fs.writeFileSync(at("same"), "2");
    fs.writeFileSync(at("same"), "1");
    fs.mkdirSync(at("new"));
    fs.writeFileSync(at("new/made"), "1\r\n2");
  });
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
  expect(fs.statSync(at("deleted")).mode & 0o777).toBe(0o666);
  // The backup belongs to the place the link led to, so the rewind writes "real" and leaves the
  // link itself alone.
  expect([fs.readlinkSync(at("link")), fs.readFileSync(at("real"), "utf8")]).toEqual(["real", "old"]);
  expect(fs.existsSync(at("new/made"))).toBe(false);
  // The files now hold their old content, which no longer matches what the turn left, and a
  // finished rewind drops the note that would allow such a match.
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
  // Although "a" could have been put back, one conflict stops the rewind before any file is
  // written.
  expect(fs.readFileSync(at("a"), "utf8")).toBe("1!");

  // With "b" again as the turn left it, the conflict check passes and the rewind gets as far as
  // looking at the backups.
  fs.writeFileSync(at("b"), "2!");
  const blobs = join(folder, "sessions/s/file-snapshots/blobs");
  const ofB = fs.readdirSync(blobs).find((name) => fs.readFileSync(join(blobs, name), "utf8") === "2");
  fs.writeFileSync(join(blobs, ofB as string), "rotten");
  expect(await store.rewind("s", "t1")).toMatchObject({
    error: "restore-failed",
    conflicts: [at("b")],
    restored: [],
  });
  // "a" comes before "b" in the turn, yet stays as it is, because all backups are read before the
  // first write.
  expect(fs.readFileSync(at("a"), "utf8")).toBe("1!");
});

test("through a link that was set anew, nothing is put back", async () => {
  fs.mkdirSync(at("v1"));
  fs.mkdirSync(at("v2"));
  fs.writeFileSync(at("v1/file"), "old");
  fs.writeFileSync(at("v2/file"), "of others");
  fs.symlinkSync("v1", at("current"));
  const files = await turn(["current/file"], () => {
    fs.rmSync(at("current"));
    fs.symlinkSync("v2", at("current"));
  });
  // The path now reads "of others" instead of "old", so a change is told, but it leads to another
  // place than at capture and can't be undone.
  expect(files).toMatchObject([{ rewindable: false }]);
  expect(await store.rewind("s", "t1")).toMatchObject({ error: "unavailable" });
  expect(fs.readFileSync(at("v2/file"), "utf8")).toBe("of others");
});

test("a file that a turn changes under two names gets back what it held before the first change", async () => {
  fs.writeFileSync(at("a"), "1");
  fs.symlinkSync(".", at("here"));
  const snapshot = await store.beginTurn("s", "t1");
  // The second name leads to a place already captured, so no second entry is made. Otherwise its
  // backup would hold "a", and the rewind would write that over the "1" it had just put back.
  for (const name of ["a", "here/a"]) {
    await snapshot.beforeFileMutation(at(name));
    fs.writeFileSync(at(name), name);
  }
  expect((await snapshot.finish())?.files).toHaveLength(1);
  expect(await store.rewind("s", "t1")).toMatchObject({ ok: true });
  expect(fs.readFileSync(at("a"), "utf8")).toBe("1");
});

test("a file counts also when a link led to it that was set anew", async () => {
  for (const name of ["v1", "v2"]) {
    fs.mkdirSync(at(name));
    // Both files hold the same text, so "current/file" counts as unchanged after the link moves
    // from v1 to v2, and just the entry for "v1/file" is left to report.
    fs.writeFileSync(at(`${name}/file`), "1");
  }
  fs.symlinkSync("v1", at("current"));
  const snapshot = await store.beginTurn("s", "t1");
  await snapshot.beforeFileMutation(at("current/file"));
  fs.rmSync(at("current"));
  fs.symlinkSync("v2", at("current"));
  // This is the place captured for "current/file", but that name no longer leads here, so the old
  // entry doesn't cover it and the file needs one of its own.
  await snapshot.beforeFileMutation(at("v1/file"));
  fs.writeFileSync(at("v1/file"), "2");
  expect((await snapshot.finish())?.files).toMatchObject([{ path: at("v1/file"), rewindable: true }]);
});

test("a file made through a link that led to nothing goes, and the link stays", async () => {
  fs.symlinkSync("target", at("link"));
  await turn(["link"], () => fs.writeFileSync(at("link"), "new"));
  expect(await store.rewind("s", "t1")).toMatchObject({ ok: true });
  expect(fs.readdirSync(folder).sort()).toEqual(["link", "sessions"]);
});

test("a rewind that broke off goes on where it ended", async () => {
  fs.writeFileSync(at("done"), "1");
  fs.writeFileSync(at("torn"), "a long text");
  fs.mkdirSync(at("blocked"));
  fs.writeFileSync(at("blocked/file"), "3");
  await turn(["done", "torn", "blocked/file"], () => {
    fs.writeFileSync(at("done"), "1!");
    fs.writeFileSync(at("torn"), "2!");
    fs.rmSync(at("blocked"), { recursive: true });
  });
  // A plain file stands where the parent folder has to be made, so the third restore fails after
  // two have succeeded. The manifest keeps its note that a rewind has started.
  fs.writeFileSync(at("blocked"), "no folder can be made here");
  expect(await store.rewind("s", "t1")).toMatchObject({
    error: "restore-failed",
    conflicts: [at("blocked/file")],
    restored: [at("done"), at("torn")],
  });
  fs.rmSync(at("blocked"));
  // These are the first four bytes of "a long text", as a write that broke off would leave them.
  // With the note in place, a beginning of the backup is accepted as the rewind's own work rather
  // than a conflict.
  fs.writeFileSync(at("torn"), "a lo");
  expect(await store.rewind("s", "t1")).toMatchObject({ ok: true });
  expect(["done", "torn", "blocked/file"].map((name) => fs.readFileSync(at(name), "utf8"))).toEqual([
    "1",
    "a long text",
    "3",
  ]);
  expect(await store.rewind("s", "t1")).toMatchObject({ error: "conflict" });
});

test("a file that grows too large is told but can't be put back", async () => {
  fs.writeFileSync(at("big"), "1");
  // This is 16 MiB and one byte. The content after the turn is then unavailable, so no lines are
  // counted and the change is marked approximate.
  const files = await turn(["big"], () => fs.writeFileSync(at("big"), Buffer.alloc(16_777_217)));
  expect(files).toEqual([
    { path: at("big"), insertions: 0, deletions: 0, rewindable: false, approximate: true },
  ]);
  expect(await store.rewind("s", "t1")).toMatchObject({ error: "unavailable", conflicts: [at("big")] });
});

test("a file of the last turn is watched also when nothing announces its change", async () => {
  fs.writeFileSync(at("a"), "1");
  await turn(["a"], () => fs.writeFileSync(at("a"), "2"));
  // The second turn announces nothing, but it captured "a" at its start from the list the first
  // turn stored. Its backup is therefore "2", not "1".
  expect(await turn([], () => fs.writeFileSync(at("a"), "3"), "t2")).toHaveLength(1);
  expect(await store.rewind("s", "t2")).toMatchObject({ ok: true });
  expect(fs.readFileSync(at("a"), "utf8")).toBe("2");
});

test("watched files make room for those that a tool changes", async () => {
  const snapshots = join(folder, "sessions/s/file-snapshots");
  fs.mkdirSync(snapshots, { recursive: true });
  const paths = Array.from({ length: 256 }, (_, n) => at(`old-${n}`));
  fs.writeFileSync(join(snapshots, "tracked.json"), JSON.stringify({ version: 1, paths }));
  // Announcing "old-0" takes it out of the files that are merely watched, so it can't be dropped
  // to make room for "new". The other old files don't exist before or after and aren't reported.
  const files = await turn(["old-0", "new"], () => {
    fs.writeFileSync(at("old-0"), "1");
    fs.writeFileSync(at("new"), "1");
  });
  expect(files.map(({ path }) => path)).toEqual([at("old-0"), at("new")]);
});

test("changes are told also when the list of watched files can't be written", async () => {
  // A folder that isn't empty stands where the list should go, so storing it fails. By then the
  // changes are already worked out, and the error is swallowed.
  fs.mkdirSync(join(folder, "sessions/s/file-snapshots/tracked.json/x"), { recursive: true });
  expect(await turn(["a"], () => fs.writeFileSync(at("a"), "1"))).toHaveLength(1);
});

test("only so many turns stay, with only the contents that they need", async () => {
  let time = 1_000_000_000_000;
  store = new FileSnapshotStore(join(folder, "sessions"), { maxTurns: 2, now: () => ++time });
  for (const id of ["t1", "t2", "t3"]) {
    fs.writeFileSync(at(id), id);
    await turn([id], () => fs.writeFileSync(at(id), "!"), id);
    // Emptying the list keeps the next turn from watching earlier files. It would otherwise back
    // up their "!" as well, and there would be more than the two contents "t2" and "t3".
    fs.writeFileSync(join(folder, "sessions/s/file-snapshots/tracked.json"), "{}");
  }
  const snapshots = join(folder, "sessions/s/file-snapshots");
  expect(fs.readdirSync(snapshots).sort()).toEqual(["blobs", "t2", "t3", "tracked.json"]);
  expect(fs.readdirSync(join(snapshots, "blobs"))).toHaveLength(2);
  // Moves the clock on by the default retention time, which puts the remaining turns past their
  // limit too.
  time += 2_592_000_000;
  await store.cleanupSession("s");
  expect(fs.readdirSync(join(snapshots, "blobs"))).toEqual([]);
});

test("the sweep of all sessions leaves what other programs call the same", async () => {
  const names = ["2026-01-02T03-04-05-678Z-ab12", "of-others"];
  for (const name of names) {
    fs.mkdirSync(join(folder, "sessions", name, "file-snapshots/old"), { recursive: true });
    // Both folders look equally old, so the name of the session alone decides which one is swept.
    fs.utimesSync(join(folder, "sessions", name, "file-snapshots/old"), 0, 0);
  }
  await store.cleanup();
  const left = names.map((name) => fs.readdirSync(join(folder, "sessions", name, "file-snapshots")));
  expect(left).toEqual([[], ["old"]]);
});

test("a session deleted during its turn doesn't come back", async () => {
  fs.writeFileSync(at("a"), "1");
  const snapshot = await store.beginTurn("s", "t1");
  await snapshot.ready;
  fs.rmSync(join(folder, "sessions/s"), { recursive: true });
  await snapshot.beforeFileMutation(at("a"));
  // The turn had its folder at the start, so finishing first checks that it is still there. That
  // check fails before anything is written, and the turn ends without a row.
  expect(await snapshot.finish()).toBeNull();
  expect(fs.existsSync(join(folder, "sessions/s"))).toBe(false);
  expect(await store.rewind("s", "../t1")).toMatchObject({ ok: false, error: "not-found", files: [] });
});

test("nothing makes a snapshot folder anew that was deleted while a turn was being recorded", async () => {
  const snapshots = new SnapshotFolder(join(folder, "sessions/s/file-snapshots"));
  await snapshots.addTurn("t1");
  fs.rmSync(join(folder, "sessions/s"), { recursive: true });
  const manifest: Manifest = { version: 1, turnId: "t1", createdAt: 0, updatedAt: 0, entries: [] };
  // Each kind of write is tried on its own, since any one that made its missing parent folders
  // would bring the deleted session back.
  await expect(snapshots.storeManifest(manifest)).rejects.toThrow("ENOENT");
  await expect(snapshots.storeTrackedPaths([at("a")])).rejects.toThrow("ENOENT");
  await expect(snapshots.keep("hash", Buffer.from("1"))).rejects.toThrow("ENOENT");
  expect(fs.existsSync(join(folder, "sessions/s"))).toBe(false);
});

test("on a full disk changes are told without an undo, and a rewind touches nothing", async (context) => {
  const outcome = await onSmallDisk(
    folder,
    join(import.meta.dirname, "fileSnapshots.ts"),
    `const file = folder + "/file";
    fs.writeFileSync(file, "old");
    const store = new FileSnapshotStore(folder + "/sessions");
    const turn = async (id, text) => {
      const snapshot = await store.beginTurn("s", id);
      await snapshot.beforeFileMutation(file);
      fs.writeFileSync(file, text);
      return (await snapshot.finish()).files.map(({ rewindable }) => rewindable);
    };
    const told = [await turn("t1", "new")];
    try { fs.writeFileSync(folder + "/filler", "x".repeat(100_000)); } catch {}
    const { error } = await store.rewind("s", "t1");
    told.push(fs.readFileSync(file, "utf8"), error, await turn("t2", "NEW"));
    return told;`,
  );
  if (!outcome) return context.skip();
  // The first turn still had room for its backup. With the disk full, the rewind can't store its
  // starting note and stops before touching the file, and the second turn reports its change
  // without a backup.
  expect(outcome).toEqual([[true], "new", "restore-failed", [false]]);
});

test("long files are compared by their beginning and end", () => {
  const lines = Array.from({ length: 3000 }, (_, i) => `line ${i}`);
  // The replaced line is the tenth of 3000, near enough to the beginning to be counted exactly,
  // while the result is still marked approximate.
  const changes = countLineChanges(Buffer.from(lines.join("\n")), Buffer.from(lines.with(9, "x").join("\n")));
  expect(changes).toEqual({ insertions: 1, deletions: 1, approximate: true });
});
