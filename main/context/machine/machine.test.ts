/*
 * Checks the two ways of learning about the machine: the stored scan of what is installed, and the
 * search for repositories. The scan tests store a record and load it at a chosen time, to see
 * whether it is reused or made anew. The repository tests build folder trees in a temporary home
 * and look at what the search finds, when it calls itself partial, and what is then put into
 * memory.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { MachineShape } from "../../../common/settings/machineShape.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { CrossSessionMemory } from "../memory/crossSessionMemory.ts";
import { JsonMemoryStore } from "../memory/store/jsonMemoryStore.ts";
import { discoverRepos, seedRepoDestinations } from "./repoDiscovery.ts";
import { loadOrRefreshScan, writeSystemScan } from "./systemScan.ts";

const dayMs = 86_400_000;
const found: MachineShape = { tools: ["git"], apps: [], frontier: [], shape: "general" };

// Six days is under the limit of a week, and seven is already stale. A negative age means the
// record was made later than now. The last two are of age 0, so it is their content alone that
// gets them rejected.
test.each([
  ["six days old", () => found, 6, "old"],
  ["a week old", () => found, 7, "new"],
  ["of a time to come", () => found, -1, "new"],
  ["of an unknown shape", () => ({ ...found, shape: "designer" as "general" }), 0, "new"],
  ["with a number for a tool", () => ({ ...found, tools: [1] as unknown as string[] }), 0, "new"],
])("a scan %s", (_, stored, days, expected) => {
  const path = join(temporaryFolder(), "deep/system-scan.json");
  writeSystemScan(path, stored(), { now: 0 });
  // The fresh scan is recognised by its one app; the stored one has none and reads as "old" below.
  const scan = () => ({ ...found, apps: ["new"] });
  const { scan: loaded } = loadOrRefreshScan(path, { now: days * dayMs, scan });
  expect(loaded.apps[0] ?? "old").toBe(expected);
});

test("a scan that can't be stored is used", () => {
  const folder = temporaryFolder();
  // A plain file stands where the path needs a folder, so writing throws.
  writeFileSync(join(folder, "file"), "");
  expect(loadOrRefreshScan(join(folder, "file/scan.json"), { now: 5, scan: () => found })).toEqual({
    scan: found,
    scannedAt: 5,
  });
});

function homeWith(...folders: string[]): string {
  const home = temporaryFolder();
  for (const folder of folders) mkdirSync(join(home, folder), { recursive: true });
  return home;
}

test("repositories are found where projects are kept, but not in each other, too deep or hidden", async () => {
  // Below "code", "deep" lies at depth 3, the default limit, and "deeper" at 4. The library lies
  // inside the shop repository, and "music" is not among the folders searched.
  const home = homeWith(
    "code/shop/.git",
    "code/shop/vendor/lib/.git",
    "code/a/b/deep/.git",
    "code/a/b/c/deeper/.git",
    "code/.old/x/.git",
    "dev/fix",
    "music/.git",
  );
  // In a linked worktree .git is a file, which is what earns the label "worktree".
  writeFileSync(join(home, "dev/fix/.git"), "gitdir: x");
  const { repos, partial } = await discoverRepos({ home });
  expect(repos.map(({ locator, labels }) => [locator, ...labels]).sort()).toEqual([
    ["~/code/a/b/deep", "deep"],
    ["~/code/shop", "shop"],
    ["~/dev/fix", "fix", "worktree"],
  ]);
  expect(partial).toBe(false);
  // Either limit ends the search early, and what was found by then is still returned.
  expect(await discoverRepos({ home, maxRepos: 1 })).toMatchObject({ repos: [{}], partial: true });
  expect((await discoverRepos({ home, maxDirs: 2 })).partial).toBe(true);
});

test("new repositories are remembered once, with the folder that holds several", async () => {
  const home = homeWith("code/shop/.git", "code/blog/.git");
  const memory = new CrossSessionMemory({ store: new JsonMemoryStore(join(home, ".m")), home });
  // Both repositories lie in "code", which makes it the one root. The second run finds the same
  // two, knows them and adds nothing.
  expect(await seedRepoDestinations({ memory, home })).toEqual({ repos: 2, roots: 1, incomplete: false });
  expect(await seedRepoDestinations({ memory, home })).toEqual({ repos: 0, roots: 0, incomplete: false });
  expect(memory.destination("~/code")).toMatchObject({ kind: "dir", confidence: 0 });
});
