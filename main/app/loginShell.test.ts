/*
 * Runs the program with a made-up login shell that holds back its answer until the test writes the
 * file `go`. Before that the tool must be missing, and afterwards it must turn up in the tools and
 * in the scan that began earlier.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { next, programForTests } from "../../testing/runningProgram.ts";

const running = programForTests();

test("what only a slow login shell finds is there once it has answered", async () => {
  const at = (name: string) => join(running.folder, name);
  const program = (name: string, script: string) =>
    writeFileSync(at(name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  mkdirSync(at("bin"));
  program("bin/claude", "echo 1.0");
  // `$2` is the command that follows the shell's first argument; it runs with the test's `bin`
  // first in PATH.
  program(
    "shell",
    `until [ -e '${at("go")}' ]; do sleep 0.02; done\nPATH='${at("bin")}':$PATH exec sh -c "$2"`,
  );
  writeFileSync(at("data/settings.json"), '{"onboarded": true, "frontier": "auto"}');

  const page = await running.start({ SHELL: at("shell") });
  const tools = async () => (await page.listTools()).map(({ name }) => name);
  expect(await tools()).not.toContain("delegate");
  const scan = page.systemScan();
  await page.suggestionFeed();
  expect(existsSync(at("data/system-scan.json"))).toBe(false);

  // Listens before `go` is written, so the change can't be missed.
  const told = next(page.onSettingsChanged, ({ frontierAvailable }) => frontierAvailable.includes("claude"));
  writeFileSync(at("go"), "");
  await told;
  expect(await tools()).toContain("delegate");
  expect((await scan).tools).toContain("claude");
});
