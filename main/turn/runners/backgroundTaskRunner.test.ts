/*
 * Runs whole background tasks against a scripted model service and checks what reached the disk,
 * the transcript and the job list. Each test queues its answers on `service`, then starts a task
 * with the `run` that `startTasks` returns. The first answer is normally the declaration of
 * capabilities, because a task asks for that before its own turn; the later answers belong to the
 * turn. The hooks give each test a new service and a new temporary home, so neither answers nor
 * files carry over.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  callsTools,
  type ModelService,
  says,
  startModelService,
} from "../../../testing/services/modelService.ts";
import { type TestTurnOptions, testTurns } from "../../../testing/turnServices.ts";
import { makeSessionApproval } from "../approval/sessionApproval.ts";
import { type BackgroundTaskRequest, type FinishedTask, runBackgroundTask } from "./backgroundTaskRunner.ts";
import type { RetrievalOptions, TurnMemory } from "./turnMemory.ts";

let service: ModelService;
let home: string;
let folder: string;

beforeEach(async () => {
  service = await startModelService();
  home = mkdtempSync(join(tmpdir(), "mivo-task-"));
  folder = join(home, "project");
  mkdirSync(folder);
});
afterEach(async () => {
  await service.close();
  rmSync(home, { recursive: true });
});

function startTasks(options: Partial<TestTurnOptions> = {}) {
  // `options` is spread last, so a test may replace even the home or the service's address.
  const turns = testTurns({ home, baseUrl: service.baseUrl, ...options });
  const finished: FinishedTask[] = [];
  const running = new Map<string, { controller: AbortController }>();
  // `push` returns the new length, so `finish` answers true, as a list that stored the task would.
  // A false would make the runner broadcast once more.
  const jobs = { add: vi.fn(), broadcast() {}, finish: (task: FinishedTask) => finished.push(task) > 0 };
  const run = (request: BackgroundTaskRequest) =>
    runBackgroundTask({ services: turns.services, decider: turns.decider, jobs, running }, request);
  return { ...turns, run, jobs, running, finished };
}

/**
 * The declaration as a scripted answer: a test names only its tools, since the model's operation,
 * credential and network are needed by every contract here. It reads `folder` when called, so call
 * it inside a test, after the hook has set it.
 */
const declares = (...operations: string[]) =>
  callsTools([
    "declare_job_capabilities",
    {
      version: 1,
      operations: ["model.complete", ...operations],
      destinations: [folder],
      credentials: ["model:morvane"],
      network: true,
      delegationDepth: 0,
    },
  ]);

it("runs a task under the contract that it declared, and asks nobody", async () => {
  const { run, finished, asked, events, jobs } = startTasks();
  // The file already has text, so emptying it is refused while writing new.txt is not. Both calls
  // come in one reply, which shows that a refusal doesn't take its neighbour with it.
  const kept = join(folder, "kept.txt");
  writeFileSync(kept, "text");
  service.answer(
    declares("write_file"),
    callsTools(
      ["write_file", { path: "new.txt", content: "new" }],
      ["write_file", { path: kept, content: "" }],
    ),
    says("Done."),
  );
  // The prompt is the one place that names the folder. Its line break is there for the label, in
  // which "file\n in" must become "file in".
  const id = (await run({ prompt: `Make a file\n in ${folder}` })) ?? "";
  expect(readFileSync(join(folder, "new.txt"), "utf8")).toBe("new");
  expect(readFileSync(kept, "utf8")).toBe("text");
  expect(asked).toEqual([]);
  const told = JSON.stringify(service.chats().at(-1)?.messages);
  expect(told).toContain("This is a background job: nobody is there to approve anything. Ordinary calls run");
  expect(told).toContain("a background task has nobody to ask");
  // The refusal must not read as if a person had said no.
  expect(told).not.toContain("denied by user");
  expect(finished).toMatchObject([{ id, status: "done", resultText: "Done." }]);
  // The label is cut here as well, because a temporary path can push it past 60 characters.
  expect(jobs.add).toHaveBeenCalledWith(
    expect.objectContaining({ label: `Make a file in ${folder}`.slice(0, 60), destination: "~/project" }),
  );
  expect(events(id, "trace_capability_route")).toMatchObject([{ decision: { allowed: true } }]);
});

