/** Asks standing questions again and again, until the answer is yes or their time is up. */
import { hasEnded, type JobRecord } from "../../../common/jobs/jobRecord.ts";
import { clamp, errorText, trimmed } from "../../../common/records.ts";
import { clipLine } from "../../../common/text/text.ts";
import type { StartedWatch, WatchRequest, WatchService } from "../../../common/tools/services.ts";
import { unrefTimeout } from "../../core/process/unrefTimeout.ts";
import { watchProvision } from "../../safety/contracts/provisionPresets.ts";
import type { JobRegistry } from "../registry/jobRegistry.ts";
import type { WatchVerdict } from "./watchVerdict.ts";

export interface WatchRunnerOptions {
  jobs: JobRegistry;
  /** Looks once whether the watch's condition holds. */
  runPoll(job: JobRecord, signal: AbortSignal): Promise<WatchVerdict>;
  log(text: string): void;
  now?: () => number;
  /** Returns the way to call it off. */
  schedule?: typeof unrefTimeout;
}

export interface WatchRunner extends WatchService {
  /** Goes on with the watches of the last run of the program; answers how many. */
  resume(): number;
  /** Ends every poll. The watches go on with the next start. */
  dispose(): void;
}

const minuteMs = 60_000;
/**
 * The pauses are 30, 60, 120, 240 and 480 seconds, then ten minutes each, since 960 is over the
 * cap.
 */
const watchFirstPollMs = 30_000;
const watchBackoffFactor = 2;
const watchBackoffCapMs = 10 * minuteMs;
/**
 * A look that starts just before the deadline can hold the end up by this much.
 */
const maxPollMs = 10 * minuteMs;
const watchMaxUnclear = 3;
const maxActiveWatches = 10;
const maxLabelCharacters = 64;

interface WatchState {
  /** How many polls there were. */
  attempt: number;
  /** Polls in a row that couldn't tell. */
  unclearStreak: number;
  /**
   * Taken from the last "not-met" that had a summary. Unclear looks leave it alone, so the final
   * message tells something that was really seen.
   */
  lastState: string;
  polling: boolean;
  /** The next poll comes at the deadline. */
  finalPoll: boolean;
  /** Calls the next poll off. */
  cancel(): void;
  /** Ends the poll that runs. */
  controller: AbortController;
}

/**
 * A watch goes through drive, which makes its state, and arm, which plans one poll. Each poll then
 * either arms the next or ends the watch through finish. The registry holds what must outlive the
 * process; the states hold only what a restart may lose, such as the count of attempts.
 */
