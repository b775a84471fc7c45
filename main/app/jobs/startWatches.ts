/*
 * Sets up the runner that polls for watches and ties it to the jobs, the agent's tools and the end
 * of the program. Old watches resume last, when they can already be stopped and are disposed of at
 * quit.
 */
import { runWatchPoll } from "../../jobs/watches/watchPoll.ts";
import { createWatchRunner } from "../../jobs/watches/watchRunner.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { Program } from "../process/programFrame.ts";
import type { ToolRegistryService } from "../tools/toolRegistryService.ts";
import type { JobsArea } from "./startJobs.ts";

export interface WatchesOptions {
  jobs: JobsArea;
  tools: ToolRegistryService;
  services: TurnServices;
}

/** The conditions that the agent waits for. */
export function startWatches({ writeLog, atQuit }: Program, { jobs, tools, services }: WatchesOptions): void {
  const watchRunner = createWatchRunner({
    jobs: jobs.registry,
    runPoll: (job, signal) => runWatchPoll(services, job, signal),
    log: (text) => writeLog(`morvane-mivo: ${text}`),
  });
  jobs.stoppedBy(watchRunner.stop);
  tools.feed(() => ({ watches: watchRunner }));
  // Comes after the feed, so that the rebuilt registry can take in the runner.
  tools.rebuildToolRegistry();
  atQuit("watches", watchRunner.dispose);
  watchRunner.resume();
}
