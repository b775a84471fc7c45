/*
 * Runs the write, single-edit and multi-edit tools against real files in a temporary folder that
 * is made anew for each test. Most edit cases go through `editing`, which writes the starting
 * content, runs one call and reads back what is on disk. The context's mutation hook notes in
 * `kept` what it was told, so tests can check both that it heard of a change in time and that a
 * refused edit never reached it. The write tests also call `classify` before `run`, because what
 * was there at the verdict decides whether the write may go ahead.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, test } from "vitest";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { createEditFileTool } from "./editFile.ts";
import { createMultiEditTool } from "./multiEdit.ts";
import { createWriteFileTool } from "./writeFile.ts";

const [write, edit, multi] = [createWriteFileTool(), createEditFileTool(), createMultiEditTool()];
let folder: string;
let file: string;
/** What was told of a file before it changed, with its content then. */
let kept: [path: string, content: string][];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-edits-"));
  file = join(folder, "a.txt");
  kept = [];
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const content = (path = file) => readFileSync(path, "utf8");

/**
 * `more` is spread last, so a test can replace the hook or add a signal.
 */
function context(more = {}) {
  return {
    defaultCwd: folder,
    // Records first and then fails, so each successful edit also proves that a failing snapshot
    // doesn't stop the write. Being async, it rejects rather than throws, which is what the
    // `.catch` in `applyEdits` takes up.
    async beforeFileMutation(path: string) {
      // For a path with nothing at it, `statSync` gives undefined here instead of throwing, and
      // the content is noted as empty.
      kept.push([path, statSync(path, { throwIfNoEntry: false }) ? content(path) : ""]);
      throw new Error("no snapshot");
    },
    ...more,
  };
}

/**
 * `replace_all` counts for edit_file alone: `applyEdits` passes null in its place for multi_edit,
 * so there a text that occurs twice is still refused.
 */
const change = (old_string: string, new_string: string) => ({ old_string, new_string, replace_all: true });

/**
 * Having `edits` picks the tool, and even an empty list is truthy, so `[]` reaches multi_edit. The
 * relative path is resolved against the context's `defaultCwd`.
 */
async function editing(before: string | Buffer, args: ToolArguments) {
  writeFileSync(file, before);
  const result = await (args.edits ? multi : edit).run({ path: "a.txt", ...args }, context());
  return { result, after: content() };
}

