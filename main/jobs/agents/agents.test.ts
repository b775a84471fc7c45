/*
 * Tests delegated agents with real child processes: a shell script named codex, put first on the
 * search path, plays the agent program. The script is run through the dispatch tool or the
 * delegate tool, so contract, launch, job record and output are tried together. The temporary
 * folder is shared state: it holds the script, the jobs file and the tails, and is the agent's
 * working directory. It is made afresh before each test, so agentThatRuns must be called before an
 * agent is started.
 */
import { writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { JobRecord, JobStatus } from "../../../common/jobs/jobRecord.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { createDelegateTool } from "../../tools/agents/delegate.ts";
import { createDispatchAgentTool } from "../../tools/agents/dispatchAgent.ts";
import { createJobRegistry } from "../registry/jobRegistry.ts";
import type { AgentJobHandle } from "./agentJob.ts";
import { type AgentProcessOptions, dispatchAgent } from "./agentProcess.ts";
import { runFrontierCli } from "./frontierLaunch.ts";
import { endLeftAgents } from "./leftAgents.ts";

let folder: string;
let context: ToolContext;
const contract = {
  version: 1,
  operations: ["process.execute", "filesystem.read"],
  destinations: ["."],
  credentials: ["frontier:codex"],
  network: true,
  delegationDepth: 0,
};

/** Puts an agent on the search path that runs this, with its task in $task. */
function agentThatRuns(script: string) {
  // The empty loop leaves task at the last argument, which is where the prompt arrives. The
  // delegate test reads the arguments before it as $2 to $5.
  const path = join(folder, "codex");
  writeFileSync(path, `#!/bin/sh\nfor task; do :; done\n${script}\n`, { mode: 0o755 });
}

beforeEach(() => {
  folder = temporaryFolder();
  context = { defaultCwd: folder, authorization: { id: "a", source: "test" } };
  // Ahead of the rest of PATH, so a codex that is installed on the machine isn't found first.
  vi.stubEnv("PATH", `${folder}${delimiter}${process.env.PATH}`);
});
afterEach(() => vi.unstubAllEnvs());

/** As after a start of the program. */
function registry() {
  const seen: JobStatus[] = [];
  // Looks at the first job of the list only, and leaves out a status equal to the last one seen,
  // since updates of other fields would repeat it.
  const onChange = ([job]: JobRecord[]) => void (job && seen.at(-1) !== job.status && seen.push(job.status));
  return {
    seen,
    ...createJobRegistry({ file: join(folder, "jobs.json"), tailDir: join(folder, "tails"), onChange }),
  };
}

/** Has the agent's tool start it. */
async function dispatch(jobs: ReturnType<typeof registry>, task: string, options?: AgentProcessOptions) {
  // The handle is caught on its way through dispatch. If it stays undefined, the tool never got
  // that far, and its output says why.
  let agent: AgentJobHandle | undefined;
  const tool = createDispatchAgentTool({
    target: "codex",
    async dispatch(request) {
      agent = dispatchAgent(jobs, request, options);
      return agent;
    },
  });
  const result = await tool.run({ task, contract }, context);
  if (!agent) throw new Error(result.output);
  return agent;
}

// The script halts at the question until the file go exists, so the waiting state can't be missed.
// With quietMs at 50, silence is checked every 50 ms, and [Y/n] makes the line count as a
// question.
test("an agent works under its contract, seems to ask once it is quiet, and ends with what it said last", async () => {
  agentThatRuns(`
    printf '%s\\n' "$MORVANE_MIVO_CAPABILITY_CONTRACT" "$task" "secret: $SECRET"
    printf 'Overwrite it [Y/n]'
    while [ ! -e go ]; do sleep 0.02; done
    echo; echo Written.`);
  // Set in the program's environment but not covered by the contract, so the agent must see it
  // empty.
  vi.stubEnv("SECRET", "hidden");
  const jobs = registry();
  const { jobId, label, done } = await dispatch(jobs, "Fix  the\nlogin", { quietMs: 50 });
  expect(label).toBe("Codex CLI: Fix the login");
  await vi.waitFor(() => expect(jobs.get(jobId)?.status).toBe("waiting"));
  expect(jobs.get(jobId)).toMatchObject({
    question: "Overwrite it [Y/n]",
    questionRequest: { source: "inferred", questions: [{ question: "Overwrite it [Y/n]", options: [] }] },
  });
  writeFileSync(join(folder, "go"), "");
  expect(await done).toMatchObject({ status: "done", destination: folder, target: "codex" });
  expect(jobs.seen).toEqual(["running", "waiting", "running", "done"]);
  const [told = "", ...task] = jobs.tail(jobId, 10_000).split("\n");
  expect(JSON.parse(told)).toMatchObject({ operations: ["filesystem.read", "process.execute"] });
  expect(task.join("\n")).toMatch(
    /^Capability contract .*\nFix {2}the\nlogin\nsecret: \nOverwrite it \[Y\/n\]\nWritten\.\n$/s,
  );
});

// The script never ends by itself. The limit is 64 × 1,048,576 = 67,108,864 characters; ignoring
// PIPE keeps the closed pipe from ending yes by that signal.
test("an agent that prints without end is stopped before it fills the disk", async () => {
  agentThatRuns("trap '' PIPE; yes");
  const { done } = await dispatch(registry(), "one");
  expect(await done).toMatchObject({
    status: "failed",
    resultText: "stopped after it had printed more than 64 MiB",
  });
});

test("an agent is stopped by the user, and after a crash by the next start", async () => {
  agentThatRuns("echo begun; sleep 60");
  const jobs = registry();
  const stopped = await dispatch(jobs, "one");
  expect(stopped.stop()).toBe(true);
  expect(stopped.stop()).toBe(false);
  expect(await stopped.done).toMatchObject({ status: "stopped" });

  const left = await dispatch(jobs, "two");
  // endLeftAgents passes over a job without a recorded process, and that record arrives only some
  // time after the start.
  await vi.waitFor(() => expect(jobs.get(left.jobId)?.process).toBeDefined());
  // A second registry on the same file plays the restarted program, while the first still watches
  // the child. The first sees it killed, without an exit code of 0, and so calls it failed.
  const next = registry();
  await endLeftAgents(next);
  expect(next.reconcileOnLoad()).toBe(1);
  expect(next.get(left.jobId)).toMatchObject({ status: "stopped", resultText: "interrupted by restart" });
  // The program that crashed would have seen it end.
  expect(await left.done).toMatchObject({ status: "failed" });
});

test("the turn waits for an agent, and hears why its model was refused", async () => {
  const tool = createDelegateTool({ target: "codex", runner: runFrontierCli, model: "big-1", effort: "low" });
  const run = async () => tool.render?.(await tool.run({ task: "Fix it", contract }, context));
  agentThatRuns('echo "$2 $3 $4 $5"');
  expect(await run()).toMatch(/^\[delegate:codex exit 0\].*\n-m big-1 -c model_reasoning_effort=low\n$/s);
  agentThatRuns(`echo "'big-1' model is not supported when using Codex with a team account"; exit 1`);
  expect(await run()).toContain(
    'Codex CLI rejected the model "big-1": it is not available to a team account',
  );
  // Names the model, so the refusal is blamed on it; the same error without the name, below, gets
  // no such explanation.
  agentThatRuns('echo "HTTP 400 invalid_request_error: big-1"; exit 1');
  expect(await run()).toContain('rejected the request for model "big-1"');
  agentThatRuns('echo "HTTP 400 invalid_request_error"; exit 3');
  expect(await run()).toMatch(/^\[delegate:codex exit 3\] ?\n?\(/);
});

test("no agent starts without the authority to", async () => {
  const started = vi.fn();
  const tool = createDispatchAgentTool({ target: "codex", dispatch: started });
  // A contract that may read but not execute doesn't cover the start of a program.
  const narrow = { ...contract, operations: ["filesystem.read"] };
  expect(await tool.run({ task: "Fix it", contract: narrow }, context)).toMatchObject({
    error: true,
    output: expect.stringMatching(/^error: dispatch failed: frontier dispatch must declare/),
    capabilityDenials: [{ contractId: null, code: "operation_required" }],
  });
  expect((await tool.run({ task: " ", contract }, context)).output).toBe(
    "error: task is required; nothing was dispatched",
  );
  expect(started).not.toHaveBeenCalled();
});
