/** Tells of each point of a schedule. */
import { type DayTime, hookSourceKinds, type ScheduleSource } from "../../../common/hooks/hookSource.ts";
import { clamp } from "../../../common/records.ts";
import { unrefTimeout } from "../../core/process/unrefTimeout.ts";
import type { HookEvent } from "./hookEvent.ts";

export interface ScheduleOptions {
  source: ScheduleSource;
  onEvent(event: HookEvent): void;
  now?: () => number;
  schedule?: (action: () => void, ms: number) => () => void;
}

/** Timers stand still while the machine sleeps, so that the clock is asked at least as often. */
const maxWaitMs = 30_000;

/** Returns the way to stop. What was missed while the machine slept is told once. */
export function openScheduleSource({
  source,
  onEvent,
  now = Date.now,
  schedule = unrefTimeout,
}: ScheduleOptions): () => void {
  const anchor = source.anchorAt > 0 ? source.anchorAt : now();
  let cancel = () => {};

  function wait(at: number): void {
    cancel = schedule(
      () => {
        const time = now();
        // Also when it is too early: a clock that was ahead may have been set right.
        wait(nextFire(source, anchor, time));
        if (time < at) return;
        const summary = `Scheduled hook at ${new Date(at).toISOString()}`;
        const payload = { occurredAt: at };
        const type = hookSourceKinds.schedule.eventType;
        onEvent({ eventId: `schedule:${at}`, type, occurredAt: at, receivedAt: time, summary, payload });
      },
      clamp(at - now(), 1, maxWaitMs),
    );
  }

  wait(nextFire(source, anchor, now()));
  return () => cancel();
}

function nextFire(source: ScheduleSource, anchor: number, now: number): number {
  const { intervalMs, daysOfWeek, timeOfDay } = source;
  return daysOfWeek && timeOfDay
    ? nextDayTimeFire(now, { daysOfWeek, timeOfDay })
    : nextIntervalFire(now, intervalMs, anchor);
}

/** The first point after now on the grid that begins at the anchor. */
export function nextIntervalFire(now: number, intervalMs: number, anchor: number): number {
  const passed = Math.floor(Math.max(0, now - anchor) / intervalMs);
  return anchor + (passed + 1) * intervalMs;
}

/** By the clock on the wall, also when it is put forward or back. */
export function nextDayTimeFire(now: number, { daysOfWeek, timeOfDay }: DayTime): number {
  // Until it is touched, Node stays in the time zone in which it started, also when the user has travelled on.
  if (process.env.TZ === undefined) delete process.env.TZ;
  const date = new Date(now);
  for (let day = 0; day <= 7; day++) {
    const at = new Date(date.getFullYear(), date.getMonth(), date.getDate() + day);
    at.setHours(timeOfDay.hour, timeOfDay.minute);
    if (at.getTime() > now && daysOfWeek.includes(at.getDay())) return at.getTime();
  }
  return now + 86_400_000;
}
