import { expect, onTestFinished, test } from "vitest";
import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import { callsTools, says, startModelService } from "../../../testing/services/modelService.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { testTool } from "../../../testing/turnRuns.ts";
import { episodeMemory, testTurns } from "../../../testing/turnServices.ts";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import { runWatchPoll } from "./watchPoll.ts";

test("a look leaves neither another watch nor any change", async () => {
  const service = await startModelService();
  onTestFinished(() => service.close());
  const ran: string[] = [];
  const names = ["look", "watch", "watch_pr", "change"];
  const tools = createToolRegistry(
    names.map((name) => ({
      ...testTool(name, {
        tier: name === "change" ? "prompt" : "safe",
        effect: name === "look" ? "read" : "write",
      }),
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
  const job: JobRecord = {
    id: "job",
    label: "CI",
    kind: "watch",
    origin: { surface: "chat" },
    sessionId: "",
    status: "running",
    startedAt: 0,
    tailPath: "",
    watch: { condition: "CI is green", deadlineAt: 1 },
  };
  const verdict = await runWatchPoll(services, job, new AbortController().signal);
  expect([verdict.verdict, ran]).toEqual(["met", ["look"]]);
  expect(episodes).toEqual([]);
});
