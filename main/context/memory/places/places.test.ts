/*
 * Checks how places are written down, kept, ranked and recognised in arguments, output and window
 * titles. Most tests hand fixed input to functions that need no store, often as tables with one
 * row for each case. The test of live places writes to a real store in a temporary folder, and its
 * notes build on one another, so their order matters. The ranking tests share one set of handmade
 * records, where a change to one record can shift several expected results.
 */
import { describe, expect, test } from "vitest";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { JsonMemoryStore } from "../store/jsonMemoryStore.ts";
import { describeDestination, rankDestinations, singularWord } from "./destinationRanking.ts";
import {
  type DestinationNote,
  type DestinationRecord,
  getDestination,
  isLiveDestination,
  upsertDestination,
} from "./destinations.ts";
import { isLearnablePath, pathsInArgs, pathsInText } from "./learnablePaths.ts";
import { fromHomeLocator, locatorParent, toHomeLocator } from "./locators.ts";
import { windowTitleTarget } from "./windowTitleTarget.ts";

const newStore = () => new JsonMemoryStore(temporaryFolder());

// Each row holds a path, the home folder and the locator. Drive paths match whatever their case,
// while "/Users/ann2" only shares its first letters with the home folder and so stays whole. An
// empty home changes nothing.
test.each([
  ["C:\\Users\\Ann\\Work", "c:\\users\\ann\\", "~/Work"],
  ["/Users/ann/a/b", "/Users/ann", "~/a/b"],
  ["/Users/ann", "/Users/ann/", "~"],
  ["/Users/ann2/x", "/Users/ann", "/Users/ann2/x"],
  ["/Users/ann", "", "/Users/ann"],
])("%s from %s is %s", (path, home, locator) => {
  expect(toHomeLocator(path, home)).toBe(locator);
});

test("a locator leads back to its path, written as the system writes it", () => {
  expect(fromHomeLocator("~/a/b", "C:\\Users\\Ann")).toBe("C:\\Users\\Ann\\a\\b");
  expect(fromHomeLocator("~/a/b", "/Users/ann/")).toBe("/Users/ann/a/b");
  expect(fromHomeLocator("slack:a/#b", "/Users/ann")).toBe("slack:a/#b");
  // The parent of "~/a" is the home folder and that of "/a" is the root, which tell nothing, so
  // both give null, as does a locator that isn't a path.
  expect(["~/a/b", "~/a", "/a", "slack:a/b"].map(locatorParent)).toEqual(["~/a", null, null, null]);
});

test("a place that was only seen isn't live; once worked in it is, and stays so", () => {
  const store = newStore();
  const note = (fields: Partial<DestinationNote>) =>
    upsertDestination(store, { locator: "~/p", ...fields }, 5);
  const seen = note({ kind: "dir", labels: ["p"] });
  expect(seen).toMatchObject({ confidence: 0, provenance: "observed" });
  expect(isLiveDestination(seen)).toBe(false);
  expect(note({ kind: "repo", provenance: "used" })).toMatchObject({ kind: "repo", confidence: 1 });
  // The weaker note neither turns the repository back into a folder nor takes away "used", yet it
  // still raises the confidence from 1 to 2. Its new label goes to the front, and "p" isn't
  // doubled.
  const again = note({ kind: "dir", labels: ["x", "p"], intent: "fix it" });
  expect(again).toMatchObject({ kind: "repo", provenance: "used", confidence: 2, labels: ["x", "p"] });
  expect(isLiveDestination(again, { now: 6 })).toBe(true);
  // Nine tools are noted but only eight are kept: t8, the last to come, is missing, and the second
  // note of t0 brings its count to 2.
  for (let tool = 0; tool < 9; tool++) note({ tool: `t${tool}` });
  note({ tool: "t0" });
  const tools = getDestination(store, "~/p")?.evidence.tools ?? {};
  expect([Object.keys(tools).length, tools.t0, tools.t8]).toEqual([8, 2, undefined]);
});