export function createWatchRunner({
  jobs,
  runPoll,
  log,
  now = Date.now,
  schedule = unrefTimeout,
}: WatchRunnerOptions): WatchRunner {
  // By job id. An entry means that this process drives the watch; removing it is what makes a late
  // answer count for nothing.
  const states = new Map<string, WatchState>();

  function appendWatchTailLine({ id }: JobRecord, text: string): void {
    jobs.appendTail(id, `[${new Date(now()).toISOString()}] ${text}`);
  }

  function drive(job: JobRecord): void {
    const state: WatchState = {
      attempt: 0,
      unclearStreak: 0,
      lastState: "",
      polling: false,
      finalPoll: false,
      // Does nothing, so that arm can call it before there is a timer.
      cancel() {},
      controller: new AbortController(),
    };
    states.set(job.id, state);
    arm(job, state, watchBackoffMs(state.attempt));
  }

  function arm({ id, watch }: JobRecord, state: WatchState, pauseMs: number): void {
    const leftMs = Math.max(0, (watch?.deadlineAt ?? 0) - now());
    // A pause that reaches the deadline is cut to it. With 120 seconds of pause and 30 left, the
    // poll comes in 30 and is the last.
    state.finalPoll = pauseMs >= leftMs;
    state.cancel();
    state.cancel = schedule(() => void poll(id), Math.min(pauseMs, leftMs));
  }

  async function poll(id: string): Promise<void> {
    const state = states.get(id);
    const job = jobs.get(id);
    // The job is read anew at each poll, so one that has ended meanwhile isn't looked at again.
    if (!state || job?.status !== "running" || state.polling) return;
    // The machine slept past it.
    if (!state.finalPoll && isOver(job)) return expire(job, state);
    state.polling = true;
    const { verdict, summary } = await look(job, state);
    state.polling = false;
    // The watch was stopped or disposed of during the look. Going on would write to its tail and
    // plan a poll that nobody could call off.
    if (states.get(id) !== state) return;
    appendWatchTailLine(job, summary ? `${verdict} — ${summary}` : verdict);
    // Any clear answer starts the count again, so only failures in a row end a watch.
    state.unclearStreak = verdict === "unclear" ? state.unclearStreak + 1 : 0;
    if (verdict === "met") return finish(job, "done", summary || "the condition was met");
    if (state.unclearStreak >= watchMaxUnclear) {
      const why = summary || "the checks kept coming back inconclusive";
      return finish(job, "failed", `I couldn't check this watch: ${why}`);
    }
    if (verdict === "not-met" && summary) state.lastState = summary;
    // The deadline may also have passed during the look, as when it took too long.
    if (state.finalPoll || isOver(job)) return expire(job, state);
    state.attempt++;
    arm(job, state, watchBackoffMs(state.attempt));
  }

  /** A service that hangs must not keep the watch far beyond its deadline. */
  async function look(job: JobRecord, state: WatchState): Promise<WatchVerdict> {
    const controller = new AbortController();
    const { signal } = controller;
    state.controller = controller;
    const endTime = schedule(() => controller.abort(), maxPollMs);
    // This waits until runPoll settles, so runPoll has to heed the signal; aborting alone doesn't
    // end the wait.
    const verdict = await runPoll(job, signal).catch(
      (error): WatchVerdict => ({
        verdict: "unclear",
        summary: `the check itself failed: ${errorText(error)}`,
      }),
    );
    endTime();
    // Once the time was up, even a "met" is discarded.
    return signal.aborted ? { verdict: "unclear", summary: "the check took too long" } : verdict;
  }

  function isOver({ watch }: JobRecord): boolean {
    return (watch?.deadlineAt ?? 0) <= now();
  }

  function expire(job: JobRecord, { lastState }: Pick<WatchState, "lastState">): void {
    const last = lastState && ` Last state: ${lastState}`;
    appendWatchTailLine(job, `expired — deadline reached.${last}`);
    finish(job, "expired", `I stopped watching before the condition was met; the deadline passed.${last}`);
  }

  function finish({ id }: JobRecord, status: JobRecord["status"], resultText: string): void {
    // Timer and poll go first, so nothing of this watch is still planned when the registry tells
    // of its end.
    forget(id);
    try {
      jobs.update(id, { status, resultText });
    } catch (error) {
      // The registry has already taken the change into its list when it throws, so the watch
      // counts as ended in this run.
      log(`watch: end not stored: ${errorText(error)}`);
    }
  }

  function forget(id: string): void {
    const state = states.get(id);
    states.delete(id);
    state?.cancel();
    state?.controller.abort();
  }

  return {
    create({ condition: given, label, deadlineMins, cwd, path, from }: WatchRequest): StartedWatch {
      const condition = trimmed(given);
      if (!condition) throw new Error("watch: a condition is required");
      // Counted from the registry and not from the states, so running watches that aren't resumed
      // yet take up places too.
      const count = jobs.list({ status: "running" }).filter(({ kind }) => kind === "watch").length;
      if (count >= maxActiveWatches) {
        throw new Error(`watch: already watching ${count} conditions; stop one first`);
      }
      const deadlineAt = now() + clampWatchDeadline(deadlineMins) * minuteMs;
      const { sessionId, ...origin } = from ?? { surface: "chat" };
      // When the list can't be stored this throws, and no timer has been set for a watch that
      // doesn't exist.
      const job = jobs.add({
        label: trimmed(label) || watchLabel(condition),
        kind: "watch",
        origin,
        sessionId,
        ...(cwd && { destination: cwd }),
        watch: { condition, deadlineAt, ...(path && { path }) },
        capabilityProvision: watchProvision(),
      });
      appendWatchTailLine(job, `watching: ${condition} (deadline ${new Date(deadlineAt).toISOString()})`);
      drive(job);
      return { jobId: job.id, label: job.label, deadlineAt };
    },
    stop(id) {
      const job = jobs.get(id);
      if (job?.kind !== "watch" || hasEnded(job)) return false;
      // Aborts a look under way as well; its answer then finds no state and is dropped.
      finish(job, "stopped", "stopped watching");
      return true;
    },
    resume() {
      let resumed = 0;
      // The list comes newest first, so beyond the limit it is the oldest watches that fail.
      for (const job of jobs.list({ status: "running" })) {
        // Those already driven are passed over, so a second call resumes nothing and doubles no
        // timer.
        if (job.kind !== "watch" || states.has(job.id)) continue;
        // This has to come before isOver, which takes a missing deadline for one long past and
        // would report the watch as expired.
        if (!job.watch) finish(job, "failed", "this watch lost its condition across a restart");
        else if (isOver(job)) expire(job, { lastState: "" });
        else if (states.size >= maxActiveWatches) {
          const reason = `Mivo can watch at most ${maxActiveWatches} conditions at once`;
          finish(job, "failed", `not resumed: ${reason}; stop one and create this watch again`);
        } else {
          appendWatchTailLine(job, "resumed after restart");
          drive(job);
          resumed++;
        }
      }
      if (resumed > 0) log(`watch: resumed ${resumed} watch${resumed === 1 ? "" : "es"} after restart`);
      return resumed;
    },
    dispose() {
      // The jobs aren't updated, so they stay "running" in the list, and that is what resume looks
      // for.
      for (const id of [...states.keys()]) forget(id);
    },
  };
}

function watchBackoffMs(attempt: number): number {
  return Math.min(watchFirstPollMs * watchBackoffFactor ** attempt, watchBackoffCapMs);
}

/** In minutes, between one and a day. */
function clampWatchDeadline(minutes: unknown): number {
  // Anything that isn't a positive, finite number gets two hours; 0.5 is positive and is raised to
  // one minute.
  if (typeof minutes !== "number" || !Number.isFinite(minutes) || minutes <= 0) return 120;
  return clamp(minutes, 1, 1440);
}

/**
 * Line breaks and runs of blanks become single spaces before the cut, so the label stays on one
 * line.
 */
function watchLabel(condition: string): string {
  return `watch: ${clipLine(condition.replace(/\s+/g, " "), maxLabelCharacters)}`;
}
