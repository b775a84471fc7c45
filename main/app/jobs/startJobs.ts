import type { Program } from "../process/programFrame.ts";
import { createKeepAwakeHolder } from "../windows/keepAwake.ts";
import { type BackgroundJobs, createBackgroundJobs } from "./backgroundJobs.ts";

export interface JobsArea {
  jobs: BackgroundJobs;
  /** Tells every window what runs, and keeps the machine awake for it. */
  tellJobs(): void;
}

/** The tasks that run beside the chat. */
export function startJobs({ shell, pages, tell, atQuit }: Program): JobsArea {
  const keepAwake = createKeepAwakeHolder(shell.power);
  const jobs = createBackgroundJobs({ onChange: tellJobs });

  function tellJobs(): void {
    keepAwake.sync(jobs.running.size > 0);
    tell("jobs", jobs.snapshot());
  }

  pages.handle("listJobs", () => jobs.snapshot().jobs);
  atQuit("background tasks", () => {
    for (const { controller } of jobs.running.values()) controller.abort();
  });
  return { jobs, tellJobs };
}