describe("ranking", () => {
  // Uses, times and confidence are the same for all records, so only locator, kind and labels can
  // set them apart.
  const place = (
    locator: string,
    kind: DestinationRecord["kind"],
    labels: string[] = [],
  ): DestinationRecord => ({
    key: locator,
    locator,
    kind,
    labels,
    provenance: "used",
    evidence: { uses: 1, lastUsed: 0, tools: {}, intents: [] },
    confidence: 1,
    created: 0,
    updated: 0,
  });
  const code = place("~/code", "dir");
  const records = [
    code,
    place("~/code/shop", "repo", ["shop"]),
    place("~/code/blog", "repo", ["blog"]),
    place("~/code/blog/trees/fix", "repo", ["fix", "worktree"]),
    place("~/notes", "dir", ["notes"]),
    place("slack:acme/#deploys", "target", ["#deploys", "Acme", "slack"]),
  ];
  // Plural keywords find singular labels, and words for a kind find places of that kind. "repos"
  // also brings up "~/code", after the repositories it holds.
  test.each([
    [["shops"], ["~/code/shop"]],
    [["repos"], ["~/code/blog", "~/code/blog/trees/fix", "~/code/shop", "~/code"]],
    [["folder"], ["~/code", "~/notes"]],
    [["canvas"], ["slack:acme/#deploys"]],
    [["weather"], []],
  ])("%j finds %j", (keywords, expected) => {
    expect(rankDestinations(records, keywords).map(({ locator }) => locator)).toEqual(expected);
  });

  test("each place is told by what it is", () => {
    // A description depends on the other records: "~/code" counts shop and blog as its
    // repositories, while the worktree is told under blog.
    expect(records.map((record) => describeDestination(record, records))).toEqual([
      "directory; contains 2 of your git repos",
      "git repo",
      "git repo; 1 worktree known under it",
      "git worktree",
      "directory",
      "slack target",
    ]);
    expect(["matches", "boxes", "repos", "class"].map(singularWord)).toEqual([
      "match",
      "box",
      "repo",
      "class",
    ]);
  });
});

test("paths are found in arguments and in output", () => {
  const args = {
    path: "~/a.txt,",
    list: [{ deep: "/b/c" }],
    text: "not /a/path",
    a: { b: { c: { d: { e: "/f" } } } },
  };
  // The comma after "~/a.txt" is dropped. A text counts only if it starts as a path, so "not
  // /a/path" gives nothing, and "/f" sits in an object at depth 4, which is no longer opened.
  expect(pathsInArgs(args)).toEqual(["~/a.txt", "/b/c"]);
  // In the address, no slash follows a space, quote or other opening sign, so no part of it is
  // taken. The second "/a/b.txt" is the same path once its full stop is gone.
  expect(pathsInText('see "/a/b.txt", (~/c) http://x/y and x=C:\\d. /a/b.txt')).toEqual([
    "/a/b.txt",
    "~/c",
    "C:\\d",
  ]);
});

// An absolute path needs two parts, and "C:" counts as one, so "C:/work" passes where "/data"
// fails. "~" has no part left once the home sign is taken off.
test.each([
  ["~/notes", true],
  ["/srv/www", true],
  ["C:/work", true],
  ["~", false],
  ["/data", false],
  ["/tmp/x/y", false],
  ["~/Library/x", false],
  ["~/p/node_modules/x", false],
  ["slack:a/b", false],
])("%s is worth remembering: %s", (locator, expected) => {
  expect(isLearnablePath(locator)).toBe(expected);
});

test.each([
  ["Google Chrome", "Q3 Plan - Google Sheets - Google Chrome", "gsheets:q3-plan", ["Q3 Plan", "gsheets"]],
  [
    "",
    "Roadmap - Eng Space - Confluence",
    "confluence:eng-space/roadmap",
    ["Roadmap", "Eng Space", "confluence"],
  ],
  ["Slack", "(3) #deploys - Acme", "slack:acme/#deploys", ["#deploys", "Acme", "slack"]],
  ["Slack", "Ann - Acme", undefined, undefined],
  ["", "Inbox - Notion", undefined, undefined],
  ["Code", "main.ts - shop", undefined, undefined],
  ["Notion", "~/notes", undefined, undefined],
])("%s: %s", (app, title, locator, labels) => {
  const target = windowTitleTarget(app, title);
  // Without a target both values are undefined, which is what the last rows expect.
  expect([target?.locator, target?.labels]).toEqual([locator, labels]);
});