describe("edit_file", () => {
  // Copies are found in the old text and not in what was put in: "aaaab" holds "aa" at 0 and 2,
  // which gives "aab", and that isn't searched again. In "a\r\nb\r\nc\nd\n" there are two endings
  // of each kind; the tie goes to CRLF, so the new text gets "\r\n" while the last "\n", outside
  // the match, stays. In the last case LF leads by three to one, yet the CRLF before "b" is kept.
  it.each<[string, string, ToolArguments, string]>([
    ["takes new text as it is", "cost", { old_string: "cost", new_string: "$& $1 $$" }, "$& $1 $$"],
    [
      "replaces all copies from left to right",
      "aaaab",
      { old_string: "aa", new_string: "a", replace_all: true },
      "aab",
    ],
    [
      "keeps a byte-order mark and CRLF",
      "\ufeffone\r\ntwo\r\n",
      { old_string: "one\ntwo", new_string: "1\n2\n3" },
      "\ufeff1\r\n2\r\n3\r\n",
    ],
    [
      "takes the ending of most lines",
      "a\r\nb\r\nc\nd\n",
      { old_string: "c\nd", new_string: "c\nx" },
      "a\r\nb\r\nc\r\nx\n",
    ],
    ["prefers LF to CR", "a\rb\nc", { old_string: "c", new_string: "c\r\nd" }, "a\rb\nc\nd"],
    ["never cuts a CRLF", "a\r\nb\r\n", { old_string: "\nb", new_string: "\nc" }, "a\r\nc\r\n"],
    ["never doubles a CRLF", "a\r\nb\r\n", { old_string: "a\r", new_string: "c\r" }, "c\r\nb\r\n"],
    ["joins lines whole", "a\r\nb\r\nc", { old_string: "\n", new_string: " ", replace_all: true }, "a b c"],
    [
      "leaves odd line endings to their lines",
      "a\r\nb\nc\nd\n",
      { old_string: "\nb", new_string: "\nx" },
      "a\r\nx\nc\nd\n",
    ],
  ])("%s", async (_, before, args, after) => {
    const done = await editing(before, args);
    expect(done.result).toMatchObject({ exitCode: 0, path: file });
    expect(done.after).toBe(after);
    // The hook heard of the file once, under its absolute path, while the old content was still
    // there.
    expect(kept).toEqual([[file, before]]);
  });

  it("tells what it changed and that the old text was translated", async () => {
    // The file has "\r\n" between the two lines, so the "\n" in `old_string` can match only after
    // translation; that is what `retargeted` reports.
    const { result } = await editing("x\r\none\r\ntwo\r\n", { old_string: "one\ntwo", new_string: "1" });
    expect(result).toMatchObject({ replacements: 1, editCount: 1, newline: "CRLF", retargeted: true });
    expect(result.output).toBe(
      `edited ${file} (1 replacement)\n@@ ${file} @@\n- one\n- two\n+ 1\n(old_string matched after translating it to this file's CRLF line endings; the file's line endings are unchanged)`,
    );
    expect(edit.render?.(result)).toMatch(
      /^\[edited .*a\.txt \(1 replacement\)\]\n.*the file's own text.*\n@@/,
    );
  });

  // In Latin-1 the "é" is the single byte E9, and the space after it can't continue a UTF-8
  // sequence, so `isUtf8` refuses the whole file.
  const latin1 = Buffer.from("caf\u00e9 one", "latin1");
  it.each<[string, string | Buffer, ToolArguments, string]>([
    ["a file in another encoding", latin1, { old_string: "one", new_string: "two" }, "not UTF-8 text"],
    [
      "nothing to find",
      "one",
      { old_string: "", new_string: "x" },
      "old_string must not be empty (use write_file to create a file)",
    ],
    ["nothing to put", "one", { old_string: "one" }, "old_string and new_string are required"],
    [
      "no change",
      "one",
      { old_string: "one", new_string: "one" },
      "new_string is identical to old_string — nothing to change",
    ],
    [
      "a change of line endings",
      "a\r\nb",
      { old_string: "a\nb", new_string: "a\r\nb" },
      "old_string and new_string differ only in line endings, and this file uses CRLF — nothing to change",
    ],
    [
      "several places",
      "one one",
      { old_string: "one", new_string: "two" },
      "old_string is not unique (2 occurrences); pass replace_all or add more context",
    ],
    [
      "a text of which the beginning is there",
      "a\r\nfunction add(a, b) {\n  return a + b;\n}",
      { old_string: "function add(x) {", new_string: "y" },
      "old_string not found in file; the file matches its first 13 characters at line 2, and then old_string has `x) {` where the file has `a, b) { return a + b; }`",
    ],
    [
      "a text with other white space",
      "if\tx",
      { old_string: "if x", new_string: "y" },
      "old_string not found in file; the file matches its first 2 characters at line 1, and then old_string has `x` where the file has `x` (they differ in white space)",
    ],
    [
      "a text of which nothing is there",
      "one\r\n",
      { old_string: "XY\nZ", new_string: "y" },
      "old_string not found in file (searched for it both as given and with CRLF line endings, which is what this file uses) — not even its opening `XY Z` appears anywhere in the file, where the file opens `one`",
    ],
  ])("refuses %s and leaves the file", async (_, before, args, problem) => {
    const { result } = await editing(before, args);
    expect(result).toMatchObject({ exitCode: 1, error: true, path: file });
    expect(result.output.replace(/^error: /, "")).toContain(problem);
    // Compares bytes, because decoding turns invalid ones into replacement marks and could hide
    // damage to the Latin-1 file.
    expect(readFileSync(file).equals(Buffer.from(before))).toBe(true);
    // Every refusal here comes before the hook, so no snapshot is asked for when nothing will
    // change.
    expect(kept).toEqual([]);
  });
});

