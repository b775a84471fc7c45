/*
 * Tests the job registry together with the notifier, the task jobs and the check_jobs tool, on
 * real files in a temporary folder. Calling registry() again within a test plays a restart: the
 * new one knows of the old only through jobs.json, notified.json and the tails. Time stands still
 * unless a test moves it, so end times and ages can be foretold. What the user would be told is
 * gathered in notes instead of being shown.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { QuestionRequest } from "../../../common/jobs/agentQuestion.ts";
import { backgroundProvision } from "../../safety/contracts/provisionPresets.ts";
import { createCheckJobsTool } from "../../tools/jobs/checkJobs.ts";
import { createJobNotifier, type JobNotification } from "./jobNotifications.ts";
import { createJobRegistry } from "./jobRegistry.ts";
import { createTaskJobs } from "./taskJobs.ts";

let folder: string;
let time: number;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-jobs-"));
  time = 1000;
});
afterEach(() => rmSync(folder, { recursive: true }));

/** As after a start of the program. */
function registry(options: { max?: number } = {}) {
  const notes: JobNotification[] = [];
  const onChange = createJobNotifier({
    file: join(folder, "notified.json"),
    notify: (note) => notes.push(note),
  });
  const files = { file: join(folder, "jobs.json"), tailDir: join(folder, "tails") };
  return { notes, ...createJobRegistry({ ...files, now: () => time, onChange, ...options }) };
}

const choice = { label: "Yes", description: "Do it" };
const request = (requestId: string): QuestionRequest => ({
  requestId,
  source: "structured",
  questions: [{ header: "Sure?", question: "Go on?", options: [choice, choice], multiSelect: false }],
});

test("a restart stops agents and tasks, lets watches go on, and repeats no note", () => {
  const before = registry();
  const watch = { condition: "CI is green", deadlineAt: 9000 };
  before.add({ id: "w", label: "CI", kind: "watch", watch });
  before.add({ id: "t", label: "Tidy", kind: "task", sessionId: "s" });
  before.add({ id: "a", label: "", kind: "agent", capabilityProvision: backgroundProvision() });
  // The same question twice, under two request ids. Structured questions are remembered by that
  // id, so both are told; by text alone the second would be dropped.
  for (const id of ["r1", "r2"]) {
    before.update("a", { status: "running" });
    before.update("a", { status: "waiting", question: "Go on?", questionRequest: request(id) });
  }
  before.update("t", { status: "done", resultText: "x".repeat(2500) });
  const waiting = { kind: "AGENT_WAITING", title: "Agent waiting: a", detail: "Go on?", link: "job:a" };
  expect(before.notes).toMatchObject([
    waiting,
    waiting,
    { kind: "BACKGROUND_JOB_DONE", title: "Background task finished: Tidy", link: "session:s" },
  ]);

  time = 5000;
  const after = registry();
  // Only the agent counts: the task had ended and the watch goes on. The second call finds nothing
  // left to stop.
  expect(after.reconcileOnLoad()).toBe(1);
  expect(after.reconcileOnLoad()).toBe(0);
  expect(after.list()).toMatchObject([
    { id: "a", status: "stopped", resultText: "interrupted by restart", endedAt: 5000 },
    { id: "t", status: "done", resultText: `…${"x".repeat(2000)}`, endedAt: 1000 },
    { id: "w", status: "running", watch },
  ]);
  expect(after.get("a")).not.toHaveProperty("question");
  // A stopped agent has no note text, and the key of the finished task was read back from
  // notified.json.
  expect(after.notes).toEqual([]);
});

