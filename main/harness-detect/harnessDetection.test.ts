/*
 * Checks detection, version probing and caching of agent programs. The first two run real shell
 * scripts written to temporary folders; the cache runs on a clock and a run counter held by the
 * test, so no time has to pass.
 */
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { cachedHarnessDetection, detectFrontierHarnesses, probeHarnessVersion } from "./harnessDetection.ts";

function program(folder: string, name: string, script: string, mode = 0o755): string {
  const path = join(folder, name);
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, mode);
  return path;
}

test("each agent tells its version, or why it can't be used", async () => {
  const folder = temporaryFolder();
  const claude = program(folder, "claude", "echo ' 2.1 (agent) '; echo more");
  // Without an execute bit the file is still found, so the result keeps its path next to the
  // error.
  const codex = program(folder, "codex", "echo 1", 0o644);
  const places = { env: {}, loginPath: "", home: "", extraDirs: [folder] };
  expect(await detectFrontierHarnesses(places)).toEqual([
    { key: "claude", label: "Claude Code", found: true, path: claude, version: "2.1 (agent)", error: null },
    {
      key: "codex",
      label: "Codex CLI",
      found: false,
      path: codex,
      version: null,
      error: `Found ${codex}, but it isn't executable.`,
    },
  ]);
  const exists = () => {
    throw new Error("no disk");
  };
  const [broken] = await detectFrontierHarnesses({ ...places, exists });
  expect(broken?.error).toBe("Couldn't look for claude: no disk");
});

test.each([
  ["says nothing", "true"],
  ["fails", "echo 1; exit 3"],
  ["takes too long", "exec sleep 20"],
  ["leaves its output open and resists", "trap '' TERM; sleep 4 & sleep 4"],
])("a program that %s has no version", async (_, script) => {
  const path = program(temporaryFolder(), "agent", script);
  expect(await probeHarnessVersion(path, { timeoutMs: 200 })).toBeNull();
});

test("a detection is shared for a while; one that failed isn't", async () => {
  let time = 0;
  let runs = 0;
  const detect = async () => {
    if (++runs === 3) throw new Error("no");
    return [];
  };
  const cached = cachedHarnessDetection({ detect, now: () => time });
  await Promise.all([cached(), cached()]);
  time = 29_999;
  await cached();
  expect(runs).toBe(1);
  await cached({ refresh: true });
  // The refresh restarted the age at 29,999, so 30,001 ms have passed: run 3 fails, and run 4
  // shows that the failure wasn't kept.
  time = 60_000;
  await expect(cached()).rejects.toThrow("no");
  await cached();
  expect(runs).toBe(4);
});
