/** The tasks that run beside the chat, as long as the program does. */
import type { JobsSnapshot } from "../../common/pageRecords.ts";
import type { TaskJobs } from "../turn/backgroundTaskRunner.ts";

export interface BackgroundJobs extends TaskJobs {
  readonly running: Map<string, { controller: AbortController }>;
  snapshot(): JobsSnapshot;
}

export function createBackgroundJobs({ onChange }: { onChange: () => void }): BackgroundJobs {
  // Handed out as it is: add and finish leave this map alone, so a snapshot lists whatever its
  // holders have put in.
  const running: BackgroundJobs["running"] = new Map();
  const jobs = new Map<string, JobsSnapshot["jobs"][number]>();
  return {
    running,
    snapshot: () => ({ running: [...running.keys()], jobs: [...jobs.values()] }),
    add(job) {
      jobs.set(job.id, { ...job, status: "running", startedAt: new Date().toISOString() });
      onChange();
    },
    finish({ id, status, resultText, fallback }) {
      // Later spreads win: fallback serves a job that was never added, what add stored goes over
      // it, and the outcome comes last. So startedAt stays while "running" gives way.
      jobs.set(id, { id, kind: "task", ...fallback, ...jobs.get(id), status, resultText });
      onChange();
      return true;
    },
    broadcast: onChange,
  };
}
