/*
 * Checks what a memory store promises, against real files in temporary folders. The shared cases
 * run once for plain files and, where its package loads, once for SQLite; the cases after them
 * deal with one backend's own files. Many tests open a second store on the same folder, since only
 * that shows what reached the disk and not just the first store's memory. Times are small made-up
 * numbers, so that order and age can be read from them. Stores are closed when their test ends,
 * whether it passes or fails.
 */
import fs from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { describe, expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";
import { forgetSurplus, type MemoryStore, type NewEpisode } from "./memoryStore.ts";
import { openMemoryStore } from "./openMemoryStore.ts";

/**
 * Without the package the SQLite cases are left out and don't fail.
 */
const backends = hasSqlite() ? ["json", "sqlite"] : ["json"];

/**
 * Opening a database in memory goes further than loading the package: it shows that the package
 * really works here.
 */
function hasSqlite(): boolean {
  try {
    const Database = createRequire(import.meta.url)("better-sqlite3");
    new Database(":memory:").close();
    return true;
  } catch {
    return false;
  }
}

/**
 * The policy is handed back because a test may change the days while the store is open. Zero days
 * stand for keeping nothing.
 */
function open(folder: string, backend = "json", days = 30): { store: MemoryStore; policy: RetentionPolicy } {
  const policy = new RetentionPolicy(days);
  const env = { MORVANE_MIVO_MEMORY_BACKEND: backend };
  const store = openMemoryStore(folder, { env, retentionPolicy: policy });
  onTestFinished(() => store.close());
  return { store, policy };
}

/**
 * A finished, attended turn with empty content; what a test passes in `fields` replaces these
 * defaults.
 */
function episode(ts: number, fields: Partial<NewEpisode> = {}): NewEpisode {
  const keys = { coarseKey: "c", fullKey: "f", keywords: [], intent: "", tools: [] };
  return { ts, ...keys, outcome: "completed", cwd: null, unattended: false, ...fields };
}

describe.each(backends)("memory in %s", (backend) => {
  // The confidence starts at 1 and the bump by 4 makes it 5, with one use. Putting the same "a"
  // again ignores the offered 9. Putting "b" takes the 9, but the use count and the creation time
  // 1 stay with the key.
  test("a binding keeps its past; a new value begins with new confidence", () => {
    const folder = temporaryFolder();
    const { store } = open(folder, backend);
    expect(store.bumpBinding("k", 1)).toBeNull();
    store.putBinding("k", "a", { now: 1 });
    store.bumpBinding("k", 4, { now: 2 });
    expect(store.putBinding("k", "a", { now: 3, confidence: 9 })).toMatchObject({ confidence: 5, uses: 1 });
    const changed = { value: "b", confidence: 9, uses: 1, created: 1, updated: 4 };
    expect(store.putBinding("k", "b", { now: 4, confidence: 9 })).toMatchObject(changed);
    expect(open(folder, backend).store.getBinding("k")).toMatchObject(changed);
  });

  // Inside the change its own write can already be read as "2". The error must come out unchanged
  // and bring "1" back. The second half shows that a change which succeeds hands its result
  // through, and that the store is still usable after the failure.
  test("what is changed together is kept together, or not at all", () => {
    const { store } = open(temporaryFolder(), backend);
    store.putBinding("a", "1");
    const change = () =>
      store.together(() => {
        store.putBinding("a", "2");
        expect(store.getBinding("a")?.value).toBe("2");
        throw new Error("stop");
      });
    expect(change).toThrow("stop");
    expect(store.getBinding("a")?.value).toBe("1");
    expect(store.together(() => store.putBinding("a", "3").value)).toBe("3");
    expect(store.getBinding("a")?.value).toBe("3");
  });

  // The files go while the store is still open. It must neither bring "old" back with its next
  // write nor go on answering from what it had read, and that holds for the episodes as well.
  test("what the user removes while the program runs stays removed", () => {
    const folder = temporaryFolder();
    const { store } = open(folder, backend);
    store.putBinding("old", "1");
    store.appendEpisode(episode(1));
    for (const name of fs.readdirSync(folder)) fs.rmSync(join(folder, name));
    store.putBinding("new", "2");
    expect([...store.allBindings().keys()]).toEqual(["new"]);
    expect([...open(folder, backend).store.allBindings().keys()]).toEqual(["new"]);
    expect(store.attendedEpisodes(5)).toEqual([]);
  });

  // 10,010 bindings are over the limit of 10,000, so 2010 go and 8000 stay. The ten with
  // confidence 1 are the oldest, yet they survive; k10 to k2019 go in their place. So the eleventh
  // that is left is k2020.
  test("of too many bindings those go that tell least", () => {
    const folder = temporaryFolder();
    const { store } = open(folder, backend);
    // Together these are one write; apart they would be more than ten thousand.
    store.together(() => {
      for (let n = 0; n < 10_010; n++) store.putBinding(`k${n}`, "", { now: n, confidence: n < 10 ? 1 : 0 });
      forgetSurplus(store);
    });
    const left = [...open(folder, backend).store.allBindings().keys()];
    expect(left).toHaveLength(8000);
    expect(left.slice(0, 11).at(-1)).toBe("k2020");
    expect(left).toEqual(expect.arrayContaining(["k0", "k9"]));
  });

  // The limit of 2 counts attended episodes alone: six unattended ones and one from a hook come
  // after 1 and 2 without displacing them. Episode 10 then pushes out 1. Reading without that
  // distinction gives 9 and 10.
  test("a busy hook doesn't push the user's own work out", () => {
    const folder = temporaryFolder();
    const { store } = open(folder, backend);
    store.appendEpisode(episode(1));
    store.appendEpisode(episode(2));
    for (let ts = 3; ts < 9; ts++) store.appendEpisode(episode(ts, { unattended: true }));
    store.appendEpisode(episode(9, { origin: { surface: "hook" } }));
    const stamps = (from: MemoryStore) => from.attendedEpisodes(2).map(({ ts }) => ts);
    expect(stamps(store)).toEqual([1, 2]);
    store.appendEpisode(episode(10));
    expect(stamps(store)).toEqual([2, 10]);
    expect(stamps(open(folder, backend).store)).toEqual([2, 10]);
    expect(store.readEpisodes({ limit: 2 }).map(({ ts }) => ts)).toEqual([9, 10]);
    // Zero asks for nothing, while a negative limit counts as no limit, so all ten come back.
    expect(store.readEpisodes({ limit: 0 })).toEqual([]);
    expect(store.readEpisodes({ limit: -1 })).toHaveLength(10);
  });

  // Calls still return a proper binding or episode while nothing is kept, so callers need no case
  // of their own for it. The folder must stay empty. Turning retention off later hides what was
  // stored without deleting it.
  test("with nothing to be kept, nothing is read or written; afterwards all is there again", () => {
    const folder = temporaryFolder();
    const { store, policy } = open(folder, backend, 0);
    expect(store.putBinding("k", "v", { now: 5 })).toMatchObject({ uses: 0, created: 5 });
    expect(store.appendEpisode(episode(5))).toMatchObject({ ts: 5 });
    expect(fs.readdirSync(folder)).toEqual([]);
    policy.setRetentionDays(1);
    store.putBinding("k", "v");
    policy.setRetentionDays(0);
    expect([store.allBindings().size, store.getBinding("k"), store.bumpBinding("k", 1)]).toEqual([
      0,
      null,
      null,
    ]);
    policy.setRetentionDays(1);
    // The bump made while nothing could be kept returned null and left no trace, hence no uses.
    expect(store.getBinding("k")).toMatchObject({ value: "v", uses: 0 });
  });
});

// The user may still want to rescue something from the damaged file, so its content must survive
// to the letter under another name.
test("a damaged file of bindings is set aside before a new one is written", () => {
  const folder = temporaryFolder();
  const path = join(folder, "bindings.json");
  fs.writeFileSync(path, '[{"key":');
  const { store } = open(folder);
  expect(store.allBindings().size).toBe(0);
  store.putBinding("k", "v");
  const aside = fs.readdirSync(folder).filter((name) => name.includes("damaged"));
  expect(aside.map((name) => fs.readFileSync(join(folder, name), "utf8"))).toEqual(['[{"key":']);
  expect(open(folder).store.getBinding("k")?.value).toBe("v");
});

// A folder in the place of the file makes reading fail with something other than missing or
// damaged content. Reading then gives nothing, but writing must throw, as it can't know what it
// would replace.
test("what can't be read isn't written over", () => {
  const folder = temporaryFolder();
  fs.mkdirSync(join(folder, "bindings.json"));
  const { store } = open(folder);
  expect(store.allBindings().size).toBe(0);
  expect(() => store.putBinding("k", "v")).toThrow("EISDIR");
  expect(fs.readdirSync(folder)).toEqual(["bindings.json"]);
});

// Of the first four lines only ts 1 is usable: one is no JSON, one has no time and the last was
// cut off. Episode 3 must not be glued to that torn end, nor 5 to the line from outside, which has
// no line break after it.
test("a torn line of the log costs only itself, also when its file is changed from outside", () => {
  const folder = temporaryFolder();
  const path = join(folder, "episodes.jsonl");
  fs.writeFileSync(path, 'not json\n{}\n{"ts":1}\n{"ts":2,"inte');
  const { store } = open(folder);
  store.appendEpisode(episode(3));
  fs.appendFileSync(path, '{"ts":4}');
  store.appendEpisode(episode(5));
  expect(store.readEpisodes().map(({ ts }) => ts)).toEqual([1, 3, 4, 5]);
});

// Version 2 is one above what the store knows, so opening throws and plain files take over. The
// binding landing in bindings.json proves that, and the log tells why.
test.runIf(backends.includes("sqlite"))("a database of a newer program is left alone", () => {
  const folder = temporaryFolder();
  const { store } = open(folder, "sqlite");
  store.close();
  const Database = createRequire(import.meta.url)("better-sqlite3");
  const database = new Database(join(folder, "memory.db"));
  database.pragma("user_version = 2");
  database.close();
  const lines: string[] = [];
  const env = { MORVANE_MIVO_MEMORY_BACKEND: "sqlite" };
  openMemoryStore(folder, { env, log: (line) => lines.push(line) }).putBinding("k", "v");
  expect(lines.join()).toContain(
    "SQLite memory store schema version 2 is newer than this build supports (1)",
  );
  expect(fs.existsSync(join(folder, "bindings.json"))).toBe(true);
});

// The first content can be parsed but holds no list of bindings, the second can't be parsed. In
// both cases "old" was known to the open store and must not be written again from there.
test.each([
  ["replaced", "{}"],
  ["damaged", "{ half"],
])("what stood in a file doesn't come back once that is %s", (_, content) => {
  const folder = temporaryFolder();
  const { store } = open(folder);
  store.putBinding("old", "1");
  fs.writeFileSync(join(folder, "bindings.json"), content);
  store.putBinding("new", "2");
  expect([...open(folder).store.allBindings().keys()]).toEqual(["new"]);
});
