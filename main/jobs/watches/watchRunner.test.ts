/*
 * Drives the watch runner with a clock and timers that the tests own, over a real job registry in
 * a temporary folder. start builds both anew on the same files, which is how a restart is played.
 * runOut fires the planned timers one by one and moves the clock to each, so that hours pass at
 * once. The last table checks checkWatchVerdict by itself, without a runner.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { createJobRegistry } from "../registry/jobRegistry.ts";
import { createWatchRunner } from "./watchRunner.ts";
import { checkWatchVerdict, type WatchVerdict } from "./watchVerdict.ts";

let folder: string;
/**
 * In milliseconds, as the runner counts; polledAt and the summaries are in seconds.
 */
let time: number;
let timers: { at: number; action: () => void }[];
/** What each poll answers; in the end, always that it isn't met. One that hangs answers when it is called off. */
let verdicts: (WatchVerdict["verdict"] | "hangs")[];
let polledAt: number[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-watches-"));
  [time, timers, verdicts, polledAt] = [0, [], [], []];
});
afterEach(() => rmSync(folder, { recursive: true }));

/** As after a start of the program. */
function start() {
  // Timers don't outlive a process, so a new start begins with none. The clock and the files stay
  // as they are.
  timers = [];
  const now = () => time;
  const jobs = createJobRegistry({ file: join(folder, "jobs.json"), tailDir: join(folder, "tails"), now });
  const watches = createWatchRunner({
    jobs,
    now,
    log() {},
    async runPoll(_, signal) {
      polledAt.push(time / 1000);
      const verdict = verdicts.shift() ?? "not-met";
      if (verdict === "hangs") {
        await new Promise((resolve) => signal.addEventListener("abort", resolve));
        // It claims "met" after it was called off, so the runner has to discard the answer for the
        // test to pass.
        return { verdict: "met", summary: "" };
      }
      return { verdict, summary: `seen at ${time / 1000}` };
    },
    schedule(action, ms) {
      const timer = { at: time + ms, action };
      timers.push(timer);
      return () => {
        timers = timers.filter((one) => one !== timer);
      };
    },
  });
  return { jobs, watches };
}

/** Lets the clock run until nothing is planned any more. */
async function runOut() {
  // Timers come in the order they were planned, not by time. That is enough here: a watch has one
  // next poll, and the limit on a look is called off unless the look hangs.
  for (let next = timers.shift(); next; next = timers.shift()) {
    time = next.at;
    next.action();
    // Lets the promises of the poll settle, so that its next timer is planned before the loop
    // looks for one.
    await new Promise(setImmediate);
  }
}

// The pauses double from 30 seconds: 30, 60, 120, 240 and 480 give looks at 30, 90, 210, 450 and
// 930. With two minutes, the pause after 90 is cut to 30, for a last look at 120. The hanging look
// starts at 90 and is called off at 690, long after the deadline at 300.
test.each([
  [
    "its time is up, with a last look",
    2,
    [],
    [30, 90, 120],
    "expired",
    "I stopped watching before the condition was met; the deadline passed. Last state: seen at 120",
  ],
  [
    "it is met",
    60,
    ["unclear", "not-met", "unclear", "unclear", "met"],
    [30, 90, 210, 450, 930],
    "done",
    "seen at 930",
  ],
  [
    "its time is up, though a service hangs",
    5,
    ["not-met", "hangs"],
    [30, 90],
    "expired",
    "I stopped watching before the condition was met; the deadline passed. Last state: seen at 30",
  ],
  [
    "three looks in a row can't tell",
    60,
    ["not-met", "unclear", "unclear", "unclear"],
    [30, 90, 210, 450],
    "failed",
    "I couldn't check this watch: seen at 450",
  ],
] as const)("a watch ends when %s", async (_, deadlineMins, answers, times, status, resultText) => {
  const { jobs, watches } = start();
  verdicts = [...answers];
  const { jobId } = watches.create({ condition: " CI is green ", deadlineMins });
  await runOut();
  expect(polledAt).toEqual(times);
  expect(jobs.get(jobId)).toMatchObject({ label: "watch: CI is green", status, resultText });
  // The first "not-met" is in the first look, or in the second where the answers begin with
  // "unclear".
  expect(jobs.tail(jobId)).toContain(`] not-met — seen at ${times[answers[0] === "unclear" ? 1 : 0]}\n`);
});

// Zero counts as no deadline and gets the default, while 5000 and 0.5 are moved to the nearest
// bound.
test.each([
  [0, 120],
  [5000, 1440],
  [0.5, 1],
])("a deadline of %s minutes is one of %s", (deadlineMins, minutes) => {
  expect(start().watches.create({ condition: "x", deadlineMins }).deadlineAt).toBe(minutes * 60_000);
});

test("ten run at once, and go on after a restart unless their time is up", async () => {
  const before = start();
  const ids = Array.from({ length: 10 }, (_, n) =>
    before.watches.create({ condition: `${n}`, deadlineMins: n === 0 ? 1 : 600 }),
  ).map(({ jobId }) => jobId);
  const eleventh = () => before.watches.create({ condition: "one more" });
  expect(eleventh).toThrow("watch: already watching 10 conditions; stop one first");
  expect(before.watches.stop(ids[1] ?? "")).toBe(true);
  expect(before.watches.stop(ids[1] ?? "")).toBe(false);
  // The stopped watch freed one place, so this one fits.
  eleventh();
  before.watches.dispose();
  expect(timers).toEqual([]);

  // An hour later, only the watch with a deadline of one minute is over. Of the ten that were
  // running, nine go on.
  time = 3_600_000;
  const after = start();
  expect(after.watches.resume()).toBe(9);
  expect(after.watches.resume()).toBe(0);
  expect([0, 1, 2].map((n) => after.jobs.get(ids[n] ?? "")?.status)).toEqual([
    "expired",
    "stopped",
    "running",
  ]);
  verdicts = Array(9).fill("met");
  await runOut();
  expect(after.jobs.list({ status: "done" })).toHaveLength(9);
});

const looked = {
  type: "tool_result",
  tool: "grep",
  callId: "1",
  command: "",
  exitCode: 0,
  output: "",
} as const;
/**
 * A refused call has no exit code, and so is no look that could back a "met".
 */
const refused = { ...looked, exitCode: null, denied: true };

test.each<[string, string, SessionEvent[], string, string]>([
  [
    "the last verdict counts",
    "VERDICT: unclear\nso:\n  verdict: MET - it is green\n",
    [looked],
    "met",
    "it is green",
  ],
  ["what isn't met", "VERDICT: not-met — two fail", [], "not-met", "two fail"],
  ["no verdict", "It is green.", [looked], "unclear", "the check did not report a verdict"],
  [
    "a claim without a look",
    "VERDICT: met",
    [refused],
    "unclear",
    "the check claimed the condition was met without a successful read",
  ],
])("a poll's answer: %s", (_, text, events, verdict, summary) => {
  expect(checkWatchVerdict(text, events)).toEqual({ verdict, summary });
});
