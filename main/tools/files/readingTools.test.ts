/*
 * Runs the reading, listing and searching tools on real files in a temporary folder, which is made
 * before each test and removed after it. Most tests of `read_file` look at both the result and its
 * rendered form, since the model is shown the latter. Later tests check sizes in words, the order
 * of a listing, how careful each tool is with a place, and what happens without a folder or after
 * a stop.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, test } from "vitest";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { createGlobTool } from "../search/glob.ts";
import { createGrepTool } from "../search/grep.ts";
import { callPlace } from "./callFolder.ts";
import { createListDirTool } from "./listDir.ts";
import { createReadFileTool } from "./readFile.ts";
import { formatBytes } from "./readVerdict.ts";

const [read, list, grep, glob] = [
  createReadFileTool(),
  createListDirTool(),
  createGrepTool(),
  createGlobTool(),
];
/**
 * The cap of `read_file` in bytes, written out here, so that a change of `maxBytes` there must be
 * made here too.
 */
const cap = 262_144;
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-reading-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

describe("read_file", () => {
  // Reads the whole file by a relative name, and gives both the raw result and what `render` makes
  // of it.
  async function reading(content: string | Buffer, name = "a.txt") {
    writeFileSync(join(folder, name), content);
    const result = await read.run({ path: name }, { defaultCwd: folder });
    return { result, shown: read.render?.(result) ?? "" };
  }

  it("gives a file of the most that is read as it is", async () => {
    // "é" takes two bytes in UTF-8, so 131,072 of them fill the cap to the byte and nothing is
    // cut.
    const content = `${"é".repeat(cap / 2 - 1)}é`;
    const { result, shown } = await reading(content);
    expect(result).toMatchObject({ exitCode: 0, bytes: cap, truncated: false });
    // Compared outside `expect`, so a failure prints no quarter of a megabyte of text.
    expect(result.output === content).toBe(true);
    expect(shown.slice(0, shown.indexOf("\n"))).toBe(`[read ${folder}/a.txt]`);
    expect((await reading("")).shown).toBe(`[read ${folder}/a.txt]\n(empty file)`);
  });

  it("ends a longer file with a whole line, and tells where the rest begins", async () => {
    // In Latin-1 each letter takes more room as text than it did in the file.
    const line = Buffer.from("caf\u00e9 \u00e9t\u00e9\n", "latin1");
    const content = Buffer.concat(Array(30_000).fill(line));
    const { result, shown } = await reading(content);
    // A line has 9 bytes and 29,127 of them fit, which makes 262,143 bytes: the last byte under
    // the cap is dropped, as it begins another line. The file has 270,000 bytes, hence 264 KiB and
    // 97%.
    const readBytes = Math.floor(cap / line.length) * line.length;
    expect(result.verdict).toEqual({ bytes: content.length, readBytes, truncated: true, wholeLines: true });
    expect(result.shownLines?.last).toBe(readBytes / line.length);
    expect(result.output.endsWith("\n")).toBe(true);
    const [head, notice] = shown.split("\n");
    expect(head).toBe(
      `[read ${folder}/a.txt — INCOMPLETE — read only the first 256 KiB of 264 KiB (97%); the rest was NOT read and this is NOT the end of the file; results are PARTIAL, do not report them as a complete answer]`,
    );
    expect(notice).toMatch(/^\[INCOMPLETE\] This read returned the first 256 KiB of a 264 KiB file \(97%\);/);
    const next = readBytes / line.length + 1;
    expect(notice).toContain(
      `The rest is still on disk at ${folder}/a.txt; go on with \`first_line\` ${next} `,
    );
  });

  // The first file is one byte over the cap and has no line feed to cut at, so it ends mid-line.
  // In the second the only line feed within the cap is its second byte, so just 2 bytes are shown.
  it.each([
    ["a line without an end", "a".repeat(cap + 1), ["CUT MID-LINE", "stops MID-LINE", "(>99%)"]],
    ["only a short line at first", `a\n${"b".repeat(cap)}`, ["first 2 B of 256 KiB (<1%)"]],
  ])("tells of %s", async (_, content, texts) => {
    const { shown } = await reading(content);
    for (const text of texts) expect(shown).toContain(text);
  });

  // Five lines: "\r\n", a lone "\r" and "\n" each end one, and the fourth is empty. The rows below
  // also give a number as text and a null, as some callers do.
  const mixed = "one\r\ntwo\rthree\n\nfive";
  it.each<[string, object, string, string]>([
    [
      "some lines",
      { first_line: 2, line_count: 2 },
      "two\rthree\n",
      "lines 2 to 3; more follow, from line 4 on",
    ],
    ["the rest", { first_line: "4", line_count: null }, "\nfive", "lines 4 to 5, where the file ends"],
    ["the beginning", { line_count: 1 }, "one\r\n", "line 1; more follow, from line 2 on"],
    ["what isn't there", { first_line: 6 }, "", "there is no line 6: the file has 5 lines"],
  ])("gives %s, counted as grep counts them", async (_, lines, text, head) => {
    writeFileSync(join(folder, "a.txt"), mixed);
    const result = await read.run({ path: "a.txt", ...lines }, { defaultCwd: folder });
    expect(result.exitCode).toBe(0);
    // The line dropped from `rest` is the one that the fence puts between head and text. A line
    // that isn't there gives a head alone, so nothing is left to compare.
    const [first, ...rest] = (read.render?.(result) ?? "").split("\n");
    expect(first).toBe(`[read ${folder}/a.txt — ${head}]`);
    expect(rest.slice(1).join("\n")).toBe(text);
  });

  it("reaches every line of a file of any size, each once", async () => {
    // Lines of uneven length, about 1.4 MiB in all, take at least six reads, whose cuts fall at
    // different places in the cap.
    const lines = Array.from({ length: 40_000 }, (_, number) => `${number} ${"é".repeat(number % 30)}`);
    writeFileSync(join(folder, "a.log"), lines.join("\r\n"));
    let text = "";
    // Goes on just as the label tells the model to, from the line after `last` while more follow.
    // A line lost or given twice would show in the joined text.
    for (let first: number | undefined = 1; first; ) {
      const { output, range } = await read.run({ path: "a.log", first_line: first }, { defaultCwd: folder });
      expect(Buffer.byteLength(output)).toBeLessThanOrEqual(cap);
      text += output;
      first = range?.more ? range.last + 1 : undefined;
    }
    expect(text === lines.join("\r\n")).toBe(true);
  });

  it("says how to go on in a line that is too long", async () => {
    writeFileSync(join(folder, "a.txt"), `a\n${"b".repeat(cap + 9)}\nc`);
    const result = await read.run({ path: "a.txt", first_line: 2 }, { defaultCwd: folder });
    expect(read.render?.(result)).toContain(`\`tail -c +${cap + 3} "${folder}/a.txt"\``);
    // The line after an overlong one can still be reached by its number.
    const next = await read.run({ path: "a.txt", first_line: 3 }, { defaultCwd: folder });
    expect(next.output).toBe("c");
    expect((await read.run({ path: "a.txt", first_line: -3 }, { defaultCwd: folder })).output).toMatch(
      /^error: /,
    );
  });

  it("offers no command that runs what a file is called", async () => {
    // One long line brings up the notice with the `tail` command. The name holds the four
    // characters that a shell reads inside double quotes, and each must come out with a backslash
    // before it.
    const { shown } = await reading("a".repeat(cap + 1), '$(touch x)`"\\$y');
    expect(shown).toContain(`"${folder}/\\$(touch x)\\\`\\"\\\\\\$y"\``);
  });

  // The PDF has no NUL and is known by its first five bytes; the others are known by a NUL. A
  // command is offered only if its program is there and suits the format. "\xff" is written as two
  // bytes of UTF-8, hence 3 B for the photo.
  it.each<[string, string | Buffer, string[], RegExp]>([
    [
      "a.pdf",
      "%PDF-1.7\n",
      ["pdftotext"],
      /a PDF file of 9 B, not text\. .*`pdftotext -layout ".*\/a\.pdf" -`$/,
    ],
    ["a.pdf", "%PDF-1.7\n", [], /a PDF file of 9 B, not text$/],
    ["a.docx", "PK\0", ["unzip"], /a DOCX file of 3 B, not text\. .*`unzip -p ".*" word\/document\.xml`$/],
    ["photo.JPG", "\xff\0", ["unzip", "pdftotext"], /a JPG file of 3 B, not text$/],
  ])("tells what %s is instead of showing it as letters", async (name, content, programs, problem) => {
    writeFileSync(join(folder, name), content);
    const context = { defaultCwd: folder, hasBin: (program: string) => programs.includes(program) };
    for (const lines of [{}, { first_line: 1 }]) {
      const result = await read.run({ path: name, ...lines }, context);
      expect(result).toMatchObject({ exitCode: 1, output: expect.stringMatching(problem) });
    }
  });

  // UTF-16 is full of NULs, yet its byte order mark keeps it from being taken for binary, and the
  // mark isn't part of the text. A lone 0xe4 is no valid UTF-8 and becomes the replacement
  // character.
  it.each<[string, Buffer, string]>([
    ["UTF-16", Buffer.from("\ufeffMärz\r\n", "utf16le"), "März\r\n"],
    ["UTF-8 with a broken character", Buffer.concat([Buffer.from("März "), Buffer.of(0xe4)]), "März \ufffd"],
  ])("reads text in %s", async (_, bytes, text) => {
    expect((await reading(bytes)).result.output).toBe(text);
  });

  it("refuses what is no file", async () => {
    const result = await read.run({ path: folder }, {});
    expect(read.render?.(result)).toMatch(/^\[error\] read .*\n.*\nerror: not a regular file: /);
  });
});

