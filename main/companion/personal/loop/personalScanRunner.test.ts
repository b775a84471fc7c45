/*
 * Tests when scans run and what is left of one whose steps fail. Time is replaced by a set of
 * waiting actions that a test fires by hand, and the steps are stubs that a test can override.
 */
import { expect, test, vi } from "vitest";
import { createPersonalScanRunner, type PersonalScanRunnerOptions } from "./personalScanRunner.ts";

function newRunner(steps: Partial<PersonalScanRunnerOptions> = {}) {
  const waiting = new Set<() => void>();
  const log = vi.fn();
  const deliver = vi.fn(async () => {});
  const runner = createPersonalScanRunner({
    collect: async () => ({ signals: [], notes: [] }),
    triage: async () => ({ verdict: "quiet", salient: [], notes: [] }),
    deliver,
    schedule(action, ms) {
      // One hour in milliseconds, checked each time a scan is scheduled.
      expect(ms).toBe(3_600_000);
      waiting.add(action);
      return () => void waiting.delete(action);
    },
    log,
    ...steps,
  });
  return { runner, waiting, deliver, log };
}

test("a scan comes an hour after the start and after the last one, until the agent is switched off", async () => {
  const { runner, waiting, deliver } = newRunner();
  runner.start();
  runner.start();
  expect([waiting.size, deliver.mock.calls.length]).toEqual([1, 0]);
  const [fire] = waiting;
  waiting.clear();
  fire?.();
  // The fired scan is still under way, and a second one at the same time gives null instead of
  // running.
  expect(await runner.scan()).toBeNull();
  await vi.waitFor(() => expect(waiting.size).toBe(1));
  expect(deliver).toHaveBeenCalledTimes(1);
  const last = runner.scan();
  // Stopped in the middle, the scan still delivers, which makes two deliveries, but schedules no
  // successor.
  runner.stop();
  await last;
  expect([waiting.size, deliver.mock.calls.length, runner.running()]).toEqual([0, 2, false]);
});

test("whatever fails, the rest is told", async () => {
  const fail = async () => {
    throw new Error("broken");
  };
  const { runner, log } = newRunner({ collect: fail, triage: fail, deliver: fail });
  // Failures to collect and triage reach the notes, while a failed delivery shows only in the log.
  expect(await runner.scan()).toMatchObject({
    notes: ["collect failed: broken", "triage failed: broken"],
    triage: { verdict: "fallback" },
    brief: expect.stringContaining("Nothing observed"),
  });
  expect(log.mock.calls.flat()).toEqual([
    "personal scan: collect failed: broken",
    "personal scan: triage failed, using fallback ranking: broken",
    "personal scan: deliver failed: broken",
  ]);
});
