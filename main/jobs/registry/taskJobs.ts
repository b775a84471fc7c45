/** The tasks that run beside the chat, as jobs of the list. */
import { hasEnded } from "../../../common/jobs/jobRecord.ts";
import type { FinishedTask, TaskJobs } from "../../turn/runners/backgroundTaskRunner.ts";
import type { JobRegistry } from "./jobRegistry.ts";

export interface RunningTasks extends TaskJobs {
  /** By the id of the task's session. */
  readonly running: Map<string, { controller: AbortController }>;
  /** False when no such task runs. */
  stop(id: string): boolean;
}

export interface TaskJobsOptions {
  jobs: JobRegistry;
  /** Tells what runs, where the list of jobs doesn't change. */
  broadcast: () => void;
}

export function createTaskJobs({ jobs, broadcast }: TaskJobsOptions): RunningTasks {
  const running: RunningTasks["running"] = new Map();
  return {
    running,
    add: (job) => void jobs.add(job),
    finish: (task) => finishTaskJob(task, { jobs, active: running }),
    appendJobTail(id, event) {
      const line = tailLineOf(event);
      if (line) jobs.appendTail(id, line);
    },
    stop(id) {
      const task = running.get(id);
      if (!task) return false;
      task.controller.abort();
      // One that isn't listed yet will be, with its name, when it has ended.
      const job = jobs.get(id);
      if (!job) return true;
      const end: FinishedTask = { id, status: "stopped", resultText: "stopped by user", fallback: job };
      if (!finishTaskJob(end, { jobs, active: running })) broadcast();
      return true;
    },
    broadcast,
  };
}

/**
 * The first end counts: a task that the user stopped tells of its own when it has wound down. False when the end
 * couldn't be stored.
 */
function finishTaskJob(
  { id, status, resultText, fallback }: FinishedTask,
  { jobs, active }: { jobs: JobRegistry; active: Map<string, unknown> },
): boolean {
  active.delete(id);
  try {
    const job = jobs.get(id);
    if (!job) jobs.add({ id, kind: "task", ...fallback, ended: { status, resultText } });
    else if (!hasEnded(job)) jobs.update(id, { status, resultText });
    return true;
  } catch {
    return false;
  }
}

const maxTailCharacters = 8000;

/** What an event says. Of a long text, the end tells most. */
function tailLineOf({ output, text }: Partial<Record<string, unknown>>): string {
  const said = typeof output === "string" ? output : typeof text === "string" ? text : "";
  if (said.length <= maxTailCharacters) return said;
  const marker = (elided: number) => `[${elided} chars elided: only the end of this event was kept] `;
  const elided = said.length - maxTailCharacters + marker(said.length).length;
  return marker(elided) + said.slice(elided);
}
