/*
 * Runs the grep and glob tools and the folder walk against real files in a temporary folder. Each
 * test gets a fresh folder, fills it with `make`, and compares the output and notices with what
 * those files should give. The tools are created once and reused, so a search that leaves
 * something behind can show up in a later one. The helpers read `folder` when called, so they work
 * only inside a test, and the tables hold relative paths because they are built before any folder
 * exists.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, test, vi } from "vitest";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import {
  displayPath,
  newWalkLimit,
  walkCapLabel,
  walkCapNotice,
  walkDirectories,
  walkFiles,
} from "../files/fileWalk.ts";
import { createGlobTool, globToRegExp } from "./glob.ts";
import { createGrepTool, needsLineEnding } from "./grep.ts";

const [grep, glob] = [createGrepTool(), createGlobTool()];
/**
 * Set before each test, and still undefined while the tables of cases are being built.
 */
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-search-"));
});
afterEach(() => {
  // A changed home folder must not reach the next test.
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** Makes files with their folders. */
function make(files: Record<string, string | Buffer>): void {
  for (const [name, content] of Object.entries(files)) {
    // `recursive` also accepts a folder that is already there, so several files can share one.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
}

/**
 * `more` is spread last, so it can add a signal or a scratch folder, or replace the working
 * folder.
 */
async function grepping(args: ToolArguments, more = {}) {
  const result = await grep.run(args, { defaultCwd: folder, ...more });
  return { result, shown: grep.render?.(result) ?? "" };
}

describe("grep", () => {
  // The nested repeats can split a run of letters in very many ways. "aaa" matches at once, but 60
  // letters followed by "!" make the engine try about 2^59 splits before it can fail.
  const endless = { pattern: "^(a+)+$" };
  const hostile = `${"a".repeat(60)}!`;

  it.each<[string, ToolArguments, string[]]>([
    ["plain text", { pattern: "a.b" }, ["a/one.txt:1: a.b()", "two.txt:2: axb"]],
    ["escaped text", { pattern: "a\\.b\\(\\)" }, ["a/one.txt:1: a.b()"]],
    ["any case", { pattern: "WORD$", ignore_case: true }, ["a/one.txt:2: last word", "two.txt:1: word"]],
    ["the end of lines with CRLF", { pattern: "word$" }, ["a/one.txt:2: last word", "two.txt:1: word"]],
    ["a folder", { pattern: "word", path: "a/" }, ["a/one.txt:2: last word"]],
    ["one file", { pattern: "word", path: "two.txt" }, ["two.txt:1: word"]],
    ["another class of characters", { pattern: "x[^\\n]" }, ["two.txt:2: axb"]],
    ["nothing", { pattern: "none" }, ["(no matches)"]],
  ])("finds %s", async (_, args, lines) => {
    // The first file ends its lines with CRLF and the second with LF, so `word$` has to work for
    // both. The file in `node_modules` would match several rows, yet none expects it.
    make({ "a/one.txt": "a.b()\r\nlast word\r\n", "two.txt": "word\naxb", "node_modules/x.txt": "a.b word" });
    const { result } = await grepping(args);
    // Sorted first, so the test doesn't depend on which file is finished first.
    expect(result.output.split("\n").sort()).toEqual(lines);
  });

  it.each(["", "work/link"])(
    "leaves out what the home folder hides, unless it is named: %j",
    async (home) => {
      // Makes the `work` folder, which has to exist before a link can be put in it.
      make({ "work/a.txt": "" });
      // The link leads back to the test folder. In the second case home is given through it, so
      // the same folder must be recognised under another path. "junction" matters only on Windows.
      symlinkSync(folder, join(folder, "work/link"), "junction");
      vi.stubEnv("HOME", join(folder, home));
      // Node reads the home folder from `HOME` on POSIX systems and from `USERPROFILE` on Windows.
      vi.stubEnv("USERPROFILE", join(folder, home));
      make({ ".tool/a.txt": "key", "work/.ci/b.txt": "key" });
      const { result } = await grepping({ pattern: "key" });
      // `.tool` lies directly in home and is left out, while `.ci` is hidden too but lies one
      // folder deeper and is searched.
      expect(result.output).toBe("work/.ci/b.txt:1: key");
      expect(result.notices).toContain("hidden in the home folder");
      expect((await grepping({ pattern: "key", path: ".tool" })).result.output).toBe(".tool/a.txt:1: key");
    },
  );

  it("tells what it left out, and searches a credential file that is named", async () => {
    // One file for each reason to skip, plus one match. `large.txt` has 6 × 200,000 = 1,200,000
    // bytes, just over the 1,048,576 of 1 MiB.
    make({
      ".env": "key=1",
      "a.txt": `key=${"x".repeat(600)}`,
      "b.bin": "key=\0",
      "c.bin": "\0",
      "large.txt": "key=1\n".repeat(200_000),
    });
    const { result, shown } = await grepping({ pattern: "key=" });
    // `skipped` counts only the credential file. The large and binary files appear in the notices
    // instead.
    expect(result).toMatchObject({ count: 1, skipped: 1, truncated: false, incomplete: false });
    // A shown line is cut at 500 characters: the 4 of "key=" and 496 of the x's, then the
    // ellipsis.
    expect(result.output).toBe(`a.txt:1: key=${"x".repeat(496)}…`);
    expect(shown.split("\n").slice(0, 4)).toEqual([
      "[grep /key=/ (1 matches)]",
      "(skipped 1 credential file; read one by name to be asked for approval)",
      "(did not search 1 file over 1 MiB and 2 binary files; a match inside them would not appear below)",
      '(one over 1 MiB is searched when it is named as `path`: "large.txt")',
    ]);
    // Naming the file lifts the exclusion that applied to it during the walk.
    expect((await grepping({ pattern: "key=", path: ".env" })).result.output).toBe(".env:1: key=1");
  });

  // Mixes CRLF, LF and a lone CR with empty lines, a tab, a no-break space and an escape
  // character, so that `\s`, `^` and `$` have many chances to reach over a line ending.
  const mixed = "foo bar\r\nbar foo\n\n# a\tb\rfoo\u00a0\r\n\r\n -]^ end\r\n\x1b[1m \u2014 a\r\n";
  it.each([
    ...[
      "foo\\s*bar",
      "foo(?!\\s*bar)",
      "foo(?![^])",
      "[^o]bar",
      "[\\s,]+b",
      "o\\W*$",
      "\\D+end",
      "^\\s",
      "[\\]^-]",
    ],
    ...[
      "(?<=\\s)end",
      "a.b|\\bend\\b",
      "^$",
      "^\\s*$",
      "^(?!#)",
      "\\B",
      "\\u2014",
      "\\u00a0",
      "\\x1b\\[",
      "(o)\\1",
    ],
  ])("finds the lines that /%s/ matches by themselves", async (pattern) => {
    make({ "a.txt": mixed });
    const { result } = await grepping({ pattern, path: "a.txt" });
    // The text ends with a line ending, so the split leaves an empty piece that is not a line.
    const lines = mixed.split(/\r\n|\n|\r/).slice(0, -1);
    const matching = lines.flatMap((line, at) =>
      new RegExp(pattern).test(line) ? [`a.txt:${at + 1}: ${line}`] : [],
    );
    // Guards the table itself: a pattern that matches no line would prove nothing about line
    // endings.
    expect(matching).not.toEqual([]);
    expect(result.output).toBe(matching.join("\n"));
  });

  it("finds the beginning of the first line behind a byte-order mark", async () => {
    make({ "a.csv": "\ufeffMonth;Sales\nMay;1\n" });
    // The mark stands before the "M", so `^M` matches only if it is not taken as part of the line.
    expect((await grepping({ pattern: "^M\\w+;S" })).result.matches).toMatchObject([{ line: 1 }]);
  });

  it("searches a file of any size that is named, piece by piece", async () => {
    // Lines of changing length keep the ends of pieces from falling at regular places.
    const lines = Array.from({ length: 70_000 }, (_, number) => `${number} ${"x".repeat(number % 100)}`);
    // Longer than a piece, with what could pass for the beginning of a line in its middle.
    lines[30_000] = `${"y".repeat(1_200_000)}key ${"z".repeat(1_200_000)}`;
    // Indexes count from 0 and reported lines from 1, hence 1, 20,001 and 70,000 below.
    for (const at of [0, 20_000, 69_999]) lines[at] = "key here";
    lines[60_000] = hostile;
    make({ "a.log": lines.join("\r\n") });
    const linesOf = async (pattern: string) => {
      const { result } = await grepping({ pattern, path: "a.log" });
      return { notices: result.notices, found: result.output.match(/(?<=^a\.log:)\d+/gm)?.map(Number) };
    };
    expect(await linesOf("^key")).toEqual({ notices: "", found: [1, 20_001, 70_000] });
    expect((await linesOf("key")).found).toEqual([1, 20_001, 30_001, 70_000]);
    // The first alternative gets stuck on the hostile line, the second finds the keys. Only the
    // part with that line is given up, and the matches elsewhere still arrive.
    const slow = await linesOf("^(a+)+$|^key");
    expect(slow.found).toEqual([1, 20_001, 70_000]);
    expect(slow.notices).toMatch(
      /^\[INCOMPLETE\] This search took too long in 1 part, which had to be given up\. /,
    );
  });

  it.each([
    [201, "201"],
    [5001, "5000+"],
  ])("shows 200 of %i matches and saves the rest", async (count, saved) => {
    // The last match is in a second file, so the total has to be counted across files.
    make({ "a.txt": "x\n".repeat(count - 1), "b/c.txt": "x" });
    const { result, shown } = await grepping({ pattern: "x" }, { workspaceDir: join(folder, "scratch") });
    expect(result.matches).toHaveLength(200);
    const [head, notice = ""] = shown.split("\n");
    expect(head).toBe("[grep /x/ (first 200 matches)]");
    expect(notice).toContain(`all ${saved} are saved at ${folder}/scratch/grep-`);
    // The path is taken from the notice, which shows that the place named there can really be
    // read.
    const spilled = readFileSync(/saved at (\S+)/.exec(notice)?.[1] ?? "", "utf8").split("\n");
    // At most 5,000 matches are saved, which is why 5,001 is announced as "5000+".
    expect(spilled).toHaveLength(Math.min(count, 5000));
    // Without a scratch folder nothing is saved, and the notice says only that more exists.
    expect((await grepping({ pattern: "x" })).result.notices).toBe(
      "(stopped at the first 200 matches; more matches exist)",
    );
  });

  it.each<[ToolArguments, RegExp]>([
    [{ pattern: "(" }, /^error: invalid regular expression: /],
    [{ pattern: "a\\nb" }, /^error: the pattern needs a line ending to match, /],
    [{ pattern: "a", path: "none" }, /^error: ENOENT/],
  ])("refuses %o", async (args, problem) => {
    // A refusal arrives as a result with an exit code, not as a rejected promise.
    expect((await grepping(args)).result).toMatchObject({
      exitCode: 1,
      error: true,
      output: expect.stringMatching(problem),
    });
  });

  it("gives up files in which a pattern takes without end, and finds what is in others", async () => {
    make({ "a.txt": "aaa", "b.txt": hostile, "c.txt": "a" });
    const { result } = await grepping(endless);
    expect(result.output.split("\n").sort()).toEqual(["a.txt:1: aaa", "c.txt:1: a"]);
    expect(result.notices).toMatch(
      /^\[INCOMPLETE\] This search took too long in 1 file, which had to be given up\. /,
    );
  });

  it("ends such a search when the user stops it", async () => {
    make({ "a.txt": hostile });
    const stop = new AbortController();
    const search = grepping(endless, { signal: stop.signal });
    // Half a second lets the thread get into the endless match, so the stop has to interrupt
    // running work.
    setTimeout(() => stop.abort(), 500);
    const { result } = await search;
    // A stopped search is incomplete, not failed: the exit code stays 0 and the notice carries the
    // warning.
    expect(result).toMatchObject({ exitCode: 0, output: "(no matches)" });
    expect(result.notices).toMatch(/^\[INCOMPLETE\] The user stopped this search /);
    // The next search has a thread that isn't at it still.
    expect((await grepping({ pattern: "!" })).result.count).toBe(1);
  });
});

test.each([
  ["a\\nb", true],
  ["a\\\\nb", false],
  ["a\nb", true],
  ["[^\\r\\n]+", false],
  ["[\\]\\n]", false],
  ["[a]\\r", true],
  ["a\\", false],
])("needsLineEnding(%j): %s", (pattern, expected) => expect(needsLineEnding(pattern)).toBe(expected));

test.each([
  ["**/*.md", "a.md b/c/d/e/f/g.md", "a.mdx"],
  ["*.md", "a.md", "b/a.md"],
  ["{a,b.c}.md", "a.md b.c.md", "c.md bxc.md"],
  ["src/**", "src/a src/b/c", "src lib/src/a"],
  ["a?[1].ts", "ab[1].ts a😀[1].ts", "a/[1].ts ab1.ts"],
  ["{a.md", "{a.md", "a.md"],
])("glob %s", (pattern, matching, others) => {
  // Filtering leaves the paths that behaved wrongly, so a failure names them. The rows show that
  // `?` takes an emoji as one character, that brackets are literal, and that an unclosed brace
  // stands for itself.
  const matches = (path: string) => globToRegExp(pattern).test(path);
  expect(matching.split(" ").filter((path) => !matches(path))).toEqual([]);
  expect(others.split(" ").filter(matches)).toEqual([]);
});

test("glob gives sorted paths, the first 500 of them", async () => {
  // One file more than the list shows, to reach the cut at 500 while `count` still gives 501.
  make(Object.fromEntries(Array.from({ length: 501 }, (_, number) => [`a/${number}.md`, ""])));
  make({ "a/b/x.ts": "", ".env": "" });
  const result = await glob.run({ pattern: "**/*.md", path: "./a" }, { defaultCwd: folder });
  expect(result).toMatchObject({ count: 501, truncated: true, incomplete: false });
  // Paths sort as text, so 10 comes before 2, and they keep the `./a` with which the folder was
  // given.
  expect(result.output).toMatch(/^\.\/a\/0\.md\n\.\/a\/1\.md\n\.\/a\/10\.md\n/);
  expect(glob.render?.(result)).toMatch(/^\[glob \*\*\/\*\.md \(first 500 of 501\)\]\n\(everything/);
  const few = await glob.run({ pattern: "{.env,b}" }, { defaultCwd: folder });
  // Glob lists the credential file, since it gives only names and no content.
  expect(glob.render?.(few)).toMatch(/^\[glob \{\.env,b\} \(1\)\]\n.*\n\.env$/);
  const failed = await glob.run({ pattern: "*", path: ".env" }, { defaultCwd: folder });
  expect(failed.output).toBe(`error: not a directory: ${folder}/.env`);
});

test("both searches name the folders of built files that they left out", async () => {
  // `node_modules` holds a `dist` as well, but it goes unmentioned because the walk never enters
  // the folder above it.
  make({ "a/dist/x.js": "word", "build/x.js": "word", "node_modules/b/dist/x.js": "word", "a/x.ts": "" });
  for (const [tool, pattern] of [
    [grep, "word"],
    [glob, "**/*.js"],
  ] as const) {
    const result = await tool.run({ pattern, path: "./" }, { defaultCwd: folder });
    expect(tool.render?.(result)).toMatch(
      /\n\(did not look into "build", "a\/dist"; pass one as `path` to search it\)\n/,
    );
    // Once named, the built folder is searched like any other, and no notice remains.
    const inside = await tool.run({ pattern, path: "a/dist" }, { defaultCwd: folder });
    expect(inside).toMatchObject({ output: expect.stringMatching(/^a\/dist\/x\.js/), notices: "" });
  }
});

test.each<[unknown, string | RegExp]>([
  ["*/*.jpg", "a/IMG.JPG\na/img.jpg"],
  ["*/*.JPG", "a/IMG.JPG"],
  ["./a/*.ts", "a/b.ts"],
  [{ name: "*" }, "error: invalid glob: the pattern must be a text"],
  ["/work/a/*", /^error: invalid glob: .*Name the directory/],
  ["../a/*", /^error: invalid glob: .*Name the directory/],
  ["~/a/*", /^error: invalid glob: .*Name the directory/],
  ["", "error: invalid glob: the pattern is empty"],
])("glob understands or refuses %j", async (pattern, output) => {
  // Needs a file system that tells case apart, otherwise the two images are one file. A lower-case
  // ending in the pattern finds both, an upper-case one only `IMG.JPG`.
  make({ "a/b.ts": "", "a/IMG.JPG": "", "a/img.jpg": "" });
  const result = await glob.run({ pattern }, { defaultCwd: folder });
  expect(result.output).toMatch(output);
});

describe("a walk", () => {
  // The default is created anew for each call, because a walk changes the limit it is given.
  async function pathsOf(limit = newWalkLimit()) {
    const found: string[] = [];
    for await (const { rel } of walkFiles(folder, { limit })) found.push(rel);
    return found;
  }

  it("goes deep first, follows no links and skips what tools have built", async () => {
    make({ "a/1": "", "a/b/2": "", "c/3": "", "dist/4": "", "a/.git/5": "", top: "" });
    // Following this link would lead back to the start without end. The other one points to a
    // file, and it must be left out too.
    symlinkSync(folder, join(folder, "a/loop"));
    symlinkSync(join(folder, "top"), join(folder, "linked"));
    expect(await pathsOf()).toEqual(expect.arrayContaining(["top", "c/3", "a/1", "a/b/2"]));
    // The check before allows extra paths, so the length rules out the links, `dist` and `.git`.
    expect(await pathsOf()).toHaveLength(4);
  });

  it("says that it was too short only when there was more", async () => {
    make({ "1": "", "2": "", "a/3": "" });
    const [whole, short] = [newWalkLimit(3), newWalkLimit(2)];
    // Entries are evaluated from left to right, so `capped` is read after its walk has ended.
    // Three files under a limit of 3 are complete, while under a limit of 2 one is left over.
    expect([(await pathsOf(whole)).length, whole.capped]).toEqual([3, false]);
    expect([(await pathsOf(short)).length, short.capped]).toEqual([2, true]);
    expect(walkCapNotice(whole) + walkCapLabel(whole)).toBe("");
    expect(walkCapNotice(short, "examined")).toMatch(
      /This walk stopped at its limit of 2 files .* never examined\./,
    );
  });

  it("visits folders as far as it is told", async () => {
    make({ "a/b/c/1": "", ".hidden/2": "", "no/d/3": "" });
    // Exactly as many as the folders visited, so reaching the limit with nothing left must not
    // count as capped.
    const limit = newWalkLimit(4);
    const visited: string[] = [];
    for await (const { abs, depth } of walkDirectories(folder, {
      limit,
      maxDepth: 2,
      skipHidden: true,
      // Decides about going inside, not about the visit: `no` is listed, but `no/d` is not.
      descend: ({ abs }) => !abs.endsWith("no"),
    })) {
      visited.push(`${depth}${abs.slice(folder.length)}`);
    }
    // The digit is the depth, with the start at 0. `c` would be at depth 3, beyond the maximum of
    // 2, and `.hidden` is skipped.
    expect(visited.sort()).toEqual(["0", "1/a", "1/no", "2/a/b"]);
    expect(limit.capped).toBe(false);
  });
});

test.each([
  [undefined, "a/b", "a/b"],
  ["./", "", "."],
  [" src// ", "a", "src/a"],
  ["a.txt", "", "a.txt"],
])("displayPath(%j, %j)", (given, rel, shown) => expect(displayPath(given, rel)).toBe(shown));
