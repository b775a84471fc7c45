/*
 * Checks which folder turnFolder picks for a prompt, using real folders in a temporary home and a
 * stubbed memory. Each case names a prompt, what is known beforehand and the expected folder
 * relative to home. The stub knows "blog" as the usual place, so "blog" as a result means that the
 * prompt itself moved nothing.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { testTurns } from "../../../testing/turnServices.ts";
import { turnFolder } from "./turnFolder.ts";
import type { MemorySignature, TurnMemory } from "./turnMemory.ts";

/**
 * A thousand paths, just as many as turnFolder keeps. With one more behind them, the first and
 * last 500 stay; between two such logs, a path is dropped.
 */
const log = Array.from({ length: 1000 }, (_, line) => `at /srv/src/${line}.js`).join("\n");

test.each([
  ["a file stands for its project", "In ~/code/semver/ranges/gtr.js fix it", {}, "code/semver"],
  ["so does one that is still to be written", "Write ~/code/semver/docs/new/a.md", {}, "code/semver"],
  ["or written by a detour", "Read ~/notes/../code/semver/a.md", {}, "code/semver"],
  ["a pasted picture is no path", `Show /9j/${"4AAQ/".repeat(30_000)}`, {}, "blog"],
  ["a named folder comes first", "Copy ~/code/semver/a.js to ~/notes", {}, "notes"],
  ["other files move nobody who works elsewhere", "Read ~/notes/log.txt", {}, "blog"],
  ["and else stand for their folder", "Read ~/notes/old/log.txt", { knows: false }, "notes"],
  ["never for the home folder", "Read ~/log.txt", { knows: false }, null],
  ["a file doesn't move a chat that has a folder", "Read ~/code/semver/a.js", { earlier: "shop" }, "shop"],
  ["a folder does", "Go on in ~/notes", { earlier: "shop" }, "notes"],
  ["a folder named behind a pasted log does", `${log}\nFix it in ~/notes`, {}, "notes"],
  ["one in the midst of it doesn't", `${log} ~/notes ${log.replaceAll("src", "lib")}`, {}, "blog"],
  ["a repository is found by its name", "Fix the shop", { named: "shop" }, "shop"],
])("%s", (_, prompt, { earlier, named, knows = true }: Known, expected) => {
  const home = temporaryFolder();
  // Home has a .git as well, so it would pass for a repository if it weren't ruled out.
  for (const folder of [".git", "code/semver/.git", "notes", "blog", "shop"]) {
    mkdirSync(join(home, folder), { recursive: true });
  }
  writeFileSync(join(home, "notes/log.txt"), "");
  // Has no destinationForIntent, as that is asked only when asksMemory is set, which no case does.
  const memory = {
    resolveCwd: () => (knows ? join(home, "blog") : null),
    namedRepository: () => (named ? join(home, named) : null),
  };
  const { services } = testTurns({
    home,
    baseUrl: "",
    memory: { sessions: memory as unknown as TurnMemory },
  });
  const { folder } = turnFolder(services, {
    context: {},
    signature: {} as MemorySignature,
    prompt,
    earlier: earlier && join(home, earlier),
  });
  // An expected null is compared as it is, and not joined to home.
  expect(folder.path).toBe(expected && join(home, expected));
});

/**
 * What is known before the prompt: the chat's earlier folder, a repository that memory finds by
 * name, and whether memory has a usual place, which it does unless knows is false.
 */
interface Known {
  earlier?: string;
  named?: string;
  knows?: boolean;
}
