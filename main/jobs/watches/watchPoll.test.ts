/*
 * Runs single watch polls against a model service with scripted answers, to see which tool calls
 * get through and what is left behind. Each test queues two answers: one that calls tools, then
 * one with the verdict. What counts is read afterwards from the tools that ran, from the episodes,
 * or from the messages of the last request to the model.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { JobRecord, JobWatch } from "../../../common/jobs/jobRecord.ts";
import { callsTools, says, startModelService } from "../../../testing/services/modelService.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { testTool } from "../../../testing/turnRuns.ts";
import { episodeMemory, testTurns } from "../../../testing/turnServices.ts";
import { createReadFileTool } from "../../tools/files/readFile.ts";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import { runWatchPoll } from "./watchPoll.ts";

/**
 * The empty session id makes runWatchPoll skip its route event, so these jobs need no session.
 */
const watchJob = (watch: Partial<JobWatch>, destination?: string): JobRecord => ({
  id: "job",
  label: "CI",
  kind: "watch",
  origin: { surface: "chat" },
  sessionId: "",
  status: "running",
  startedAt: 0,
  tailPath: "",
  destination,
  watch: { condition: "", deadlineAt: 1, ...watch },
});

test("a look leaves neither another watch nor any change", async () => {
  const service = await startModelService();
  onTestFinished(() => service.close());
  const ran: string[] = [];
  const names = ["look", "watch", "watch_pr", "change"];
  // Both watch tools are given the same "safe" tier as the reading one, so the tier alone would
  // not tell them apart; "change" is the one that would prompt.
  const tools = createToolRegistry(
    names.map((name) => ({
      ...testTool(name, {
        tier: name === "change" ? "prompt" : "safe",
        effect: name === "look" ? "read" : "write",
      }),
      // Only a call that was let through gets here, so the list holds just the tools that really
      // ran.
      run: () => {
        ran.push(name);
        return { exitCode: 0, output: "" };
      },
    })),
  );
  const { episodes, memory } = episodeMemory();
  const { services } = testTurns({ home: temporaryFolder(), baseUrl: service.baseUrl, tools, memory });
  service.answer(
    callsTools(...names.map((name): [string, object] => [name, {}])),
    says("VERDICT: met — Green."),
  );
  const verdict = await runWatchPoll(
    services,
    watchJob({ condition: "CI is green" }),
    new AbortController().signal,
  );
  // All four tools were called in one answer and one ran. That successful read is also what lets
  // the claim "met" stand.
  expect([verdict.verdict, ran]).toEqual(["met", ["look"]]);
  expect(episodes).toEqual([]);
});

// The home folder is the job's destination and both files lie outside it, so the path in the watch
// is the only difference between them.
test("outside its folder, a look reads only what the user approved at the start", async () => {
  const service = await startModelService();
  onTestFinished(() => service.close());
  const [home, elsewhere] = [temporaryFolder(), temporaryFolder()];
  const [report, other] = ["report.txt", "other.txt"].map((name) => join(elsewhere, name));
  for (const path of [report, other]) writeFileSync(path ?? "", `This is ${path}.`);
  const tools = createToolRegistry([createReadFileTool()]);
  const { services } = testTurns({ home, baseUrl: service.baseUrl, tools });
  service.answer(
    callsTools(["read_file", { path: report }], ["read_file", { path: other }]),
    says("VERDICT: met — It is there."),
  );
  const job = watchJob({ condition: "The report is there", path: report }, home);
  await runWatchPoll(services, job, new AbortController().signal);
  // The last request carries the results of both reads, the granted text as well as the refusal.
  const told = JSON.stringify(service.chats().at(-1)?.messages);
  expect(told).toContain(`This is ${report}.`);
  expect(told).not.toContain(`This is ${other}.`);
  expect(told).toContain("a watch only reads");
  // The refusal must not pass for a choice of the user, who was never asked.
  expect(told).not.toContain("denied by user");
});
