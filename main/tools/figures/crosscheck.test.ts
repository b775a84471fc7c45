/*
 * Tests the crosscheck tool from its arguments to its rendered lines, and the reading of single
 * figures on its own. One tool serves all tests, with its default file reader and a temporary
 * folder as the working directory. The truth comes from a CSV file there or from inline text,
 * which lets the table cases vary separators, headers and decimal marks without files.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createCrosscheckTool } from "./crosscheck.ts";
import { parseFigure } from "./figure.ts";

const folder = mkdtempSync(join(tmpdir(), "crosscheck-"));
afterAll(() => rmSync(folder, { recursive: true }));
const tool = createCrosscheckTool();

// A lone point is read as a decimal mark, while a comma before three digits groups them unless the
// figure starts with 0, as in "0,125". Parentheses mean a negative amount, and a percentage keeps
// its number: "12.5%" is 12.5. Exponents and trailing currency codes are refused.
test.each([
  ["$4.1M", 4_100_000],
  ["€ 3,5 bn", 3.5e9],
  ["1.234,56", 1234.56],
  ["1,234.56", 1234.56],
  ["1 234,567", 1234.567],
  ["0,125", 0.125],
  ["1.234.567", 1_234_567],
  ["₹12,34,567", 1_234_567],
  ["1.234", 1.234],
  ["($1,500)", -1500],
  ["-1,500", -1500],
  ["+.5", 0.5],
  ["12.5%", 12.5],
  ["1,500 USD", undefined],
  ["1e3", undefined],
  ["1.2.3", undefined],
  ["", undefined],
  [Number.NaN, undefined],
])("parseFigure: %s", (written, value) => {
  // A refused figure has no `value` to read, so it shows as `undefined` and can't be mistaken for
  // 0.
  expect(parseFigure(written)?.value).toBe(value);
});

test("claims are held against a file, at the precision that they were written with", async () => {
  // The file mixes line breaks, a quoted header with a comma, labels that differ in case and
  // spaces, a value that is no number and an empty one.
  writeFileSync(
    join(folder, "sales.csv"),
    'Region,Owner,"Sales, net"\r\nEMEA,a,"4,000,000"\nemea ,b,180000\nEMEA,b,n/a\nAPAC,c,1200.4\nTiny,c,0.1\nTiny,c,0.2\nLate,c,\n',
  );
  // The order matters, since the rendered lines follow it. `APAC` and `Apac` are two claims on the
  // same row.
  const claims = Object.entries({
    EMEA: "$4.2M",
    APAC: "1,200",
    tiny: "0.3",
    Late: "5",
    Other: "5",
    Apac: "?",
  });
  const args = {
    claims: claims.map(([label, value]) => ({ label, value })),
    truth_source: "sales.csv",
    value_column: "sales, net",
  };
  const result = await tool.run(args, { defaultCwd: folder });
  expect(result).toMatchObject({
    exitCode: 0,
    path: join(folder, "sales.csv"),
    counts: { problems: 4, total: 6 },
  });
  // Rows are counted with the header as row 1. EMEA adds up to 4,000,000 + 180,000 = 4,180,000,
  // which fits "$4.2M" at its written precision. "1,200" is a full number and so isn't met by
  // 1,200.4.
  expect(tool.render?.(result)).toBe(
    [
      "crosscheck: 4 problems found (2 match, 1 mismatch, 2 missing, 1 unreadable)",
      '✓ "EMEA": claimed "$4.2M", actual 4,180,000, Δ -20,000 (-0.5%) [summed rows 2, 3 (1 non-numeric skipped)]',
      '✗ "APAC": claimed "1,200", actual 1,200.4, Δ +0.4 (+0.0%) [row 5]',
      '✓ "tiny": claimed "0.3", actual 0.3, Δ 0 (0.0%) [summed rows 6, 7]',
      '✗ "Late": claimed "5", no match in source',
      '✗ "Other": claimed "5", no match in source',
      '✗ "Apac": claimed "?" is not a number',
    ].join("\n"),
  );
  const exact = await tool.run({ ...args, tolerance_mode: "exact" }, { defaultCwd: folder });
  // Exact mode refuses the rounded "$4.2M", but the sum of 0.1 and 0.2 must still equal 0.3
  // despite its floating point error.
  expect(exact.rows?.map(({ status }) => status).slice(0, 3)).toEqual(["mismatch", "mismatch", "match"]);
});

// "1.234" is 1234 where "5,5" in the same column shows a decimal comma, and 1.234 where nothing
// does. With tabs, "1,5" and "3" have the mean 4.5 / 2 = 2.25.
test.each([
  [
    "records, by name",
    '[{"id":7,"region":"A","sum":1.5},{"region":"A","sum":2}]',
    { value_column: "sum", label_column: "region" },
    3.5,
  ],
  ["one record", '{"A": 3.5, "B": {}}', {}, 3.5],
  ["lists", '[["A", 1], ["A", 9]]', { aggregate: "max" }, 9],
  ["tabs", "name\tsum\nA\t1,5\nA\t3", { aggregate: "mean" }, 2.25],
  ["semicolons", "name;sum, net\nA;1.234\nB;5,5", {}, 1234],
  ["semicolons with points", "name;sum\nA;1,234\nB;5.5", {}, 1234],
  ["semicolons in quotes", '"name; all",sum\nA,1.234', {}, 1.234],
  ["no header", "A,1\nA,2", { has_header: false, aggregate: "last" }, 2],
  ["broken JSON", "[{", {}, null],
])("inline truth: %s", async (_, truth_data, options, actualValue) => {
  const result = await tool.run({ claims: [{ label: "a", value: "1" }], truth_data, ...options }, {});
  // Null is expected for the broken JSON, not `undefined`: the run still gives a row, just without
  // an actual value.
  expect(result.rows?.[0]?.actualValue).toBe(actualValue);
});

test("a claim that may be written either way matches beside a table with decimal commas", async () => {
  const truth_data = "Region;Share;Sales\nA;12,5;1.234\nB;1,234;2.000,5";
  const statuses = async (value_column: string, values: string[]) => {
    // Each column is tested through one label: `Sales` through A, which holds 1234, and `Share`
    // through B, which holds 1.234.
    const claims = values.map((value) => ({ label: value_column === "Share" ? "B" : "A", value }));
    return (await tool.run({ claims, truth_data, value_column }, {})).rows?.map(({ status }) => status);
  };
  expect(await statuses("Sales", ["1.234", "1,234", "1234"])).toEqual(["match", "match", "match"]);
  // "1234" has no mark that could be read in two ways, so it can't match 1.234.
  expect(await statuses("Share", ["1.234", "1,234", "1234"])).toEqual(["match", "match", "mismatch"]);
});

// A partial header name is refused instead of taking the nearest column. In the second case the
// default value column, at position 1, is the one that doesn't exist.
test.each<[string, object, RegExp]>([
  [
    "Region,Revenue (USD)\nA,1",
    { value_column: "Revenue" },
    /no column "Revenue"; .* "Region", "Revenue \(USD\)"$/,
  ],
  ["Region\nA", {}, /no column "1"; the columns are "Region"$/],
  ["A,1", { value_column: "Sales", has_header: false }, /no column "Sales"; .* positions from 0 to 1$/],
])("no other column takes the place of one that isn't there: %j", async (truth_data, columns, problem) => {
  const result = await tool.run({ claims: [{ label: "a", value: "1" }], truth_data, ...columns }, {});
  expect(result).toMatchObject({ exitCode: 1, output: expect.stringMatching(problem) });
});

test("what can't be compared is told, and foreign files are asked about", async () => {
  const claims = [{ label: "a", value: "1" }];
  const outputOf = async (args: object) => (await tool.run({ ...args }, { defaultCwd: folder })).output;
  expect(await outputOf({ claims })).toMatch(/^error: provide truth_source/);
  expect(await outputOf({ claims: [], truth_data: "a" })).toMatch(/^error: claims must be/);
  expect(await outputOf({ claims, truth_source: "." })).toMatch(/^error: not a regular file/);
  // The content is what gives the file away, as the zero byte marks it as something other than
  // text.
  writeFileSync(join(folder, "sales.xlsx"), "PK\0");
  expect(await outputOf({ claims, truth_source: "sales.xlsx" })).toMatch(/a XLSX file .* CSV, TSV or JSON/);
  const stop = new AbortController();
  const stopped = tool.run({ claims, truth_data: "a,1" }, { signal: stop.signal });
  // With inline data the run reaches the worker before its first pause, so this abort arrives
  // while the answer is awaited and not at the check at the start.
  stop.abort();
  expect(await stopped).toMatchObject({ aborted: true });
  const place = { root: folder, cwd: folder };
  // Files within the root are read without asking, while others need a prompt.
  expect(tool.classify?.({ truth_source: "sales.csv" }, place)).toBe("safe");
  expect(tool.classify?.({ truth_source: "/etc/hosts" }, place)).toMatchObject({ tier: "prompt" });
});