// From 100 on, decimals are rounded away: 300,000 bytes are 292.97 KiB. TiB is the last unit, so
// larger sizes just get larger numbers.
test.each([
  [1023, "1023 B"],
  [1024, "1 KiB"],
  [1536, "1.5 KiB"],
  [300_000, "293 KiB"],
  [5000 * 1024 ** 4, "5000 TiB"],
])("formatBytes(%i)", (bytes, text) => expect(formatBytes(bytes)).toBe(text));

test("list_dir puts folders first and shows 500 names", async () => {
  // 499 files, a folder and a link make 501 entries, one more than are shown. The folder comes
  // first although "z" sorts last, and "file10" follows "file1" because names are sorted as text.
  for (let number = 0; number < 499; number++) writeFileSync(join(folder, `file${number}`), "");
  mkdirSync(join(folder, "z"));
  symlinkSync(join(folder, "z"), join(folder, "Link"));
  const result = await list.run({ path: "." }, { defaultCwd: folder });
  expect(result).toMatchObject({ count: 501, truncated: true });
  expect(result.entries).toHaveLength(500);
  expect(result.output).toMatch(/^z\/\nLink\nfile0\nfile1\nfile10\n/);
  expect(list.render?.(result)).toMatch(/^\[list .* \(first 500 of 501\)\]\n/);

  const failed = await list.run({ path: "file1" }, { defaultCwd: folder });
  expect(list.render?.(failed)).toMatch(/^\[error\] list .*file1\n.*\nerror: ENOTDIR/);
});

