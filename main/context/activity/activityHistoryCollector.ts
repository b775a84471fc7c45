/** Looks now and then which window is in front, and records it. */
import type { ActivityHistoryStore } from "./activityHistoryStore.ts";
import type { ActivityObservation } from "./activityRecords.ts";
import { type FrontWindow, observationFromContext } from "./recordedApps.ts";

/** Runs something again and again; the answer ends it. */
export type Repeat = (run: () => void, intervalMs: number) => () => void;

/** Doesn't keep the program running. */
export const unrefInterval: Repeat = (run, intervalMs) => {
  const timer = setInterval(run, intervalMs).unref();
  return () => clearInterval(timer);
};

export interface ActivityHistoryCollectorOptions {
  store: Pick<ActivityHistoryStore, "append">;
  contextReader(): Promise<FrontWindow | null>;
  /** The user wants it, now. */
  isWanted(): boolean;
  isScreenLocked(): boolean;
  /** A window of the program itself has the focus. */
  isMivoForeground(): boolean;
  includeOnlyApps(): readonly string[];
  now?: () => number;
  repeat?: Repeat;
}

export interface ActivityHistoryCollector {
  start(): void;
  stop(): void;
  running(): boolean;
  /** Whatever is being looked at isn't recorded any more, and the next record continues nothing. */
  invalidatePolls(): void;
  /** Whether the last recorded window is still in front, as far as that is known. */
  canExtendCurrentSpan(): boolean;
  /** Looks once; null when nothing new was recorded. */
  poll(): Promise<ActivityObservation | null>;
}

const intervalMs = 30_000;
/** A window that stays is recorded again before the pause would end its span. */
const refreshIntervalMs = 600_000;

export function createActivityHistoryCollector({
  store,
  contextReader,
  isWanted,
  isScreenLocked,
  isMivoForeground,
  includeOnlyApps,
  now = Date.now,
  repeat = unrefInterval,
}: ActivityHistoryCollectorOptions): ActivityHistoryCollector {
  let endTimer: (() => void) | null = null;
  let pollInFlight: Promise<ActivityObservation | null> | null = null;
  /** Rises when what is being looked at mustn't be recorded any more. */
  let lifecycleGeneration = 0;
  /** What was recorded last, when nothing came between. */
  let last: { key: string; at: number } | null = null;

  const mayLook = () => endTimer !== null && isWanted() && !isMivoForeground() && !isScreenLocked();

  async function look(): Promise<ActivityObservation | null> {
    const begun = lifecycleGeneration;
    const context = mayLook() ? await contextReader().catch(() => null) : null;
    // The user may have locked, paused or cleared while the window was read.
    const observation =
      begun === lifecycleGeneration && mayLook()
        ? observationFromContext(context, { now: now(), includeOnlyApps: includeOnlyApps() })
        : null;
    return observation ? record(observation) : breakOff();
  }

  function record(observation: ActivityObservation): ActivityObservation | null {
    const { ts, app, title, titleUnavailable } = observation;
    const key = JSON.stringify([app, title, titleUnavailable]);
    if (last?.key === key && ts - last.at < refreshIntervalMs) return null;
    const stored = store.append({ ...observation, ...(!last && { breakBefore: true }) }, { now: ts });
    if (!stored) return breakOff();
    last = { key, at: ts };
    return stored;
  }

  function breakOff(): null {
    last = null;
    return null;
  }

  function invalidatePolls(): void {
    lifecycleGeneration++;
    last = null;
  }

  function poll(): Promise<ActivityObservation | null> {
    pollInFlight ??= look()
      .catch(breakOff)
      .finally(() => {
        pollInFlight = null;
      });
    return pollInFlight;
  }

  return {
    start() {
      endTimer ??= repeat(() => void poll(), intervalMs);
    },
    stop() {
      invalidatePolls();
      endTimer?.();
      endTimer = null;
    },
    running: () => endTimer !== null,
    invalidatePolls,
    canExtendCurrentSpan: () => last !== null && mayLook(),
    poll,
  };
}
