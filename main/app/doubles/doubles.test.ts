import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { createTestFrontierRunner } from "./testFrontier.ts";
import { testClock, testHarnessList, testWindowContext } from "./testMode.ts";

/**
 * Both switches are needed; the first test leaves one out and expects null throughout.
 */
const on = { MORVANE_MIVO_SELF_IMPROVING_TEST: "1", MORVANE_MIVO_TEST_NO_KEYCHAIN: "1" };
const usage = (usd: number) => ({ usage: { usd } });

test("nothing stands in outside of tests", () => {
  const env = {
    MORVANE_MIVO_TEST_NO_KEYCHAIN: "1",
    MORVANE_MIVO_SELF_IMPROVING_FRONTIER_CONFIG: "{}",
    MORVANE_MIVO_TEST_HARNESSES: "[]",
    MORVANE_MIVO_TEST_WINDOW_CONTEXT: "{}",
    MORVANE_MIVO_TEST_CLOCK_EPOCH_MS: "5",
  };
  for (const double of [createTestFrontierRunner, testHarnessList, testWindowContext, testClock]) {
    expect(double(env)).toBeNull();
    // The runner is left out because its configuration `{}` has no script, so it would throw once
    // the switches are on.
    if (double !== createTestFrontierRunner) expect(double({ ...env, ...on })).not.toBeNull();
  }
});

test("agents and the window in front are as the test says, and every run has the same times", () => {
  const harnesses = [{ key: "claude", found: "yes", version: "a\0b" }, { label: "no key" }];
  // The NUL character makes the version empty and so null, the label falls back to the key, and
  // the entry without a key is dropped.
  expect(testHarnessList({ ...on, MORVANE_MIVO_TEST_HARNESSES: JSON.stringify(harnesses) })).toEqual([
    { key: "claude", label: "claude", found: true, path: null, version: null, error: null },
  ]);
  const window = { frontApp: "Editor", windowTitle: 5 };
  expect(testWindowContext({ ...on, MORVANE_MIVO_TEST_WINDOW_CONTEXT: JSON.stringify(window) })).toEqual({
    frontApp: "Editor",
    windowTitle: "",
    processPath: "",
  });
  const clock = (seed?: string) =>
    testClock({ ...on, MORVANE_MIVO_TEST_CLOCK_EPOCH_MS: "5", MORVANE_MIVO_TEST_RNG_SEED: seed });
  // Without a seed the generator starts from this very number, so both clocks must agree.
  const [first, second] = [clock(), clock("1831565813")];
  expect([first?.now(), first?.now()]).toEqual([5, 6]);
  const numbers = [first?.rng(), first?.rng()];
  expect([second?.rng(), second?.rng()]).toEqual(numbers);
  // One step of the generator from 1.
  expect(clock("1")?.rng()).toBe(270_369 / 2 ** 32);
});

test("a scripted agent keeps to its budget of calls and of money, which others spend as well", async () => {
  const ledger = join(temporaryFolder(), "ledger");
  const runner = (config: object) =>
    createTestFrontierRunner({
      ...on,
      MORVANE_MIVO_SELF_IMPROVING_FRONTIER_CONFIG: JSON.stringify({ ledger_file: ledger, ...config }),
    })?.runner;
  writeFileSync(ledger, `${JSON.stringify({ type: "morvane_call", ...usage(1) })}\n`);
  const script = [{ output: { ok: true }, ...usage(1) }, usage(2), {}];
  // The ledger starts at 1 USD. The first answer brings it to 2; the second would make 4, over 3.
  // A refusal doesn't move the script on, so the third call meets the same step.
  const run = runner({ script, budget: { max_frontier_calls: 2, max_usd: 3 } });
  expect(await run?.("codex", "Fix it", {})).toMatchObject({ exitCode: 0, output: '{"ok":true}' });
  const rejected = { exitCode: 78, output: "[budget exceeded] frontier response would exceed USD budget" };
  expect(await run?.("codex", "Fix it", {})).toMatchObject(rejected);
  expect(await run?.("codex", "Fix it", {})).toMatchObject(rejected);
  expect(readFileSync(ledger, "utf8").match(/"type":"\w+"/g)).toEqual(
    ["morvane_call", "frontier_call", "budget_rejected", "budget_rejected"].map((type) => `"type":"${type}"`),
  );
  // No budget means no calls, so the empty script is never reached.
  expect(await runner({ script: [] })?.("codex", "Fix it", {})).toMatchObject({
    output: "[budget exceeded] frontier call budget exhausted",
  });
  expect(() => runner({ mode: "live", endpoint: "http://a" })).toThrow(
    "live frontier requires an https endpoint",
  );
});
