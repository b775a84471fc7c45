import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { EffectiveCapabilityContract } from "../../../common/tools/capability.ts";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import { createRunJsTool } from "./runJs.ts";

// A name that a shell would cut or read as a variable.
const folder = mkdtempSync(join(tmpdir(), "mivo run'js $HOME "));
const tool = createRunJsTool();
const context = { defaultCwd: folder };

beforeAll(() => writeFileSync(join(folder, "sum.js"), "export const sum = (a, b) => a + b;"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test("a snippet imports from the folder, and its file is gone afterwards, also when it fails", async () => {
  const code =
    'import { readdirSync } from "node:fs";\nimport { sum } from "./sum.js";\nconsole.log(sum(1, 2), readdirSync(".").length);\nawait Promise.reject(new Error("so it fails"));';
  const runs = await Promise.all([tool.run({ code }, context), tool.run({ code }, context)]);
  for (const result of runs) {
    expect(result).toMatchObject({ tool: "run_js", command: "run_js", exitCode: 1, cwd: folder });
    expect(result.output).toMatch(/^3 [23]\n.*so it fails/s);
  }
  expect(readdirSync(folder)).toEqual(["sum.js"]);
});

test("a snippet that was stopped or never came to run leaves nothing", async () => {
  const stop = new AbortController();
  const exec: ShellRunner = async () => {
    expect(readdirSync(folder)).toHaveLength(2);
    throw new Error("no shell");
  };
  await expect(createRunJsTool({ exec }).run({ code: "1" }, context)).rejects.toThrow("no shell");
  const code = 'import { rmSync } from "node:fs";\nrmSync("waits");\nsetInterval(() => {}, 1000);';
  writeFileSync(join(folder, "waits"), "");
  const running = tool.run({ code }, { ...context, signal: stop.signal });
  await vi.waitFor(() => expect(readdirSync(folder)).not.toContain("waits"));
  stop.abort();
  expect(tool.render?.(await running)).toMatch(/^\[cancelled by user\] run_js\n/);
  expect(await tool.run({ code: "1" }, { ...context, signal: stop.signal })).toMatchObject({ aborted: true });
  expect(readdirSync(folder)).toEqual(["sum.js"]);
});

test("a snippet without a working folder runs in the session's own, but not under a contract", async () => {
  const workspaceDir = join(folder, "session/workspace");
  const code = "console.log(6 * 7)";
  expect(await tool.run({ code }, { workspaceDir })).toMatchObject({ output: "42\n", cwd: workspaceDir });
  rmSync(join(folder, "session"), { recursive: true });
  const capabilityContract = {} as EffectiveCapabilityContract;
  for (const without of [{}, { workspaceDir, capabilityContract }]) {
    expect((await tool.run({ code }, without)).output).toMatch(/^error: there is no working directory/);
  }
});

test("a snippet has 30 seconds", async () => {
  const exec: ShellRunner = async ({ command, cwd = "" }, { timeoutMs } = {}) => ({
    command,
    cwd,
    exitCode: null,
    timedOut: timeoutMs === 30_000,
    aborted: false,
    output: "",
  });
  const result = await createRunJsTool({ exec }).run({ code: "for (;;);" }, context);
  expect(tool.render?.(result)).toBe("[timed out after 30s] run_js\n(no output)");
});

test.each([
  ["from os.path import join\nprint(join('a'))", "a `from … import …` statement"],
  ["  import os, sys as system", "a bare `import <name>` with no module string"],
  ['"""Says hello."""', "a triple-quoted string"],
  ["x = 1\r\ndef add(a, b):\r\n  return a", "a `def name():` function definition"],
  ["except ValueError as e:", "an `except:` clause"],
  ["for x in range(3): \n  print(x)", "a colon-terminated block header"],
  ['import os from "node:os";\nimport React,\n  { useState } from "react";', null],
  ['import os\n  from "node:os";', null],
  ["switch (1) {\n  case 1:\n  default:\n}\nconst from = { if: 1, def: 2 };", null],
])("%j is Python: %s", async (code, reason) => {
  let ran = false;
  const exec: ShellRunner = async ({ command, cwd = "" }) => {
    ran = true;
    return { command, cwd, exitCode: 0, timedOut: false, aborted: false, output: "" };
  };
  const { output } = await createRunJsTool({ exec }).run({ code }, context);
  expect(ran).toBe(reason === null);
  if (reason) expect(output).toContain(`found ${reason}. run_js runs only JavaScript; python3 is available`);
});

test.each([
  ["", "(no code)"],
  [" one() ", "one()"],
  ["\na()\r\nb()\r\nc()\n", "a() … (3 lines)"],
])("the summary of %j is %s", (code, summary) => {
  expect(tool.summarize?.({ code })).toBe(summary);
});
