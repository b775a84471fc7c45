/** The tasks that run beside the chat, as long as the program does. */
import type { JobsSnapshot } from "../../../common/pages/pageRecords.ts";
import type { FinishedTask, TaskJobs } from "../../turn/runners/backgroundTaskRunner.ts";

export interface BackgroundJobs extends TaskJobs {
  readonly running: Map<string, { controller: AbortController }>;
  /** The jobs, newest first. */
  snapshot(): JobsSnapshot;
  /** False when no such task runs. */
  stop(id: string): boolean;
}

export function createBackgroundJobs({ onChange }: { onChange: () => void }): BackgroundJobs {
  const running: BackgroundJobs["running"] = new Map();
  const jobs = new Map<string, JobsSnapshot["jobs"][number]>();

  /** The first end counts: a task that the user stopped tells of its own when it has wound down. */
  function end(id: string, outcome: Pick<FinishedTask, "status" | "resultText">): void {
    const job = jobs.get(id);
    if (job?.status === "running") jobs.set(id, { ...job, ...outcome });
    running.delete(id);
    onChange();
  }

  return {
    running,
    snapshot: () => ({ running: [...running.keys()], jobs: [...jobs.values()].reverse() }),
    add(job) {
      jobs.set(job.id, { ...job, status: "running", startedAt: Date.now() });
      onChange();
    },
    finish({ id, fallback, ...outcome }) {
      if (!jobs.has(id)) jobs.set(id, { id, kind: "task", ...fallback, status: "running" });
      end(id, outcome);
      return true;
    },
    stop(id) {
      const task = running.get(id);
      if (!task) return false;
      task.controller.abort();
      // One that isn't listed yet will be, with its name, when it has ended.
      if (jobs.has(id)) end(id, { status: "stopped", resultText: "stopped by user" });
      return true;
    },
    broadcast: onChange,
  };
}
