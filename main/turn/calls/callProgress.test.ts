/*
 * Drives the output streamer and the status throttle with a clock that moves only through pass, so
 * that holds and spacings can be tested to the millisecond. schedule notes an action with its due
 * time, pass runs those that are due, and the emitted events collect in a list for comparison.
 */
import { beforeEach, expect, test } from "vitest";
import type { SessionEvent, StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { createOutputStreamer, createStatusThrottle } from "./callProgress.ts";

let time: number;
let timers: { at: number; action: () => void }[];
let events: StoredEvent[];
beforeEach(() => {
  time = 0;
  timers = [];
  events = [];
});

const options = {
  tool: "run_command",
  callId: "c#1",
  emit: (event: SessionEvent) => void events.push(event),
  now: () => time,
  schedule: (action: () => void, ms: number) => timers.push({ at: time + ms, action }),
  // Cancelling does nothing, so timers still fire after finish and the code must stay quiet by its
  // own state.
  cancel: () => {},
};

function pass(ms: number): void {
  time += ms;
  // The clock has already moved to the end of the step, so an action sees that time and not its
  // own due time.
  for (const { action } of timers.filter(({ at }) => at <= time)) action();
  timers = timers.filter(({ at }) => at > time);
}

test("the output of a short call comes only with its result", () => {
  const { onOutput, finish } = createOutputStreamer(options);
  onOutput("quick");
  pass(300);
  finish();
  pass(1000);
  onOutput("late");
  expect(events).toEqual([]);
});

test("a long call shows its output from the first second on, up to a limit", () => {
  const { onOutput, finish } = createOutputStreamer(options);
  onOutput("a");
  onOutput("b");
  pass(1000);
  for (let dot = 0; dot < 23_990; dot++) onOutput(".");
  pass(100);
  onOutput("d".repeat(100));
  onOutput("e");
  finish();
  // "ab" is held for the first second, the dots go out as one event, and 8 of the 100 "d" fill the
  // limit of 24,000. Nothing is left for "e".
  expect(events.map(({ output }) => String(output).length)).toEqual([2, 23_990, 8]);
});

test("a call tells how far it is at most four times a second", () => {
  const { onStatus, finish } = createStatusThrottle(options);
  onStatus({ text: "  one ", progress: 1, total: Number.NaN });
  pass(100);
  onStatus({ text: "two" });
  pass(200);
  onStatus({ text: "x".repeat(300) });
  pass(1000);
  finish();
  expect(events[0]).toEqual({
    type: "tool_status",
    tool: "run_command",
    callId: "c#1",
    text: "one",
    progress: 1,
  });
  // "two" comes 100 ms after "one" and is dropped for good; the long line comes at 300 ms and is
  // cut to 239 characters and an ellipsis.
  expect(events.slice(1).map(({ text }) => text)).toEqual([`${"x".repeat(239)}…`]);
});

test("a silent call says that it still works", () => {
  createStatusThrottle(options);
  pass(1000);
  expect(events.map(({ text }) => text)).toEqual(["Still working…"]);
});
