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

export interface ActivityCollectorOptions {
  store: Pick<ActivityHistoryStore, "append">;
  readContext(): Promise<FrontWindow | null>;
  /** The user wants it, now. */
  isWanted(): boolean;
  isScreenLocked(): boolean;
  /** A window of the program itself has the focus. */
  isOwnWindowInFront(): boolean;
  includeOnlyApps(): readonly string[];
  now?: () => number;
  repeat?: Repeat;
}

export interface ActivityCollector {
  start(): void;
  stop(): void;
  running(): boolean;
  /** Whatever is being looked at isn't recorded any more, and the next record continues nothing. */
  invalidate(): void;
  /** Whether the last recorded window is still in front, as far as that is known. */
  canExtendCurrentSpan(): boolean;
  /** Looks once; null when nothing new was recorded. */
  poll(): Promise<ActivityObservation | null>;
}

const pollMs = 30_000;
/** A window that stays is recorded again before the pause would end its span. */
const refreshMs = 600_000;

export function createActivityCollector({
  store,
  readContext,
  isWanted,
  isScreenLocked,
  isOwnWindowInFront,
  includeOnlyApps,
  now = Date.now,
  repeat = unrefInterval,
}: ActivityCollectorOptions): ActivityCollector {
  let endTimer: (() => void) | null = null;
  let inFlight: Promise<ActivityObservation | null> | null = null;
  /** Rises when what is being looked at mustn't be recorded any more. */
  let generation = 0;
  /** What was recorded last, when nothing came between. */
  let last: { key: string; at: number } | null = null;

  const mayLook = () => endTimer !== null && isWanted() && !isOwnWindowInFront() && !isScreenLocked();

  async function look(): Promise<ActivityObservation | null> {
    const begun = generation;
    const context = mayLook() ? await readContext().catch(() => null) : null;
    // The user may have locked, paused or cleared while the window was read.
    const observation =
      begun === generation && mayLook()
        ? observationFromContext(context, { now: now(), includeOnlyApps: includeOnlyApps() })
        : null;
    return observation ? record(observation) : breakOff();
  }

  function record(observation: ActivityObservation): ActivityObservation | null {
    const { ts, app, title, titleUnavailable } = observation;
    const key = JSON.stringify([app, title, titleUnavailable]);
    if (last?.key === key && ts - last.at < refreshMs) return null;
    const stored = store.append({ ...observation, ...(!last && { breakBefore: true }) }, { now: ts });
    if (!stored) return breakOff();
    last = { key, at: ts };
    return stored;
  }

  function breakOff(): null {
    last = null;
    return null;
  }

  function invalidate(): void {
    generation++;
    last = null;
  }

  function poll(): Promise<ActivityObservation | null> {
    inFlight ??= look()
      .catch(breakOff)
      .finally(() => {
        inFlight = null;
      });
    return inFlight;
  }

  return {
    start() {
      endTimer ??= repeat(() => void poll(), pollMs);
    },
    stop() {
      invalidate();
      endTimer?.();
      endTimer = null;
    },
    running: () => endTimer !== null,
    invalidate,
    canExtendCurrentSpan: () => last !== null && mayLook(),
    poll,
  };
}
