import { processStart } from "../../core/process/processStart.ts";
import { killProcessTree } from "../../tools/shell/processTree.ts";
import type { JobRegistry } from "../registry/jobRegistry.ts";

/** Ends the agents that went on without the program after a crash. Nobody hears them any more. */
export async function endLeftAgents(jobs: JobRegistry): Promise<void> {
  for (const { process: left } of jobs.list()) {
    if (!left || (await processStart(left.pid)) !== left.start) continue;
    const kill = (signal?: NodeJS.Signals | number) => process.kill(left.pid, signal);
    killProcessTree({ pid: left.pid, kill }, { group: process.platform !== "win32" });
  }
}
