/*
 * Checks how long lost connections wait for another try, when tries end and what makes the count
 * start over. Fake timers drive both the waits and the clock, so setUp must run inside a test,
 * after they are installed.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createReconnects } from "./reconnects.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const retry = vi.fn();
  const reconnects = createReconnects({
    delays: [1000, 2000, 4000],
    timers: globalThis,
    now: Date.now,
    onWait() {},
    retry,
  });
  /** Loses the connection and waits for the next try; 0 when there is none. */
  const lose = () => {
    reconnects.schedule("a");
    // Read before time moves on, since recovery answers null once the timer has fired.
    const delayMs = reconnects.recovery("a")?.delayMs ?? 0;
    vi.advanceTimersByTime(delayMs);
    return delayMs;
  };
  return { reconnects, retry, lose };
}

test("each try waits longer, and the last one is the last", () => {
  const { reconnects, retry, lose } = setUp();
  reconnects.schedule("a");
  // A second loss during the wait must not use up an attempt.
  reconnects.schedule("a");
  expect(reconnects.recovery("a")).toEqual({
    attempt: 1,
    attempts: 3,
    delayMs: 1000,
    text: "Connection lost — reconnecting in 1s (attempt 1 of 3).",
  });
  vi.advanceTimersByTime(1000);
  // The first wait is already spent, so two delays remain and the fourth loss finds none.
  expect([lose(), lose(), lose()]).toEqual([2000, 4000, 0]);
  expect(retry).toHaveBeenCalledTimes(3);
  reconnects.reset("a");
  expect(lose()).toBe(1000);
});

test("only a connection that held for a while begins anew", () => {
  const { reconnects, lose } = setUp();
  lose();
  reconnects.noteConnected("a");
  // The delays add up to 7000 ms: holding for 2000 keeps the count, holding for 8000 clears it.
  vi.advanceTimersByTime(2000);
  expect(lose()).toBe(2000);
  reconnects.noteConnected("a");
  vi.advanceTimersByTime(8000);
  expect(lose()).toBe(1000);
});
