/*
 * Runs the whole program with a scripted model and follows background jobs from their start to
 * their notice, across restarts. The first test leaves a registry behind as a crash would and sees
 * which work is resumed. The second has the model dispatch an agent, answers the agent's question
 * as the user would, and checks each permission the agent was given. Listeners are set up before
 * the step that triggers them, and both tests restart at the end to show that a notice isn't
 * repeated.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { callsTools, type ModelService, says } from "../../../testing/services/modelService.ts";
import type { AgentQuery } from "../../jobs/agents/agentRuntime.ts";
import { createJobRegistry } from "../../jobs/registry/jobRegistry.ts";

const program = programForTests();
let folder: string;
let project: string;
let service: ModelService;

beforeEach(() => {
  // Taken anew before each test, as the folder and the model service belong to the run at hand.
  ({ folder, service } = program);
  project = join(folder, "project");
});
afterEach(() => void vi.unstubAllEnvs());

test("after a crash, a watch goes on in its folder and is told of once, and other work reads as interrupted", async () => {
  // Writes the job files directly, before the program starts. Neither job is ended, so the program
  // finds both as still running.
  const left = createJobRegistry({
    file: join(folder, "data/jobs.json"),
    tailDir: join(folder, "data/job-tails"),
  });
  // The deadline is an hour ahead, so the watch is still due when the program comes up.
  const watch = { condition: "The release is out", deadlineAt: Date.now() + 3_600_000 };
  left.add({ id: "w", label: "Release", kind: "watch", destination: project, watch });
  left.add({ id: "t", label: "Tidy", kind: "task" });
  writeFileSync(join(project, "release.md"), "Out since today.");
  // The script for one look of the watch: first the model asks to write and to read a file, then
  // it gives its verdict.
  service.answer(
    callsTools(["write_file", { path: "seen", content: "" }], ["read_file", { path: "release.md" }]),
    says("VERDICT: met — it is out since today"),
  );
  // Set before the start, so that the watch's timer is among the recorded calls.
  const timers = vi.spyOn(globalThis, "setTimeout");
  const page = await program.start();
  const told = next(page.onNotifications, ({ notifications }) =>
    notifications.some(({ kind }) => kind === "WATCH_MET"),
  );
  expect(await page.listJobs()).toMatchObject([
    { id: "t", status: "stopped", resultText: "interrupted by restart" },
    { id: "w", status: "running" },
  ]);
  // Finds the latest timer of 30 seconds and runs it by hand, which saves the wait. If the watch
  // had set no such timer, the call would throw and fail the test.
  const [poll] = timers.mock.calls.findLast(([, ms]) => ms === 30_000) ?? [];
  (poll as () => void)();
  expect((await told).notifications[0]).toMatchObject({
    title: "Watch met: Release",
    detail: "it is out since today",
  });
  // The relative path was read from the watch's own folder, since only the project holds this
  // file.
  expect(JSON.stringify(service.chats().at(-1)?.messages)).toContain("Out since today.");
  // The model asked for write_file as well, yet no file appeared: a watch may look but not change
  // anything.
  expect(existsSync(join(project, "seen"))).toBe(false);

  program.shell.app.quit();
  const later = await program.start();
  expect(
    (await later.notificationsFeed()).notifications.filter(({ kind }) => kind === "WATCH_MET"),
  ).toHaveLength(1);
});

test("a delegated agent asks the user, goes on with the answer, and is told of once", async () => {
  const bin = join(folder, "bin");
  mkdirSync(bin);
  // An empty file that can be executed is enough for the agent to be found on the PATH. The work
  // itself is done by agentQuery.
  writeFileSync(join(bin, "claude"), "", { mode: 0o755 });
  vi.stubEnv("PATH", `${bin}${delimiter}${process.env.PATH}`);
  const option = (label: string) => ({ label, description: `Use ${label}` });
  // The spaces around it are deliberate. The user is shown and answers the trimmed question, while
  // the agent must get the answer under its own exact text.
  const question = " Which login? ";
  const questions = [{ question, header: "Login", options: [option("Old"), option("New")] }];
  const steps: unknown[] = [];
  // Plays the agent: it asks for four permissions in turn, keeps each decision in steps, and then
  // reports success.
  const agentQuery: AgentQuery = async function* ({ options: { permissionMode, canUseTool } }) {
    // As the library does: in other modes it asks nobody.
    const check: typeof canUseTool = async (...step) =>
      permissionMode === "default" ? canUseTool(...step) : { behavior: "deny", message: permissionMode };
    const { signal } = new AbortController();
    steps.push(await check("Write", { file_path: "login.ts" }, { signal, toolUseID: "1" }));
    steps.push(await check("Read", { file_path: "/etc/passwd" }, { signal, toolUseID: "2" }));
    steps.push(await check("Task", {}, { signal, toolUseID: "3" }));
    steps.push(await check("AskUserQuestion", { questions }, { signal, toolUseID: "4" }));
    yield { type: "assistant", message: { content: [{ type: "text", text: "Using the new one." }] } };
    yield { type: "result", subtype: "success", result: "The login works." };
  };
  // Both runs start alike, so the restart at the end has the same agent at hand.
  const start = () =>
    program.start({ MORVANE_MIVO_FRONTIER_RUNTIME: "claude-sdk" }, { contents: { agentQuery } });
  const page = await start();
  await page.saveSettings({ frontier: "claude" });
  await page.setWorkingDirectory(project);
  // The destination "." is the project, so writing login.ts there is allowed while reading
  // /etc/passwd is not.
  const contract = {
    version: 1,
    operations: ["process.execute", "filesystem.read", "filesystem.write"],
    destinations: ["."],
    credentials: ["frontier:claude"],
    network: true,
    delegationDepth: 0,
  };
  service.answer(
    callsTools(["dispatch_agent", { task: "Mend the login", contract }]),
    says("It is on its way."),
  );
  const asked = next(page.onApproval);
  const waits = next(page.onJobs, ({ jobs: [job] }) => job?.status === "waiting");
  await page.startChat("Have the login mended");
  // Dispatching needs the user's approval first; the agent starts only after this.
  await page.approve((await asked).id);

  const [job] = (await waits).jobs;
  const { id = "", sessionId, questionRequest } = job ?? {};
  expect(sessionId).toBe((await asked).sessionId);
  expect((await page.notificationsFeed()).notifications[0]).toMatchObject({
    kind: "AGENT_WAITING",
    detail: "Login: Which login?",
    link: `job:${id}`,
  });
  const requestId = questionRequest?.requestId ?? "";
  const answer = { answers: { "Which login?": "New" } };
  // An answer to another request is turned down and leaves the job waiting, so the right one still
  // works afterwards.
  expect(await page.answerAgentQuestion({ jobId: id, requestId: "other", answer })).toBe(false);
  const done = next(page.onJobs, ({ jobs: [job] }) => job?.status === "done");
  expect(await page.answerAgentQuestion({ jobId: id, requestId, answer })).toBe(true);
  expect((await done).jobs).toMatchObject([{ id, resultText: "The login works." }]);
  // In the order asked: inside the contract, outside its folder, a tool that isn't offered, and
  // the question with the user's answer filled in.
  expect(steps).toEqual([
    { behavior: "allow", updatedInput: { file_path: "login.ts" } },
    { behavior: "deny", message: expect.stringContaining('destination "/etc/passwd" is outside') },
    { behavior: "deny", message: "Claude tool Task is not part of Mivo's contracted tool set" },
    { behavior: "allow", updatedInput: { questions, answers: { [question]: "New" } } },
  ]);

  program.shell.app.quit();
  const { notifications } = await (await start()).notificationsFeed();
  // Matching against an array also checks its length, so exactly one notice is left after the
  // restart.
  expect(notifications.filter(({ kind }) => kind === "AGENT_DONE")).toMatchObject([
    { link: `session:${sessionId}` },
  ]);
});
