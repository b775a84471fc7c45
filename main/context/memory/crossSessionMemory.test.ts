/*
 * Runs the memory against a real folder and a real JSON store, and checks what it tells, offers,
 * concludes and leaves on the disk. Each test builds its own world with `newMemory`, puts
 * something into it and asks as a later turn would. Order matters: a record takes the time at
 * which the clock stands, and what is renamed or touched afterwards must change the answer.
 */
import { mkdirSync, readFileSync, renameSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { hookOrigin } from "../../core/sessions/hookOrigin.ts";
import { RetentionPolicy } from "../../core/sessions/retentionPolicy.ts";
import type { ToolCallObservation } from "../../turn/runners/toolCallRecorder.ts";
import { dayMs } from "./asks/scores.ts";
import { CrossSessionMemory, type FinishedTurn } from "./crossSessionMemory.ts";
import { JsonMemoryStore } from "./store/jsonMemoryStore.ts";

const hour = 3_600_000;

/** A memory of its own with a home folder in which two projects stand, and a clock that is moved by hand. */
function newMemory({ days = 30 } = {}) {
  // Below a temporary folder nothing is learned; the names of places are written from the home folder on.
  const home = temporaryFolder();
  for (const project of ["shop", "blog"]) mkdirSync(join(home, "code", project, ".git"), { recursive: true });
  const release = join(home, "code/shop/RELEASE.md");
  writeFileSync(release, "");
  // The clock starts 1000 days after 1970, so a file written just now would seem changed long
  // after it was read, and `retrieveFacts` would drop its passages.
  utimesSync(release, 0, 0);
  const retentionPolicy = new RetentionPolicy(days);
  const clock = { now: 1000 * dayMs };
  const folder = join(home, ".memory");
  const options = { retentionPolicy, home, now: () => clock.now };
  const store = new JsonMemoryStore(folder, { retentionPolicy });
  const memory = new CrossSessionMemory({ store, ...options });
  // Opens the same folder with a new store and a new memory, as after a restart: what it knows can
  // only come from the disk.
  const start = () =>
    new CrossSessionMemory({ store: new JsonMemoryStore(folder, { retentionPolicy }), ...options });
  const ask = (intent: string, windowTitle = "Terminal") =>
    memory.signatureFor({ frontApp: "Terminal", windowTitle, intent, home });
  /** A look at the release notes, named as the agent does from within the project. */
  const look = (output: string): ToolCallObservation => {
    const cwd = join(home, "code/shop");
    return { tool: "read_file", args: { path: "RELEASE.md" }, cwd, ok: true, output, at: clock.now };
  };
  const work = (intent: string, project: string, turn: Partial<FinishedTurn> = {}) => {
    const cwd = join(home, "code", project);
    return memory.record({ signature: ask(intent), tools: ["run_command"], cwd, ...turn });
  };
  return { memory, store, start, home, release, clock, ask, work, look, folder };
}

test("a later conversation is told of the folder, the file and the passage of an earlier one", () => {
  const { start, ask, work, look, home, clock } = newMemory();
  const observations = [look("The release goes out every Friday evening\n")];
  work("prepare the shop release", "shop", { observations });
  clock.now += 2 * dayMs;
  const signature = ask("when does the next release of the shop go out?", "Browser");
  const { text, served } = start().retrieval(signature);
  // Other lines may stand there too. Places are written from `~`, but a passage names its source
  // with the whole path, though the call gave a relative one.
  expect(text.split("\n")).toEqual(
    expect.arrayContaining([
      "- ~/code/shop — git repo (2d ago)",
      "- ~/code/shop/RELEASE.md — file (context only; seen 2d ago)",
      `- "prepare the shop release" → run_command (completed, 2 days ago)`,
      `  - "The release goes out every Friday evening" (${home}/code/shop/RELEASE.md, 2 days ago)`,
    ]),
  );
  expect(served).toMatchObject({ destinations: 2, precedents: 1, facts: 1 });
  // Asked in the Terminal window again, where the work was recorded. Its folder was remembered
  // because an outcome that is left out counts as completed.
  expect(start().resolveCwd(ask("anything"))).toBe(join(home, "code/shop"));
});

test("a passage is told only while its file says the same, also when the very turn that read it changed it", () => {
  const { memory, ask, work, look, release, clock } = newMemory();
  const passages = () => memory.retrieval(ask("when does the release go out?")).served.facts;
  const observations = [look("The release goes out every Friday evening")];
  clock.now += hour;
  work("prepare the release", "shop", { observations });
  expect(passages()).toBe(1);
  // Half an hour after the reading and half an hour before the recording. A passage carries the
  // time of the reading, so the change is newer and `isUnchanged` fails; with the time of the
  // recording it would still be told. `utimesSync` takes seconds, the clock has milliseconds.
  utimesSync(release, 0, (clock.now - hour / 2) / 1000);
  expect(passages()).toBe(0);
});

test("a chat of many messages is one of the similar tasks, not all of them", () => {
  const { memory, work, ask } = newMemory();
  work("check the bread prices", "shop");
  for (let message = 0; message < 5; message++) work("check the soup prices", "shop");
  const { precedents } = memory.retrieval(ask("check the prices"));
  // An array given to `toMatchObject` must also agree in length, so the five soup asks have to
  // come as one and leave room for the bread.
  expect(precedents).toMatchObject([
    { episode: { intent: "check the soup prices" } },
    { episode: { intent: "check the bread prices" } },
  ]);
});

describe("where an ask is usually done", () => {
  // Reduces a choice to what the table can hold: a list when it is split, one place when it is
  // clear, else null. `change` runs between the work and the ask.
  const choose = (projects: string, change: (world: ReturnType<typeof newMemory>) => void = () => {}) => {
    const world = newMemory();
    for (const project of projects.split(" ")) {
      world.work("run the checks", project);
      world.clock.now += hour;
    }
    change(world);
    const choice = world.memory.destinationForIntent(world.ask("checks: run!"));
    if (choice.mode === "split") return choice.candidates.map(({ locator }) => locator);
    return choice.mode === "preselect" ? choice.locator : null;
  };
  const remove = ({ home }: { home: string }) => renameSync(join(home, "code/shop"), join(home, "code/old"));

  // A folder that is gone doesn't leave the other as the choice: with shop moved away, the single
  // use of blog is too little. Of two places used once each, blog comes first, as it was used
  // later.
  test.each([
    ["one place", "shop shop shop blog", undefined, "~/code/shop"],
    ["too few uses", "shop shop", undefined, null],
    ["two places", "shop blog", undefined, ["~/code/blog", "~/code/shop"]],
    ["two places of which one is gone", "shop blog", remove, null],
    ["a place that is gone", "shop shop shop", remove, null],
  ])("%s", (_, projects, change, expected) => {
    expect(choose(projects, change)).toEqual(expected);
  });

  test("a place unused for over a month isn't chosen", () => {
    const old = choose("shop shop shop", ({ clock }) => {
      clock.now += 31 * dayMs;
    });
    expect(old).toBeNull();
  });
});

test("runs that nobody watched leave an episode and teach nothing", () => {
  const { memory, work, ask } = newMemory();
  const origin = hookOrigin({ hookId: "h" });
  // Only the origin tells that nobody watched. `record` then returns before it learns anything,
  // and `recall` reads attended episodes only.
  expect(work("run the checks", "shop", { origin }).unattended).toBe(true);
  expect(memory.destinations()).toEqual([]);
  expect(memory.recall(ask("run the checks"))).toEqual({ cwd: null, precedents: [] });
});

test("with nothing to be kept, nothing is written", () => {
  const { memory, work, ask } = newMemory({ days: 0 });
  expect(work("run the checks", "shop")).toMatchObject({ intent: "run the checks" });
  expect(memory.retrieval(ask("run the checks")).text).toBe("");
});

test("a vague ask is understood by what was done in this window, a greeting isn't", () => {
  const { memory, work, ask, clock } = newMemory();
  for (let day = 0; day < 3; day++) {
    work("restart the staging server", "shop");
    // Two hours apart, the three runs count as three occasions, the least that `dominantReading`
    // accepts; their share is 1.
    clock.now += 2 * hour;
  }
  expect(memory.usualReading(ask("Sort this out!"))).toBe("restart the staging server");
  expect(memory.usualReading(ask("hello"))).toBeNull();
  work("update the staging database", "shop");
  const offered = (intent: string) => {
    const signature = ask(intent);
    return memory.ambiguity(signature, memory.recall(signature, { k: 5 }).precedents).length;
  };
  // The vague phrase admits both staging tasks, and the bare word is a keyword of both; it needn't
  // be their first, as `usualReading` would demand. A greeting admits none.
  expect([offered("sort this out"), offered("staging"), offered("hello")]).toEqual([2, 2, 0]);
});

// Without a tool, or with a redacted secret, `isReading` drops the ask. Three messages of one
// session are too few occasions, though days lie between them.
test.each([
  ["done with a tool on three days", "restart the server", {}, "restart the server"],
  ["only talked about", "explain the server", { tools: [] }, null],
  ["done in one long chat", "restart the server", { sessionId: "chat" }, null],
  ["done with a secret that wasn't kept", "log in with password=Sesame-9", {}, null],
])("what was %s", (_, intent, turn, meaning) => {
  const { memory, work, ask, clock } = newMemory();
  for (let day = 0; day < 3; day++) {
    work(intent, "shop", turn);
    clock.now += dayMs;
  }
  expect(memory.usualReading(ask("sort this out"))).toBe(meaning);
});

test("the anchor is the folder worked in last that still exists", () => {
  const { memory, work, home, clock } = newMemory();
  work("a task", "blog");
  clock.now += hour;
  work("a task", "shop");
  expect(memory.destinationAnchor()).toMatchObject({ locator: "~/code/shop", label: "shop", kind: "repo" });
  // The newest place vanishes from the disk only, so the anchor has to look there and fall back to
  // the one before.
  renameSync(join(home, "code/shop"), join(home, "code/gone"));
  expect(memory.destinationAnchor()).toMatchObject({ locator: "~/code/blog" });
  expect(memory.noteDestinationOutcome("~/code/blog")).toMatchObject({ provenance: "confirmed" });
});

test("places that are long gone hide none that is there, also where memory can't be written", () => {
  const { memory, ask, home, store } = newMemory();
  const note = (locator: string) => memory.noteDestination({ locator, kind: "repo", labels: ["shop"] });
  note("~/code/shop");
  // The string has four characters, so each tree is noted four times. None of the 20 exists on the
  // disk, yet they have 80 notes against one for the shop.
  for (let tree = 0; tree < 20; tree++) for (const _ of "four") note(`~/trees/shop-${tree}`);
  const found = () => memory.recallDestinations(ask("fix the shop")).map(({ locator }) => locator);
  for (let asked = 0; asked < 10; asked++) found();
  expect(found()).toEqual(["~/code/shop"]);
  renameSync(join(home, "code/shop"), join(home, "code/gone"));
  // Acts as a disk that can't be written. Finding the shop gone mustn't throw then, only give
  // nothing.
  vi.spyOn(store, "together").mockImplementation(() => {
    throw new Error("disk full");
  });
  expect(found()).toEqual([]);
});

test("what was found under a name is found again, until it is gone", () => {
  const { memory, work, home } = newMemory();
  const bindings = memory.locateBindings();
  const path = join(home, "code/shop");
  work("find it", "blog", {
    observations: [{ tool: "locate", args: { path }, cwd: null, ok: true, output: path, at: 0 }],
  });
  expect(bindings.size).toBe(0);
  bindings.set("the store", { path, at: 0 });
  expect([bindings.size, bindings.get("the store")?.path]).toEqual([1, path]);
  // The entry itself isn't touched: `get` has to look whether the path is still there.
  renameSync(path, join(home, "code/gone"));
  expect(bindings.get("the store")).toBeUndefined();
});

test("no secret reaches the disk", () => {
  const { memory, ask, look, folder } = newMemory();
  // Secrets sit in the ask after an equals sign, within a sentence and on the line below a label,
  // in both window titles, and in a line that was read.
  memory.record({
    signature: ask(
      "log in with password=Sesame-9, the token is Krokus77. My API KEY:\nNarzisse55",
      "token=Tulip-77 — Notes",
    ),
    context: { frontApp: "Notion", windowTitle: "Server, password is Hyazinth42" },
    observations: [look("The staging password is Dahlie88 until Friday evening")],
  });
  const stored = ["episodes.jsonl", "bindings.json"].map((name) => readFileSync(join(folder, name), "utf8"));
  // Proves first that something was stored, since empty files would pass the next check too.
  expect(stored.join()).toContain("notion:server");
  // Ignores case, because names are stored in lower case, as the line above shows.
  expect(stored.join()).not.toMatch(/sesame|tulip|krokus|narzisse|dahlie|hyazinth/i);
});