it("an edit doesn't undo what somebody else saved meanwhile", async () => {
  writeFileSync(file, "one two");
  // The hook runs after the file was read and matched but before it is written, so saving from
  // inside it lands exactly in that gap. The bytes on disk then differ from the `expected` ones.
  const result = await edit.run(
    { path: "a.txt", old_string: "one", new_string: "1" },
    context({ beforeFileMutation: async () => writeFileSync(file, "one three") }),
  );
  expect(result.output).toBe(
    "error: somebody else changed the file meanwhile. Nothing was written: read it again.",
  );
  expect(content()).toBe("one three");
});

it("of two edits at once, one is to be tried again", async () => {
  writeFileSync(file, "one two");
  const edits = [change("one", "1"), change("two", "2")];
  // Both runs start before either is awaited, and both work from "one two". If the later write
  // didn't compare, it would silently drop the other's change. Which one wins isn't fixed, so
  // either content will do.
  const results = await Promise.all(edits.map((args) => edit.run({ path: "a.txt", ...args }, context())));
  expect(results.filter(({ error }) => error)).toHaveLength(1);
  expect(["1 two", "one 2"]).toContain(content());
});

describe("multi_edit", () => {
  it("edits what its earlier steps made", async () => {
    // The first step turns "one two" into "two 1 two"; "1 two" exists only in that text, and
    // replacing it leaves "two 2".
    const { result, after } = await editing("one two", {
      edits: [change("one", "two 1"), change("1 two", "2")],
    });
    expect(after).toBe("two 2");
    expect(result.output).toBe(
      `edited ${file} (2 replacements in 2 edits)\n@@ ${file} @@\n- one\n+ two 1\n@@ ${file} @@\n- 1 two\n+ 2`,
    );
  });

  // 33 is one above `maxEdits`. In the fourth case two steps have already matched when the third
  // fails, but they changed only the text in memory, as the file is written once after the last
  // step.
  it.each<[unknown[], string]>([
    [[], "edits must contain at least one replacement"],
    [Array(33).fill(change("one", "1")), "edits cannot contain more than 32 replacements"],
    [[change("one", "1"), "two"], "each edit must be an object with old_string and new_string"],
    [[change("one", "1"), change("two", "2"), change("x", "y")], "edit 3: old_string not found in file"],
    [
      [change("o", "0")],
      "edit 1: old_string is not unique (2 occurrences, at lines 1, 2); add more context, or replace them all with edit_file",
    ],
  ])("changes nothing when a step fails: %#", async (edits, problem) => {
    const { result, after } = await editing("one\ntwo", { edits });
    expect(result.output).toContain(`error: ${problem}`);
    expect(after).toBe("one\ntwo");
  });
});

