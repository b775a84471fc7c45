/*
 * Joins the job registry, the running tasks, the notices about jobs and the hold on the machine's
 * sleep, and gives other parts a few calls to take part. A change in the registry goes to the
 * notifier, then to the windows, then to the followers. A request to stop goes along a list that
 * begins with the tasks and that other kinds of job extend.
 */
import { join } from "node:path";
import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import { errorText } from "../../../common/records.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import { endLeftAgents } from "../../jobs/agents/leftAgents.ts";
import { createJobNotifier } from "../../jobs/registry/jobNotifications.ts";
import { createJobRegistry, type JobRegistry } from "../../jobs/registry/jobRegistry.ts";
import { createTaskJobs, type RunningTasks } from "../../jobs/registry/taskJobs.ts";
import type { NotificationCenter } from "../notifications/notificationCenter.ts";
import type { Program } from "../process/programFrame.ts";
import { createKeepAwakeHolder, shouldKeepAwake } from "../windows/keepAwake.ts";

export interface JobsArea {
  registry: JobRegistry;
  tasks: RunningTasks;
  /** False when no such job runs. */
  stop(id: string): boolean;
  /** Adds a kind of job that the user can stop. */
  stoppedBy(stop: (id: string) => boolean): void;
  /** Tells every window what runs, and keeps the machine awake for it. */
  broadcastJobs(): void;
  /** Runs at each change of the list. */
  onChange(run: () => void): void;
}

export interface JobsOptions {
  settings: SettingsStore;
  notifications: Pick<NotificationCenter, "add">;
}

/** All work that goes on beside the chat. */
export function startJobs(
  { shell, env, userDataDir, writeLog, pages, tell, atQuit }: Program,
  { settings, notifications }: JobsOptions,
): JobsArea {
  const powerSaveGuard = createKeepAwakeHolder(shell.power);
  const notifyOfJobs = createJobNotifier({
    file: env.MORVANE_MIVO_JOBS_NOTIFIED_FILE || join(userDataDir, "jobs-notified.json"),
    notify: notifications.add,
  });
  const followers: (() => void)[] = [];
  const jobRegistry = createJobRegistry({
    file: env.MORVANE_MIVO_JOBS_FILE || join(userDataDir, "jobs.json"),
    tailDir: env.MORVANE_MIVO_JOB_TAILS_DIR || join(userDataDir, "job-tails"),
    // A function, so that the retention setting is read at each question; 0 days answers false.
    canPersist: () => settings.load().sessionRetentionDays > 0,
    onChange: onJobsChanged,
  });
  const tasks = createTaskJobs({ jobs: jobRegistry, broadcast: broadcastJobs });
  const stoppers = [tasks.stop];

  // Hoisted, so the registry can be given it above, but it reaches `tasks` and `syncKeepAwake`,
  // which get their values later: a call during the registry's creation would throw.
  function onJobsChanged(jobs: readonly JobRecord[]): void {
    notifyOfJobs(jobs);
    broadcastJobs();
    for (const run of followers) run();
  }

  // Counts the tasks alone, not other jobs in the registry. The holder ignores a wish that it
  // already fulfils, so each broadcast may call this.
  const syncKeepAwake = () => powerSaveGuard.sync(shouldKeepAwake(tasks.running.size));

  function broadcastJobs(): void {
    syncKeepAwake();
    tell("jobs", { running: [...tasks.running.keys()], jobs: jobRegistry.list() });
  }

  // What ended just before the program did is told now.
  notifyOfJobs(jobRegistry.list());
  // Reconciling begins only once the left agents are dealt with. If either step fails, that is
  // logged and the program goes on.
  endLeftAgents(jobRegistry)
    .then(jobRegistry.reconcileOnLoad)
    .catch((error) => writeLog(`morvane-mivo: interrupted jobs not ended: ${errorText(error)}`));
  pages.handle("listJobs", () => jobRegistry.list());
  atQuit("background tasks", () => {
    for (const { controller } of tasks.running.values()) controller.abort();
  });
  return {
    registry: jobRegistry,
    tasks,
    // Ends at the first stopper that answers true; later ones aren't asked.
    stop: (id) => stoppers.some((stop) => stop(id)),
    stoppedBy: (stop) => void stoppers.push(stop),
    broadcastJobs,
    onChange: (run) => void followers.push(run),
  };
}
