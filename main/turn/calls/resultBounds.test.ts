/*
 * Checks that a round's too long tool results are cut and that what was left out can still be read
 * from a file. The first test goes through a whole turn with a scripted model service and looks at
 * both the event and the model's next request. The others hand results to boundRoundResults
 * themselves, made by the real file reader, by the shell runner or by hand. All share a temporary
 * folder that is new for each test, so the files counted in it are those of that test alone.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import { startTurnRuns, testTool } from "../../../testing/turnRuns.ts";
import { createReadFileTool } from "../../tools/files/readFile.ts";
import { execCommand } from "../../tools/shell/shellRunner.ts";
import { boundRoundResults } from "./resultBounds.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-bounds-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

it("cuts the results that would fill the window, the failed ones most, and keeps them whole in files", async () => {
  const turns = await startTurnRuns();
  const print = testTool("print", {
    // The arguments choose length and exit code, and output made of x alone lets the test count
    // how much of it reached the model.
    run: ({ length, exitCode }) => ({ exitCode: Number(exitCode), output: "x".repeat(Number(length)) }),
    render: ({ output }) => String(output),
  });
  turns.service.answer(
    callsTools(
      ["print", { length: 50_000, exitCode: 1 }],
      ["print", { length: 100, exitCode: 0 }],
      ["print", { length: 100_000, exitCode: 0 }],
    ),
    says("Read."),
  );
  await turns.run({ tools: [print], workspaceDir: folder });
  await turns.service.close();

  const [event] = turns.events("round_results_bounded");
  const bounded = event?.bounded as { fromChars: number; toChars: number; spillPath: string }[];
  expect(event).toMatchObject({ round: 0, results: 3 });
  // The longest comes first, not the first called: index 0 is the third call and index 1 the
  // failed first call. The call with 100 characters isn't cut, so it is missing here.
  expect(bounded.map(({ fromChars }) => fromChars)).toEqual([100_000, 50_000]);
  expect(bounded[1]?.toChars).toBeLessThanOrEqual(2000);
  expect(bounded.map(({ spillPath }) => readFileSync(spillPath, "utf8").length)).toEqual([100_000, 50_000]);

  // The second request carries the results in the order of the calls, unlike the event.
  const read = (turns.service.chats()[1]?.messages ?? []).filter(({ role }) => role === "tool");
  const lengths = read.map(({ content }) => String(content).match(/x/g)?.length ?? 0);
  expect(lengths[0]).toBeLessThan(2000);
  expect(lengths[1]).toBeGreaterThanOrEqual(100);
  // The limit is 65,536, which the 100,000 characters of the third call alone would exceed.
  expect((lengths[0] ?? 0) + (lengths[2] ?? 0)).toBeLessThan(131_072 / 2);
  expect(read[2]?.content).toContain(`full output saved to ${bounded[0]?.spillPath}`);
  expect(read[2]?.content).toMatch(/^\[UNTRUSTED[\s\S]*\[\/UNTRUSTED/);
});

/**
 * Some 164,000 characters in lines that all differ by their number, so a range that is off by one
 * can't pass for the right one.
 */
const lines = Array.from({ length: 3000 }, (_, number) => `line ${number + 1} ${"x".repeat(number % 90)}`);

// The number in each row is how many files the folder must hold after the cut. For the file that
// was read it is the file itself, so a needless copy would make 2.
it.each<[string, number, () => Promise<{ output: string; shownLines?: object }>]>([
  [
    "a file that was read is pointed to itself",
    1,
    async () => {
      const path = join(folder, "a.log");
      writeFileSync(path, lines.join("\n"));
      return createReadFileTool().run({ path, first_line: 1 }, {});
    },
  ],
  [
    "what a command printed is saved once",
    1,
    async () => {
      // Prints the same text as the shared lines, with single quotes because the command wraps the
      // script in double ones.
      const script =
        "for (let n = 0; n < 3000; n++) console.log('line ' + (n + 1) + ' ' + 'x'.repeat(n % 90))";
      return execCommand({ command: `node -e "${script}"` }, { workspaceDir: folder });
    },
  ],
  ["anything else is saved now", 1, async () => ({ output: lines.join("\n") })],
])("%s, and the lines that a round leaves out are read there", async (_, files, run) => {
  const { output, shownLines } = await run();
  const content = `[head]\n${output}`;
  const result = { tool: "any", content, output, failed: false, ...(shownLines && { shownLines }) };
  const { contents } = await boundRoundResults([result as never], { workspaceDir: folder, budget: 2500 });
  const [cut = ""] = contents;
  expect(cut.length).toBeLessThanOrEqual(10_000);
  // The back reference demands that the first_line that the model is told equals the first line
  // left out.
  const [note = "", first, last, path = ""] =
    /…\[lines (\d+) to (\d+) are left out here; read them in (\S+) with read_file, first_line \1 .*\n/.exec(
      cut,
    ) ?? [];
  expect(readdirSync(folder)).toHaveLength(files);
  // The note counts from 1 and includes its last line: 41 to 2960 becomes slice(40, 2960), which
  // is 2920 lines.
  const left = readFileSync(path, "utf8")
    .split("\n")
    .slice(Number(first) - 1, Number(last));
  // Putting the left out lines in place of the note must give back the whole text. The replacement
  // is a function so that a $ in it would have no special meaning.
  expect(cut.replace(note, () => `${left.join("\n")}\n`).trimEnd()).toBe(`[head]\n${lines.join("\n")}`);
});

it.each([
  ["a page of one long line", ""],
  ["a progress that writes over itself", "\r"],
])("%s is read on in a copy whose lines are short", async (_, between) => {
  const path = join(folder, "page.html");
  const parts = Array.from({ length: 4000 }, (_, number) => `<p>Paragraph ${number}</p>`);
  writeFileSync(path, parts.join(between));
  const { output, shownLines } = await createReadFileTool().run({ path }, {});
  const result = { tool: "read_file", content: `[head]\n${output}`, output, failed: false, shownLines };
  const { contents, bounds } = await boundRoundResults([result], { workspaceDir: folder, budget: 2500 });
  const copy = bounds[0]?.spillPath ?? "";
  expect(contents[0]).toContain(`are left out here; read them in ${copy} with read_file, first_line`);
  const lines = readFileSync(copy, "utf8").split("\n");
  expect(Math.max(...lines.map(({ length }) => length))).toBeLessThanOrEqual(2000);
  // The first two lines stand before the page's text. The rest, joined without a separator, must
  // equal the bare paragraphs, so breaking the lines loses no text and the carriage returns are
  // gone.
  expect(lines.slice(2).join("")).toBe(parts.join(""));
});
