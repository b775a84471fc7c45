/** The search tools in a made tree of 20,000 files and among long logs, beside `rg` where that is installed. */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { report } from "../../../testing/bench.ts";
import { createGlobTool } from "./glob.ts";
import { createGrepTool } from "./grep.ts";

const root = mkdtempSync(join(tmpdir(), "mivo-search-"));
/**
 * The end of the label matters: rows ending in "logs" run in the log folder, the others in the
 * source tree. The last column holds the arguments that make `rg` do the same search.
 */
const searches: [what: string, tool: "grep" | "glob", args: ToolArguments, rg: string[]][] = [
  ["plain text", "grep", { pattern: "needle" }, ["-n", "needle"]],
  ["plain text in any case", "grep", { pattern: "NEEDLE", ignore_case: true }, ["-ni", "NEEDLE"]],
  ["a pattern", "grep", { pattern: "\\bneed\\w+ is" }, ["-n", "\\bneed\\w+ is"]],
  ["plain text in logs", "grep", { pattern: "needle" }, ["-n", "needle"]],
  ["a pattern in logs", "grep", { pattern: "\\bneed\\w+ is" }, ["-n", "\\bneed\\w+ is"]],
  [
    "a pattern with gaps in logs",
    "grep",
    { pattern: "status=5\\d\\d.*needle" },
    ["-n", "status=5\\d\\d.*needle"],
  ],
  [
    "a pattern found in all logs",
    "grep",
    { pattern: "items/4321 status=\\d+ in" },
    ["-n", "items/4321 status=\\d+ in"],
  ],
  ["names", "glob", { pattern: "**/file7.ts" }, ["--files", "-g", "**/file7.ts"]],
];
/**
 * `spawnSync` reports a program that can't be started in `error` instead of throwing.
 */
const hasRg = !spawnSync("rg", ["--version"]).error;
if (!hasRg) console.log("  To compare with rg, install it: apt-get install ripgrep");
try {
  makeTree();
  const tools = { grep: createGrepTool(), glob: createGlobTool() };
  for (const [what, tool, args, rg] of searches) {
    const cwd = join(root, what.endsWith("logs") ? "logs" : "tree");
    const search = () => tools[tool].run(args, { defaultCwd: cwd });
    const searchWithRg = () => spawnSync("rg", [...rg, "."], { cwd, encoding: "utf8" });
    // This first run is not timed. It warms things up and gives the line count to compare.
    const mine = (await search()).output.split("\n").length;
    // Without `rg` the count is compared with itself, so the check below passes.
    const theirs = hasRg ? searchWithRg().stdout.trim().split("\n").length : mine;
    // Long results are exempt because the tools cut their lists. "names" matches 1,000 files, so
    // its counts may differ, while the 50 needles in the tree must agree exactly.
    if (theirs !== mine && theirs < 200) throw new Error(`${what}: ${mine} lines, but ${theirs} from rg`);
    // By turns, so that whatever else the machine does slows both.
    const [toolTimes, rgTimes]: [number[], number[]] = [[], []];
    for (let run = 0; run < 15; run++) {
      toolTimes.push(await timeOf(search));
      if (hasRg) rgTimes.push(await timeOf(searchWithRg));
    }
    const [toolMs, rgMs] = [median(toolTimes), median(rgTimes)];
    const beside = hasRg ? ` (rg ${rgMs.toFixed(0)} ms, ${(toolMs / rgMs).toFixed(1)} times)` : "";
    report(`${tool}, ${what}`, toolMs, `ms${beside}`);
  }
} finally {
  // Also runs when the counts disagree, so a failed run leaves no tree behind.
  rmSync(root, { recursive: true, force: true });
}

/** 1,000 folders with 20 files of 10 to 130 lines; one line in 50 files is looked for. */
function makeTree(): void {
  // The first 1,000 numbers reach each folder once, so folders are made only then. Number 21
  // becomes `package1/module1/file0.ts`, and 7,021 lands in the same folder as `file7.ts`.
  for (let number = 0; number < 20_000; number++) {
    const folder = join(root, "tree", `package${number % 20}`, `module${Math.floor(number / 20) % 50}`);
    if (number < 1000) mkdirSync(folder, { recursive: true });
    const lines = Array.from(
      { length: 10 + ((number * 37) % 120) },
      (_, line) => `export const value${line + number} = compute(${line}, "some text here");`,
    );
    // 20,000 / 400 gives 50 files with the needle as their last line, so a search has to read them
    // to the end.
    if (number % 400 === 0) lines.push("the needle is here");
    writeFileSync(join(folder, `file${Math.floor(number / 1000)}.ts`), lines.join("\n"));
  }
  mkdirSync(join(root, "logs"));
  for (let number = 0; number < 60; number++) {
    const lines = Array.from(
      { length: 9000 },
      (_, line) =>
        `2026-01-01T00:00:${line % 60}Z GET /api/items/${line} status=${200 + (line % 400)} in ${number} ms`,
    );
    if (number % 20 === 0) lines.push("status=500 the needle is here");
    writeFileSync(join(root, "logs", `${number}.log`), lines.join("\n"));
  }
}

/**
 * Awaiting works for both sides: the tool returns a promise, and `rg` has already finished when
 * its call returns.
 */
async function timeOf(run: () => unknown): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

/**
 * Sorts a copy. Of 15 times it takes the eighth, so a few slow runs don't move the result. An
 * empty list gives 0.
 */
function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
