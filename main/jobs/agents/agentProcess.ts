/** A delegated agent that is a program of its own. Nobody can answer it; what seems to be a question is only told. */
import { type ChildProcess, spawn as spawnChild } from "node:child_process";
import type { JobStatus } from "../../../common/jobs/jobRecord.ts";
import { processStart } from "../../core/process/processStart.ts";
import { killProcessTree } from "../../tools/shell/processTree.ts";
import { spawnErrorText } from "../../tools/shell/shellRunner.ts";
import type { JobRegistry } from "../registry/jobRegistry.ts";
import { type AgentJobHandle, type AgentTask, beginAgentJob } from "./agentJob.ts";

export interface AgentProcessOptions {
  /** How long it prints nothing before its last line may count as a question. */
  quietMs?: number;
  now?: () => number;
}

const maxCheckMs = 5000;
/** What the agent has started may hold its output open. */
const graceMs = 1000;
const maxOutputMiB = 64;

export function dispatchAgent(
  jobs: JobRegistry,
  task: AgentTask,
  { quietMs = 30_000, now = Date.now }: AgentProcessOptions = {},
): AgentJobHandle {
  const job = beginAgentJob(jobs, task);
  const { id, label, launch, done } = job;
  const group = process.platform !== "win32";
  let heardAt = now();
  let heard = 0;
  /** How the job will end, once it is being stopped. */
  let stopping: { status: JobStatus; resultText?: string } | null = null;

  const failToStart = (error: unknown) => job.end("failed", `spawn failed: ${spawnErrorText(error, task)}`);
  const hear = (text: string) => {
    job.print(text);
    heardAt = now();
    heard += text.length;
    if (heard > maxOutputMiB * 1_048_576) return stopFlood();
    if (job.record()?.status === "waiting") job.update({ status: "running" });
  };

  let child: ChildProcess;
  try {
    child = start();
  } catch (error) {
    failToStart(error);
    throw error;
  }
  const { pid } = child;
  const quietCheck = setInterval(checkQuiet, Math.min(quietMs, maxCheckMs)).unref();
  void done.then(() => {
    clearInterval(quietCheck);
    closeOutput();
  });
  if (pid !== undefined) {
    void processStart(pid).then((start) => start && job.update({ process: { pid, start } }));
  }
  child.stdout?.setEncoding("utf8").on("data", hear);
  child.stderr?.setEncoding("utf8").on("data", hear);
  child.on("error", (error) => {
    // With a process there, it only tells that a signal couldn't be sent.
    if (pid === undefined) failToStart(error);
  });
  child.on("exit", (code) => {
    const end = () => {
      const { status, resultText } = stopping ?? { status: code === 0 ? "done" : "failed" };
      job.end(status, resultText);
    };
    const timer = setTimeout(end, graceMs);
    child.on("close", () => {
      clearTimeout(timer);
      end();
    });
  });

  /** Without pipes when the program has too many files open. */
  function start(): ChildProcess {
    return spawnChild(launch.file, launch.args, {
      cwd: task.cwd,
      env: launch.env,
      windowsHide: true,
      detached: group,
      stdio: ["ignore", "pipe", "pipe"],
    });
  }

  function stop(as: NonNullable<typeof stopping>): boolean {
    if (stopping || job.hasEnded()) return false;
    stopping = as;
    killProcessTree(child, { group });
    return true;
  }

  /** It would fill the disk, and reading on would take all of this thread's time. */
  function stopFlood(): void {
    closeOutput();
    stop({ status: "failed", resultText: `stopped after it had printed more than ${maxOutputMiB} MiB` });
  }

  function closeOutput(): void {
    child.stdout?.destroy();
    child.stderr?.destroy();
  }

  function checkQuiet(): void {
    if (stopping || job.record()?.status !== "running" || now() - heardAt < quietMs) return;
    const question = job.recent().trimEnd().split("\n").at(-1)?.trim() ?? "";
    if (!looksLikeQuestion(question)) return;
    job.update({
      status: "waiting",
      question,
      questionRequest: {
        requestId: `${id}:inferred:${now()}`,
        source: "inferred",
        questions: [{ header: "", question, options: [], multiSelect: false }],
      },
    });
  }

  return {
    jobId: id,
    label,
    done,
    stop: () => stop({ status: "stopped" }),
  };
}

/** Whether a program that prints this and then nothing more waits for an answer. */
export function looksLikeQuestion(line: string): boolean {
  return (
    /\?$/.test(line) || /\[y\/n\]|\b(?:y\/n|yes\/no|press enter|waiting for (?:input|approval))\b/i.test(line)
  );
}