describe("write_file", () => {
  it("makes a file with its folders, then replaces it in place", async () => {
    const path = join(folder, "new/deep/b.txt");
    // `cwd` is itself relative to the turn's folder, and "é" is one character but two bytes.
    const made = await write.run({ path: "deep/b.txt", cwd: "new", content: "é" }, context());
    expect(made).toMatchObject({ existed: false, bytes: 2, output: `wrote ${path} (2 bytes)` });
    expect(write.render?.(made)).toBe(`[wrote ${path} (2 bytes)]`);

    chmodSync(path, 0o700);
    // From here `file` is a link to the new file. Swapping in a fresh file would break the link or
    // lose the mode 0o700, so both are checked at the target.
    symlinkSync(path, file);
    const replaced = await write.run({ path: file, content: "" }, context());
    expect(replaced.output).toBe(`overwrote ${file} (0 bytes)`);
    expect([content(path), statSync(path).mode & 0o777]).toEqual(["", 0o700]);
    expect(kept).toEqual([
      [path, ""],
      [file, "é"],
    ]);
  });

  // A row's own arguments come after the default path and replace it; whichever path is asked for,
  // a.txt must keep its content.
  it.each<[string, ToolArguments, object, RegExp]>([
    ["content that is no text", { content: { a: 1 } }, {}, /^error: `content` must be/],
    ["a document that isn't plain text", { path: "a.DOCX", content: "x" }, {}, /^error: no program opens /],
    ["a folder in place of a file", { path: ".", content: "x" }, {}, /^error: not a regular file: /],
    ["a stopped turn", { content: "x" }, { signal: AbortSignal.abort() }, /^\(cancelled before it ran\)$/],
  ])("leaves the file after %s", async (_, args, more, output) => {
    writeFileSync(file, "kept");
    const result = await write.run({ path: "a.txt", ...args }, context(more));
    expect(result.output).toMatch(output);
    expect(content()).toBe("kept");
  });

  it.each([null, "a line"])(
    "replaces nothing that was written while the user decided: %j",
    async (before) => {
      if (before !== null) writeFileSync(file, before);
      const args = { path: file, content: "new" };
      // The verdict fixes what the user was shown: no file in the first case, "a line" in the
      // second. A write that finds something else there must not go through.
      write.classify?.(args, { root: folder });
      writeFileSync(file, "the user's own work");
      expect((await write.run(args, context())).output).toMatch(
        /^error: somebody else changed the file meanwhile/,
      );
      expect(content()).toBe("the user's own work");
      // Judging the call again takes in the user's text, so the same arguments now succeed, and
      // `existed` is true even where there was no file at first.
      write.classify?.(args, { root: folder });
      expect(await write.run(args, context())).toMatchObject({ exitCode: 0, existed: true });
    },
  );

  const mebibyte = 1024 ** 2;
  // The 1022 letters and two line feeds make 1024 bytes and two lines, the second of them empty.
  // Two bytes times 2 * 1024 ** 2 is exactly 4 MiB and still counted; one byte more and only the
  // size is told. A null amount means there is nothing to lose, so the verdict is "safe".
  it.each<[string, string | null, string | null]>([
    ["no file", null, null],
    ["an empty file", "", null],
    ["a line", "a", "1 line (1 byte)"],
    ["lines", `${"a".repeat(1022)}\n\n`, "2 lines (1.0 KB)"],
    ["the most that is counted", "a\n".repeat(2 * mebibyte), "2097152 lines (4.0 MB)"],
    ["more than is counted", `a${"a\n".repeat(2 * mebibyte)}`, "4.0 MB"],
  ])("warns of what would be lost: %s", (_, before, amount) => {
    mkdirSync(join(folder, "sub"));
    const path = join(folder, "sub/a.txt");
    if (before !== null) writeFileSync(path, before);
    // As a call is judged: its own folder stands in the turn's.
    const verdict = write.classify?.(
      { path: "a.txt", cwd: "sub" },
      { root: folder, cwd: join(folder, "sub") },
    );
    const reason = `Overwriting an existing file: all ${amount} of ${path} will be replaced, and Mivo cannot undo this.`;
    expect(verdict).toEqual(amount ? { tier: "danger", danger: true, reason } : "safe");
  });

  it("warns of what would be lost together with where it really is", () => {
    mkdirSync(join(folder, "chat"));
    writeFileSync(file, "text");
    symlinkSync(file, join(folder, "chat/link"));
    // The link lies within the root but its target is one folder above, so the verdict has to
    // follow the link to see that.
    const verdict = write.classify?.({ path: "link" }, { root: join(folder, "chat") });
    const reason = expect.stringMatching(/^Overwriting .* This writes to .*a\.txt, outside /);
    expect(verdict).toEqual({ tier: "danger", danger: true, reason });
  });
});

test.runIf(process.platform !== "win32")(
  "a pipe is refused, since nobody may be at its other end",
  async () => {
    // Nothing ever opens the other end, so a tool that tried to read or write this pipe would wait
    // until the test timed out.
    execFileSync("mkfifo", [file]);
    // One set of arguments serves all three tools; each takes the fields it knows.
    const args = {
      path: file,
      content: "x",
      old_string: "a",
      new_string: "b",
      edits: [{ old_string: "a", new_string: "b" }],
    };
    for (const tool of [write, edit, multi]) {
      expect(await tool.run(args, context())).toMatchObject({
        error: true,
        output: `error: not a regular file: ${file}`,
      });
    }
  },
);

test("a relative path without a folder is refused", async () => {
  const args = { path: "a.txt", content: "x", old_string: "a", new_string: "b" };
  for (const tool of [write, edit, multi]) {
    // This is a rejection and not a failed result. The async wrapper turns a direct throw into one
    // too.
    await expect(async () => tool.run(args, {})).rejects.toMatchObject({ code: "no_working_directory" });
  }
  // `classify` must not throw for the same call; `run` refuses it anyway, so nothing can be
  // overwritten.
  expect(write.classify?.(args, {})).toBe("safe");
});
