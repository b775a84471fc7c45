/*
 * Runs the store against real files in a temporary folder and plays the user by writing straight
 * into the skill files between calls. A restart is a second store opened on the same
 * routines.json, so what it lists can only come from disk. Comparing that list with the one in
 * memory shows that a commit left both alike. The directory listings tell which skill files were
 * written, set aside or removed.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { RoutineStore } from "./routineStore.ts";

const steps = [{ tool: "grep", args: { pattern: "x" } }];

function storeIn(folder = temporaryFolder()) {
  const file = join(folder, "routines.json");
  // Shared by the stores that one call opens, so time runs on over a restart. Starting at 1000 ms
  // puts the creation date on 1970-01-01.
  let time = 1000;
  const open = () => new RoutineStore({ file, now: () => time++ });
  const skill = (name: string) => join(folder, "skills", name);
  return { open, skill, file, folder };
}

test("what the user changes in a skill file counts at the next start, and before anything is written", () => {
  const { open, skill } = storeIn();
  let store = open();
  store.save({ name: "tidy", steps, description: "Tidies" });
  const text = readFileSync(skill("tidy.md"), "utf8");
  expect(text).toBe(
    "---\nname: tidy\ndescription: Tidies\neffort_class: read\nprovenance: authored\nversion: 1\ncreated: 1970-01-01\n---\n",
  );
  // Two edits, of which one counts: the routine keeps its id and name, and the rewritten file says
  // tidy again.
  const edited = `${text.replace("Tidies", "Tidies up").replace("name: tidy", "name: other")}Mind the cat.`;
  writeFileSync(skill("tidy.md"), edited);
  store = open();
  const first = store.get("tidy");
  expect(first).toMatchObject({ name: "tidy", description: "Tidies up", prose: "Mind the cat.", version: 2 });
  expect(readFileSync(skill("tidy.md"), "utf8")).toContain("name: tidy\n");

  // The program counts a run of the routine while the user has written on.
  const now = readFileSync(skill("tidy.md"), "utf8");
  // `first` still holds the cat, as does the store's own record, so the save leaves the prose
  // alone and the file's dog wins. That edit makes version 3; a count of clean runs makes none.
  writeFileSync(skill("tidy.md"), now.replace("Mind the cat.", "Mind the dog."));
  expect(store.save({ ...first, cleanRuns: 1 })).toMatchObject({
    cleanRuns: 1,
    prose: "Mind the dog.",
    version: 3,
  });
  expect(readFileSync(skill("tidy.md"), "utf8")).toContain("Mind the dog.");
  expect(open().list()).toEqual(store.list());
});

test("nothing that the user wrote is lost, however much it is and whoever's file it was", () => {
  const { open, skill, folder } = storeIn();
  const store = open();
  for (const name of ["long", "gone"]) store.save({ name, steps });
  // 14 characters 400 times are 5600, more than the 4000 that a routine keeps, so the whole text
  // survives only in the file set aside.
  const long = "Mind the cat. ".repeat(400);
  writeFileSync(skill("long.md"), `\ufeff---\ndescription: Long\n---\n${long}`);
  writeFileSync(skill("gone.md"), "Mine.");
  // The file no longer has the hash noted for it, so it outlives its routine. The new "gone" then
  // needs the same name and moves it aside.
  store.delete("gone");
  store.save({ name: "gone", steps });
  const both = store.save({ name: "both", steps });
  writeFileSync(skill("both.md"), "In the file.");
  // Here the record changed the prose too, so it wins over the file, whose text is set aside.
  expect(store.save({ ...both, prose: "On the page." })).toMatchObject({ prose: "On the page." });
  expect(store.get("long")).toMatchObject({ description: "Long", prose: long.slice(0, 4000).trim() });
  const aside = readdirSync(join(folder, "skills")).filter((name) => name.includes(".replaced."));
  const texts = aside.sort().map((name) => readFileSync(skill(name), "utf8"));
  expect(texts).toEqual(["In the file.", "Mine.", expect.stringContaining(long)]);
  expect(open().list()).toEqual(store.list());
  // Three current files and three set aside.
  expect(readdirSync(join(folder, "skills"))).toHaveLength(6);
});

test("a changed routine gets a new version, and goes to the end of the list", () => {
  const store = storeIn().open();
  for (const name of ["one", "two"]) store.save({ name, steps });
  const [one] = store.list();
  expect(store.save({ ...one, lastFiredAt: 0 })).toMatchObject({ version: 1, createdAt: one?.createdAt });
  expect(store.list().map(({ id }) => id)).toEqual(["two", "one"]);
  // `one` is the record from before the last save; the version is counted from the stored one, 1 +
  // 1.
  expect(store.save({ ...one, steps: [] })?.version).toBe(2);
  expect(store.save({ name: "?" })).toBeNull();
});

test("files that share a name stand side by side, and go with their routine unless the user wrote in them", () => {
  const { open, skill, folder } = storeIn();
  const store = open();
  for (const name of ["a_b", "a-b", "kept"]) store.save({ name, steps });
  expect(readdirSync(join(folder, "skills")).sort()).toEqual(["a-b-a-b.md", "a-b.md", "kept.md"]);
  writeFileSync(skill("kept.md"), "Mine.");
  for (const id of ["kept", "a_b"]) expect(store.delete(id)).toBe(true);
  expect(store.delete("kept")).toBe(false);
  // Names are worked out anew from the routines that remain, so a-b ends up with the plain name
  // once a_b is gone.
  expect(readdirSync(join(folder, "skills")).sort()).toEqual(["a-b.md", "kept.md"]);
  expect(readFileSync(join(folder, "skills.md"), "utf8")).toContain("## a-b\n\n- Effort class: read\n");
});

test("there are at most 100, of which each can still change", () => {
  const store = storeIn().open();
  for (let n = 0; n < 100; n++) store.save({ name: `r${n}x`, steps });
  expect(store.save({ name: "more", steps })).toBeNull();
  // The limit counts the other routines: 99 here, but 100 for "more".
  expect(store.save({ name: "r0x", steps: [] })?.version).toBe(2);
});

test("a file that can't be read is kept aside", () => {
  const { open, file, folder } = storeIn();
  writeFileSync(file, "{");
  expect(open().list()).toEqual([]);
  // An empty list gives the start nothing to write, so no new file takes the place of the old.
  expect(existsSync(file)).toBe(false);
  expect(readdirSync(folder).some((name) => name.startsWith("routines.json.corrupt."))).toBe(true);
});

test("a skill's text that was cut short isn't taken for one that the user wrote", () => {
  const { open, skill, folder } = storeIn();
  const store = open();
  // The colon shifts the pairs: 1 + 2 × 2000 is 4001 code units, so a cut at 4000 would split the
  // last face. Half a face doesn't survive UTF-8, and the file would read back as a text unknown
  // to the store.
  store.save({ name: "faces", steps, prose: `:${"😀".repeat(2000)}` });
  // Saving another routine makes the store look at faces.md again, which is when it would be set
  // aside.
  store.save({ name: "next", steps });
  expect(readdirSync(join(folder, "skills"))).toEqual(["faces.md", "next.md"]);
  expect(readFileSync(skill("faces.md"), "utf8")).toMatch(/😀\n$/);
});
