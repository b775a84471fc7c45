/*
 * Drives the dispatcher together with a real `HookStore` on a temporary file, and checks which
 * events are taken, in what order they run and what is recorded of them. `hookWith` builds one
 * hook with its own clock and collects the runs that the dispatcher starts; a run lasts until the
 * test calls its `end`. What follows an end comes only after promises have settled, so the tests
 * wait for it with `vi.waitFor`, whereas the answer to `send` is there at once.
 */
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { createHookDispatcher, type HookRun, type HookRunResult } from "./hookDispatcher.ts";
import { HookStore } from "./hookStore.ts";
import { createHookViews } from "./hookViews.ts";

function hookWith(policy: object = {}) {
  // Shared by store and dispatcher, so that `pass` moves both. It starts high enough to be set
  // back two hours, 7,200,000 ms, and stay above zero.
  let time = 10_000_000;
  const file = join(temporaryFolder(), "hooks.json");
  const store = new HookStore(file, { now: () => time });
  const source = { type: "file", path: "/in" };
  const { id } = store.create({ name: "Inbox", instruction: "Look.", source, policy });
  const runs: (HookRun & { end(result: Partial<HookRunResult> | Error): void })[] = [];
  const dispatcher = createHookDispatcher({
    store,
    now: () => time,
    onChange() {},
    runInvocation: (run) =>
      new Promise((resolve, reject) => {
        // An `Error` makes the run reject; anything else ends it as "done" unless the result names
        // another status.
        const end = (result: Partial<HookRunResult> | Error) =>
          result instanceof Error ? reject(result) : resolve({ status: "done", resultText: "", ...result });
        runs.push({ ...run, end });
      }),
  });
  let events = 0;
  return {
    id,
    store,
    runs,
    dispatcher,
    /** From now on nothing can be stored. */
    loseFile() {
      // A folder at the file's path makes writes to it fail. `rmSync` throws for a missing file,
      // so this relies on `create` having written one.
      rmSync(file);
      mkdirSync(file);
    },
    pass(ms: number) {
      time += ms;
    },
    /** "taken", or why not. */
    send(eventId = `e${++events}`, type = "file.created") {
      const result = dispatcher.dispatch(id, { eventId, type, summary: eventId });
      return result.accepted ? "taken" : result.reason;
    },
    /** Oldest first. */
    statuses: () =>
      store
        .invocations(id)
        .toReversed()
        .map(({ status }) => status)
        .sort(),
  };
}

test("events run one after another, each with its own end", async () => {
  const { send, runs, store, id } = hookWith();
  // The second "b" is refused while the first still waits: an event needn't have run to count as
  // known.
  expect([send("a"), send("b"), send("c"), send("b")]).toEqual(["taken", "taken", "taken", "duplicate"]);
  expect(runs).toHaveLength(1);
  runs[0]?.end({ resultText: "Done." });
  await vi.waitFor(() => expect(runs).toHaveLength(2));
  runs[1]?.end(new Error("no model"));
  await vi.waitFor(() => expect(runs).toHaveLength(3));
  expect(store.invocations(id)).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ eventId: "a", status: "done", resultText: "Done.", unread: true }),
      expect.objectContaining({ eventId: "b", status: "failed", resultText: "no model", unread: true }),
      expect.objectContaining({ eventId: "c", status: "running" }),
    ]),
  );
  // The duplicate isn't counted among the three.
  expect(store.get(id)).toMatchObject({ invocationCount: 3, failureCount: 1 });
});