/**
 * Both leave the wording of the reason open.
 */
const asks = expect.objectContaining({ tier: "prompt", sensitive: true });
const warns = expect.objectContaining({ tier: "danger", sensitive: true });
// The last two columns differ only for the credential: `read` and `grep` would show its contents,
// `list` and `glob` only names. "../a.ts" from "src" is still inside "/work", so it needs no
// question.
test.each<[string, ToolArguments, string, unknown, unknown]>([
  ["a file of the folder", { path: "src/a.ts" }, "/work", "safe", "safe"],
  ["nothing named", {}, "/work", "safe", "safe"],
  ["a place outside", { path: "../other" }, "/work", asks, asks],
  ["a credential", { path: ".ssh/id_rsa" }, "/work", warns, "safe"],
  ["a folder of the call's own", { path: "../a.ts", cwd: "src" }, "/work", "safe", "safe"],
  ["another folder of the call's own", { cwd: "/srv" }, "/work", asks, asks],
  ["the same in a chat without a folder", { path: "a.ts", cwd: "/srv" }, "", asks, asks],
])("how careful to be with %s", (_, args, root, contents, names) => {
  const context = { ...callPlace(args, root), confinePlaceless: true };
  for (const tool of [read, grep]) expect(tool.classify?.(args, context)).toEqual(contents);
  for (const tool of [list, glob]) expect(tool.classify?.(args, context)).toEqual(names);
});

test("without a folder, a relative path is refused; a stopped turn reads nothing", async () => {
  for (const tool of [read, list, grep, glob]) {
    // The async wrapper turns an error thrown at once into a rejection, so either kind is caught
    // here.
    await expect(async () => tool.run({ path: "a" }, {})).rejects.toMatchObject({
      code: "no_working_directory",
    });
    // An absolute path needs no folder. `read` would refuse this one as no regular file, so the
    // cancelled head shows that the stop is checked first.
    const result = await tool.run({ path: folder }, { signal: AbortSignal.abort() });
    expect(tool.render?.(result)).toMatch(/^\[cancelled by user\] .*\n\(cancelled before it ran\)$/);
  }
});
