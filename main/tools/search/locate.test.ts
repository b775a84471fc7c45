/*
 * Runs the locate tool on real files in a temporary folder, with their ages set by hand. The tests
 * cover how a winner is chosen and explained, when a remembered target is used or passed over, how
 * close candidates are listed, and what happens when the walk ends early or no folder is known.
 * They share the folder, and only its `docs` part is removed before each test, so files have to be
 * added below `docs`.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import type { LocateBinding } from "../../../common/tools/services.ts";
import { newWalkLimit, walkFiles } from "../files/fileWalk.ts";
import { createLocateTool } from "./locate.ts";

const folder = mkdtempSync(join(tmpdir(), "locate-"));
afterAll(() => rmSync(folder, { recursive: true }));
// Without `force` this would throw before the first test, when there is no `docs` yet.
beforeEach(() => rmSync(join(folder, "docs"), { recursive: true, force: true }));

/** `hours` before now. */
function addFile(rel: string, hours: number): string {
  const path = join(folder, rel);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "");
  // File times are set in seconds, while `Date.now()` gives milliseconds. An age of 5 hours is
  // 18,000 seconds back.
  const changed = Date.now() / 1000 - hours * 3600;
  // Has to follow the write, which sets the time to now.
  utimesSync(path, changed, changed);
  return path;
}

const context = { defaultCwd: folder };

test("a clear winner is found, and remembered while it exists and is asked for there", async () => {
  const bindings = new Map<string, LocateBinding>();
  // The fixed clock lets the whole binding be compared below, with 7 as its `at`.
  const tool = createLocateTool({ bindings, now: () => 7 });
  // The capital and the double space show up in the messages, but the binding is kept under `our
  // new deck`.
  const run = (args: object = {}) => tool.run({ reference: "Our  new deck", ...args }, context);
  const path = addFile("docs/new/deck.pptx", 5);
  // Has `deck` in its path but not `new`, which makes it the runner-up with a score of 3.
  const old = addFile("docs/old/Deck 2019.pptx", 5000);
  addFile("docs/todo.txt", 0);
  const first = await run();
  expect(first).toMatchObject({
    resolved: path,
    fromBinding: false,
    candidates: [{ score: 5 }, { score: 3 }],
  });
  expect(first.output).toBe(
    `found ${path}\nbecause matches 2/2 keywords and is a .pptx (the requested kind).`,
  );
  const again = await run();
  expect(again).toMatchObject({ resolved: path, fromBinding: true });
  expect(tool.render?.(again)).toContain(
    `found ${path}\nbecause it is the remembered target for "Our  new deck" (re-verified).`,
  );
  // The remembered file lies outside this scope and is passed over. The winner found here doesn't
  // replace it, as the check of the map shows.
  expect(await run({ scope: "docs/old" })).toMatchObject({ resolved: old, fromBinding: false });
  expect([...bindings]).toEqual([["our new deck", { path, at: 7 }]]);
  // With the file gone the binding no longer holds, and the search falls back to the older deck.
  rmSync(path);
  expect(await run()).toMatchObject({ resolved: old, fromBinding: false });
});

test("the latest one is looked for each time", async () => {
  const november = addFile("docs/november deck.pptx", 500);
  const bindings = new Map<string, LocateBinding>();
  const tool = createLocateTool({ bindings });
  const latest = async () => (await tool.run({ reference: "the latest deck" }, context)).output;
  expect(await latest()).toMatch(`found ${november}\n`);
  const december = addFile("docs/december deck.pptx", 5);
  expect(await latest()).toBe(
    `found ${december}\nbecause matches 1/1 keyword and is a .pptx (the requested kind) and is the most recently modified.`,
  );
  // Even a binding put in by hand mustn't win here, or the older deck would come back as the
  // latest.
  bindings.set("the latest deck", { path: november, at: 1 });
  expect(await latest()).toMatch(`found ${december}\n`);
});

test("close ones are listed to choose from", async () => {
  addFile("docs/Q3 report.pdf", 3);
  addFile("docs/q3-report-b.md", 2);
  // Written in the decomposed form, where `Ü` takes two characters. The reference below uses the
  // composed one, so the two match only if such forms are treated alike.
  addFile("docs/Übersicht.txt".normalize("NFD"), 2);
  const tool = createLocateTool();
  const result = await tool.run({ reference: "the Q3 report" }, context);
  expect(result).toMatchObject({ ambiguous: true, resolved: null });
  // Both match equally well, and the file changed 2 hours ago stands before the one changed 3
  // hours ago.
  expect(result.output).toBe(
    [
      '"the Q3 report" is ambiguous — 2 close candidates, pick one:',
      `  1. ${folder}/docs/q3-report-b.md — matches 2/2 keywords and is a .md (the requested kind)`,
      `  2. ${folder}/docs/Q3 report.pdf — matches 2/2 keywords and is a .pdf (the requested kind)`,
    ].join("\n"),
  );
  // Leaves out the first letter, whose form in the path may differ from the one typed here.
  expect((await tool.run({ reference: "übersicht" }, context)).resolved).toMatch(/bersicht\.txt$/);
  expect((await tool.run({ reference: "the latest" }, context)).output).toBe(
    `nothing under ${folder} matches "the latest"`,
  );
});

test("a search that ended early says so and remembers nothing", async () => {
  addFile("docs/a-deck.key", 1);
  addFile("docs/b.txt", 1);
  const bindings = new Map<string, LocateBinding>();
  const walk: typeof walkFiles = (root, options) => {
    // Changes the given limit in place. With a copy, the tool wouldn't see in its own limit that
    // the walk was cut short.
    const limit = Object.assign(options?.limit ?? newWalkLimit(), { cap: 1 });
    return walkFiles(root, { ...options, limit });
  };
  const tool = createLocateTool({ walk, bindings });
  const result = await tool.run({ reference: "txt deck a b" }, context);
  expect(result).toMatchObject({ incomplete: true, exitCode: 0 });
  expect(tool.render?.(result)).toMatch(
    /^\[locate "txt deck a b" \(INCOMPLETE — .*\)\]\n\[INCOMPLETE\] This walk .* examined/,
  );
  // A file that wasn't examined might have been the better match, so the winner isn't kept.
  expect(bindings.size).toBe(0);
});

test("without a folder there is nothing to search", async () => {
  const tool = createLocateTool();
  // The async wrapper turns an error thrown right away into a rejection, so the check holds for
  // both ways of failing.
  await expect(async () => tool.run({ reference: "deck" }, {})).rejects.toThrow(
    "there is no working directory",
  );
  // A blank reference is refused before the missing folder matters, so this one answers instead of
  // throwing.
  expect((await tool.run({ reference: " " }, {})).output).toBe("error: reference is required");
  expect(tool.capabilityUse?.({ reference: "a" }, context).destinations).toEqual([folder]);
  expect(tool.classify?.({ scope: "/etc" }, { root: folder, cwd: folder })).toMatchObject({ tier: "prompt" });
});