test("an hour, a pause and the queue are limits, and what they refuse is recorded", async () => {
  const hourly = hookWith({ maxPerHour: 2, cooldownMs: 60_000 });
  expect(hourly.send("a")).toBe("taken");
  hourly.runs[0]?.end({});
  hourly.pass(30_000);
  expect(hourly.send("b")).toBe("cooldown");
  hourly.pass(60_000);
  // After 90 s the cooldown of 60 s is over, but the hour's limit of 2 is reached with a single
  // run taken: the refused "b" counts as well.
  expect(hourly.send("c")).toBe("rate-limit");
  expect(hourly.send("c")).toBe("duplicate");
  // Newest first. The repeated "c" is answered as a duplicate and leaves no record.
  expect(hourly.store.rejections(hourly.id).map(({ reason }) => reason)).toEqual(["rate-limit", "cooldown"]);
  hourly.pass(3_600_000);
  expect(hourly.send("d")).toBe("taken");
  hourly.runs[1]?.end({});
  // The clock was ahead.
  hourly.pass(-7_200_000);
  // Everything recorded so far now lies in the future, and must hold back neither by the cooldown
  // nor by the hour.
  expect(hourly.send("e")).toBe("taken");

  const idle = hookWith({ queueLimit: 0 });
  // A limit of 0 still lets an event run at once; it only forbids waiting.
  expect([idle.send(), idle.send()]).toEqual(["taken", "queue-full"]);
  const scheduled = hookWith();
  // One tick runs and one may wait. The third is refused although the queue has room, as the file
  // event after it shows.
  const ticks = ["a", "b", "c"].map((eventId) => scheduled.send(eventId, "schedule.tick"));
  expect([...ticks, scheduled.send()]).toEqual(["taken", "taken", "queue-full", "taken"]);
  const greedy = hookWith({ queueLimit: 32 });
  // One runs and eight wait, although the policy names 32.
  expect(Array.from({ length: 10 }, () => greedy.send()).filter((word) => word === "taken")).toHaveLength(9);
  const settings = () => ({ allowlist: [], showHooksInHistory: true });
  const views = createHookViews({ store: greedy.store, settings, platform: "" });
  const rows = views.invocationRows(greedy.id);
  expect(rows.filter(({ status }) => status === "discarded")).toMatchObject([{ summary: "e10" }]);
  expect(rows).toHaveLength(10);
  // Pages are sent, and draw, only what has changed.
  const [one] = greedy.store.invocations(greedy.id);
  greedy.store.updateInvocation(one?.id ?? "", { status: "done" });
  // `includes` compares by identity, so an unchanged row must be the very same object as before.
  const others = views.invocationRows(greedy.id).filter((row) => !rows.includes(row));
  expect(others).toMatchObject([{ id: one?.id, status: "succeeded" }]);
});

test("a pause drops what waits, a deletion also what runs, and the end of the program leaves nothing open", async () => {
  const paused = hookWith();
  for (const event of ["a", "b"]) paused.send(event);
  paused.store.pause(paused.id);
  // With `abort: false` the run under way may finish, so "a" ends as done and only the waiting "b"
  // is stopped.
  paused.dispatcher.stop(paused.id, { abort: false });
  expect(paused.send()).toBe("hook-not-enabled");
  paused.runs[0]?.end({});
  await vi.waitFor(() => expect(paused.statuses()).toEqual(["done", "stopped"]));

  const deleted = hookWith();
  deleted.send();
  deleted.dispatcher.stop(deleted.id);
  expect(deleted.runs[0]?.signal.aborted).toBe(true);
  // The run reports success after its abort, yet is kept as stopped and not marked unread.
  deleted.runs[0]?.end({});
  await vi.waitFor(() =>
    expect(deleted.store.invocations(deleted.id)).toMatchObject([{ status: "stopped", unread: false }]),
  );

  const ended = hookWith();
  for (const event of ["a", "b"]) ended.send(event);
  ended.dispatcher.dispose();
  expect(ended.runs[0]?.signal.aborted).toBe(true);
  // Checked without waiting: `dispose` must record both ends itself, since neither run has ended.
  expect(ended.statuses()).toEqual(["stopped", "stopped"]);
  expect(ended.send()).toBe("disposed");
});

test("hooks run also while nothing can be stored of them", async () => {
  const { id, store, send, loseFile, runs, statuses } = hookWith();
  loseFile();
  const call = { shape: "ls", tool: "run_command", version: "1" };
  store.alwaysApprove(id, call);
  // The approval has to be found in memory, as the file can't take it.
  expect(store.matchingApproval(id, call)).not.toBeNull();
  expect([send(), send()]).toEqual(["taken", "taken"]);
  runs[0]?.end({});
  await vi.waitFor(() => expect(runs).toHaveLength(2));
  runs[1]?.end({});
  await vi.waitFor(() => expect(statuses()).toEqual(["done", "done"]));
});