it("isn't told of tools that it may not have in the end", async () => {
  // Makes the recalled text depend on `offers`. The runner passes one that returns false for each
  // tool, so "Nothing to use" has to come out.
  const retrieval = (_: unknown, { offers }: RetrievalOptions) => ({
    text: offers?.("run_command") ? "Use run_command" : "Nothing to use",
    served: { destinations: 0 },
    precedents: [],
  });
  const known = { signatureFor: () => ({}), retrieval };
  const { run } = startTasks({ memory: { sessions: known as unknown as TurnMemory } });
  service.answer(declares(), says("Done."));
  await run({ prompt: `Look at ${folder}` });
  expect(JSON.stringify(service.chats().at(-1)?.messages[0])).toContain("Nothing to use");
});

it("changes nothing for a chat in plan mode", async () => {
  const { run } = startTasks();
  // The contract does cover `write_file`, so its refusal can only come from plan mode. The empty
  // listing then shows that looking is still allowed and that no new.txt was made.
  service.answer(
    declares("write_file", "list_dir"),
    callsTools(["write_file", { path: "new.txt", content: "new" }], ["list_dir", {}]),
    says("This is the plan."),
  );
  await run({ prompt: `Make a file in ${folder}`, sessionApproval: makeSessionApproval("plan") });
  const told = JSON.stringify(service.chats().at(-1)?.messages);
  expect(told).toContain("this task was started in plan mode");
  expect(told).toContain("(empty directory)");
});

// The first case queues no answers: without a folder the task ends before the model is asked.
it.each([
  ["no folder", "Do it.", [], "This background task has no working directory."],
  [
    "no declaration",
    "Do it in {folder}",
    [says("I would rather talk.")],
    "This background job was stopped before it started. Mivo could not work out what authority it would need",
  ],
])("fails before it begins with %s", async (_, prompt, answers, told) => {
  const { run, finished, events, jobs, running } = startTasks();
  service.answer(...answers);
  const id = (await run({ prompt: prompt.replace("{folder}", folder) })) ?? "";
  expect(events(id, "error")).toMatchObject([{ text: expect.stringContaining(told) }]);
  // No job was added for such a task, so `fallback` is what still ties its end to a session.
  expect(finished).toMatchObject([{ status: "failed", fallback: { sessionId: id } }]);
  expect(jobs.add).not.toHaveBeenCalled();
  expect(running.size).toBe(0);
});

it("reads on in what it saved itself, but nowhere else outside its folder", async () => {
  const { run, events } = startTasks();
  // 300 matches are too long for one answer, so the result is saved and the model is told the
  // path, which the next scripted answer picks out of the messages.
  writeFileSync(join(folder, "many.txt"), "needle\n".repeat(300));
  writeFileSync(join(home, "other.txt"), "needle");
  service.answer(
    declares("grep", "read_file"),
    callsTools(["grep", { pattern: "needle" }]),
    ({ messages }) => {
      const [, saved] = /saved at (\S+) /.exec(JSON.stringify(messages)) ?? [];
      return callsTools(["read_file", { path: saved }], ["read_file", { path: join(home, "other.txt") }]);
    },
    says("Done."),
  );
  const id = (await run({ prompt: `Look for needles in ${folder}` })) ?? "";
  const read = events(id, "tool_result").filter(({ tool }) => tool === "read_file");
  // A refused call has no exit code, so its `denied` flag shows instead. The refusal comes first
  // although that call was second in the reply.
  expect(read.map(({ exitCode, denied }) => exitCode ?? denied)).toEqual([true, 0]);
});

it("counts as failed when its last answer calls a tool that isn't there", async () => {
  const { run, finished } = startTasks();
  // The declaration names no tool but the model's own operation, so `write_file` isn't there for
  // this turn, either time.
  const unknown = callsTools(["write_file", { path: "a" }]);
  service.answer(declares(), unknown, unknown);
  await run({ prompt: `Make a file in ${folder}` });
  expect(finished).toMatchObject([{ status: "failed", resultText: expect.stringContaining("write_file") }]);
});

it("ends quietly when it is stopped", async () => {
  const { run, running, finished, events, services } = startTasks();
  // The delay keeps the declaration pending, so the abort arrives while the task is still being
  // prepared.
  service.answer({ ...declares(), delayMs: 5000 });
  const task = run({ prompt: `Look at ${folder}` });
  // The id is there without waiting, because the runner registers the task before its first
  // `await`.
  const [id = ""] = running.keys();
  running.get(id)?.controller.abort();
  await task;
  expect(finished).toMatchObject([{ status: "stopped", resultText: "stopped by user" }]);
  expect(events(id, "error")).toEqual([]);
  expect(events(id, "assistant_done")).toMatchObject([{ stopped: true }]);
  expect(services.sessions.metadata(id).unread).not.toBe(true);
});