test("ended jobs are the first to go, with their output; what can't be read is kept aside", () => {
  const jobs = registry({ max: 2 });
  const [first, second] = ["1", "2"].map((id) => jobs.add({ id, label: id, kind: "task" }));
  writeFileSync(second?.tailPath ?? "", "text");
  jobs.update("2", { status: "done" });
  // With room for two, the third job pushes out 2, which has ended, and not the older 1, which
  // hasn't.
  jobs.add({ id: "3", label: "3", kind: "task" });
  expect(jobs.list().map(({ id }) => id)).toEqual(["3", "1"]);
  expect(existsSync(second?.tailPath ?? "")).toBe(false);

  // Only the first is whole: the second has nothing but an id, and the third has an empty
  // contract. Bad entries are dropped one by one, without losing the good.
  const list = { jobs: [first, { id: "no job" }, { ...first, id: "4", capabilityContract: {} }] };
  writeFileSync(join(folder, "jobs.json"), JSON.stringify(list));
  expect(registry().list()).toEqual([first]);
  // Cut-off JSON can't be read at all, so the list starts empty and the file's text survives under
  // another name.
  writeFileSync(join(folder, "jobs.json"), '{"jobs": [');
  expect(registry().list()).toEqual([]);
  const aside = readdirSync(folder).find((name) => name.startsWith("jobs.json.corrupt.")) ?? "";
  expect(readFileSync(join(folder, aside), "utf8")).toBe('{"jobs": [');
});

test("a task that the user stopped stays stopped, whatever it says in the end", () => {
  const jobs = registry();
  const tasks = createTaskJobs({ jobs, broadcast() {} });
  const controller = new AbortController();
  tasks.running.set("t", { controller });
  const fallback = { label: "Tidy", origin: { surface: "chat" }, sessionId: "t" };
  jobs.add({ id: "t", kind: "task", ...fallback });
  expect(tasks.stop("t")).toBe(true);
  expect(tasks.stop("t")).toBe(false);
  expect(controller.signal.aborted).toBe(true);
  // True though nothing changes: the stop ended the job first, and its status and text stay.
  expect(tasks.finish({ id: "t", status: "done", resultText: "Done.", fallback })).toBe(true);
  expect(jobs.get("t")).toMatchObject({ status: "stopped", resultText: "stopped by user" });
  // No job with this id was added, as when a task fails early; the record is made from the
  // fallback.
  expect(tasks.finish({ id: "early", status: "failed", resultText: "No folder.", fallback })).toBe(true);
  expect(jobs.get("early")).toMatchObject({ label: "Tidy", status: "failed", resultText: "No folder." });
});

test("the agent is told of jobs with the end of their output", async () => {
  const jobs = registry();
  const { tailPath } = jobs.add({ id: "1", label: "Fix\nit", kind: "agent" });
  const { appendJobTail } = createTaskJobs({ jobs, broadcast() {} });
  const said = (output: string) =>
    appendJobTail?.("1", { type: "tool_output", tool: "", callId: "", output });
  // 10,002 characters go over the 8000 that a line may have, so the beginning is cut and the end
  // survives; the note of the cut counts toward the limit.
  said(`${"x".repeat(9999)}end`);
  const [line = ""] = readFileSync(tailPath, "utf8").split("\n");
  expect(line).toMatch(/^\[\d+ chars elided: only the end of this event was kept\] x+end$/);
  expect(line.length).toBeLessThanOrEqual(8000);
  said("halfway");
  jobs.update("1", { status: "waiting", question: "Go on?", questionRequest: request("r") });
  // 90 seconds after the start at 1000, which the report gives as 2m.
  time += 90_000;

  const tool = createCheckJobsTool({ jobs, now: () => time });
  const report = async (args: object) => tool.render?.(await tool.run({ ...args }, {})) ?? "";
  expect(await report({ includeTail: false })).toBe(
    '[check_jobs] 1 job\n- "Fix it" ("agent", id "1") — "waiting", started 2m ago\n  waiting on:\n    Go on?',
  );
  expect(await report({ jobId: "1" })).toMatch(/recent output:\n {4}x+end\n {4}halfway$/);
  expect(await report({ jobId: "2" })).toMatch(/^\[error\] check_jobs.*no job with id 2$/s);
  expect(await report({ status: "done" })).toBe("[check_jobs] no jobs");
  // 34 more make 35 with the first; the report lists 20 and still gives the total.
  for (let n = 2; n <= 35; n++) jobs.add({ label: "more", kind: "task" });
  expect(await report({})).toMatch(/^\[check_jobs\] 20 of 35 jobs\n/);
});
