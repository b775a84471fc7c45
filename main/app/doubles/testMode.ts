/** What stands in for the machine in tests of the whole program. Without both switches, nothing here does anything. */
import { isRecord, parseJson, textOf } from "../../../common/records.ts";
import type { HarnessDetection } from "../../../common/settings/harnessDetection.ts";

const maxCharacters = 1000;

/** A text of a test's variable; empty for what isn't one. */
export function testText(value: unknown): string {
  return typeof value === "string" && !value.includes("\0") ? value.slice(0, maxCharacters) : "";
}

export function testModeEnabled(env: NodeJS.ProcessEnv): boolean {
  return env.MORVANE_MIVO_SELF_IMPROVING_TEST === "1" && env.MORVANE_MIVO_TEST_NO_KEYCHAIN === "1";
}

/** Undefined when it isn't set, or isn't JSON. */
function testValue(env: NodeJS.ProcessEnv, name: string): unknown {
  return testModeEnabled(env) ? parseJson(env[name] ?? "") : undefined;
}

/** The coding agents that seem to be installed; null to look for them. */
export function testHarnessList(env: NodeJS.ProcessEnv): HarnessDetection[] | null {
  const list = testValue(env, "MORVANE_MIVO_TEST_HARNESSES");
  if (!Array.isArray(list)) return null;
  return list.filter(isRecord).flatMap((entry) => {
    const key = testText(entry.key);
    const label = testText(entry.label) || key;
    const version = testText(entry.version) || null;
    return key ? [{ key, label, found: Boolean(entry.found), path: null, version, error: null }] : [];
  });
}

/** The window that seems to be in front; null to ask the system. */
export function testWindowContext(env: NodeJS.ProcessEnv) {
  const window = testValue(env, "MORVANE_MIVO_TEST_WINDOW_CONTEXT");
  if (!isRecord(window)) return null;
  return {
    frontApp: testText(window.frontApp),
    windowTitle: testText(window.windowTitle),
    processPath: testText(window.processPath),
  };
}

export interface TestClock {
  now(): number;
  rng(): number;
}

const seedOfNone = 1_831_565_813;

/** The same times and random numbers in each run; null for those of the machine. */
export function testClock(env: NodeJS.ProcessEnv): TestClock | null {
  const epoch = textOf(env.MORVANE_MIVO_TEST_CLOCK_EPOCH_MS).trim();
  let time = Number(epoch);
  if (!testModeEnabled(env) || !epoch || !Number.isSafeInteger(time) || time < 0) return null;
  let state = Number(env.MORVANE_MIVO_TEST_RNG_SEED) >>> 0 || seedOfNone;
  return {
    now: () => time++,
    rng() {
      state ^= state << 13;
      state ^= state >>> 17;
      state ^= state << 5;
      return (state >>> 0) / 2 ** 32;
    },
  };
}
