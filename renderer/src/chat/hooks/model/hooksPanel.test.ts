/*
 * Tests the panel's state and the wording of hooks without drawing a page. A fake main process
 * answers the panel's calls, records them and can send events, while a plain function stands for
 * the yes/no question. The tests call the panel as the pages do and then read its store. The last
 * one holds answers back to decide their order itself.
 */
import { expect, test, vi } from "vitest";
import type {
  HookChangeEvent,
  HookDetail,
  HookInvocationView,
} from "../../../../../common/hooks/hookViews.ts";
import { fakeMain } from "../../../../../testing/fakeMain.ts";
import { createHooksPanel } from "./hooksPanel.ts";
import { discardText, durationText, foundHooks, hookSourceLine } from "./hookWords.ts";

/**
 * A hook with just the fields these tests touch, hence the cast. The patch replaces whole
 * top-level fields, so a patched source must be complete.
 */
const detail = (id: string, patch: Partial<HookDetail> = {}) =>
  ({
    id,
    name: `Hook ${id}`,
    status: "active",
    source: {
      kind: "schedule",
      eventType: "schedule.tick",
      label: "Schedule",
      config: { schedule: "Weekdays at 9:00" },
    },
    executor: { name: "This device" },
    execution: { shareGlobalApprovals: false },
    ...patch,
  }) as HookDetail;

// The cases sit on both sides of each limit, where rounding and the change of unit meet.
test.each([
  [undefined, "—"],
  [0, "1 ms"],
  [999.6, "1000 ms"],
  [1000, "1.0 s"],
  [9999, "10.0 s"],
  [10_000, "10 s"],
])("a run of %s milliseconds took %s", (ms, text) => expect(durationText(ms)).toBe(text));

test("an event that led to nothing says why", () => {
  expect(discardText({ status: "discarded", outcome: "queue-full" })).toBe(
    "Not run: too many events were waiting",
  );
  // An event still in the queue may yet run, so there is nothing to explain.
  expect(discardText({ status: "queued", outcome: "" })).toBe("");
});

test("hooks are found by their schedule, too, and what outsiders wrote stands in quotes", () => {
  const hook = detail("a");
  expect(foundHooks([hook], " WEEKDAYS ")).toEqual([hook]);
  expect(foundHooks([hook], "monday")).toEqual([]);
  expect(hookSourceLine(hook)).toBe('"Schedule" · "Weekdays at 9:00" · "This device"');
});

test("a new hook is saved as it was filled in, and approvals are shared only with the user's word", async () => {
  // The user says no at first; the answer is changed later in the test.
  const ask = vi.fn(async () => false);
  const { api, called } = fakeMain({
    createHook: () => detail("new"),
    getHook: () => detail("new"),
    listHooks: () => [],
    hookInvocations: () => [],
  });
  const panel = createHooksPanel(api, ask);
  panel.create();
  // The spaces around the name and the path must be gone from what is sent.
  panel.changeForm({ name: " Inbox ", sourceKind: "file-created", path: " ~/in ", instruction: "Look." });
  await panel.shareApprovals(true);
  // The question names the hook as it will be saved, already trimmed.
  expect(ask).toHaveBeenCalledWith(expect.stringContaining("“Inbox”"));
  // After a no, the form must be as it was before the question.
  expect(panel.store.get().form.shareGlobalApprovals).toBe(false);
  ask.mockResolvedValue(true);
  await panel.shareApprovals(true);
  await panel.save();
  // The outer list holds the calls and the inner one the arguments of a call, so this also proves
  // that the hook was created only once. The default schedule must not appear in the config.
  expect(called("createHook")).toEqual([
    [
      {
        name: "Inbox",
        source: {
          kind: "file-created",
          eventType: "file.created",
          label: "File created",
          config: { path: "~/in" },
        },
        instruction: "Look.",
        execution: { shareGlobalApprovals: true, readOnlyAutoRun: true },
      },
    ],
  ]);
  expect(panel.store.get()).toMatchObject({ view: "detail", notice: "Hook created and enabled.", busy: "" });
});

test("a hook whose folder can't be watched isn't said to be on, neither when it is made nor when it is resumed", async () => {
  // Every answer says paused, even the one to resuming, as when the folder can't be watched.
  const paused = () => detail("a", { name: "Scans", status: "paused" });
  const { api } = fakeMain({
    createHook: paused,
    resumeHook: paused,
    getHook: paused,
    listHooks: () => [],
    hookInvocations: () => [],
  });
  const panel = createHooksPanel(api, async () => true);
  panel.create();
  await panel.save();
  const error = expect.stringContaining("Scans is paused, as Mivo can't watch its folder.");
  // Creating did succeed, so there is a notice next to the error, but without the words "and
  // enabled".
  expect(panel.store.get()).toMatchObject({ notice: "Hook created.", error });
  panel.showList();
  // The hook handed over is paused, so switching it means resuming. As the answer is still paused,
  // the same error must come up.
  await panel.switchHook(paused());
  expect(panel.store.get().error).toEqual(error);
});

test("a change reads the open hook with its runs anew, and an answer for another one comes too late", async () => {
  // Holds the open promise of each hook by its id, so that the test can answer in any order it
  // likes.
  const answers = new Map<string, (hook: HookDetail) => void>();
  const runs: Partial<HookInvocationView>[] = [];
  const { api, send } = fakeMain({
    getHook: (id: string) => new Promise((resolve) => answers.set(id, resolve)),
    listHooks: () => [],
    // A copy, so that a run added later doesn't slip into a list that was already handed out.
    hookInvocations: () => [...runs],
  });
  // Waits until the panel has asked for this hook, then answers once. Deleting the entry makes a
  // second answer for the same id wait for a new read.
  const answer = (hook: HookDetail) =>
    vi.waitFor(() => {
      expect(answers.has(hook.id)).toBe(true);
      answers.get(hook.id)?.(hook);
      answers.delete(hook.id);
    });
  const panel = createHooksPanel(api, async () => true);
  panel.start();
  void panel.open("a");
  // Opened while the read of "a" is still pending, so "b" is now the one wanted.
  void panel.open("b");
  await answer(detail("b"));
  await vi.waitFor(() => expect(panel.store.get().hook?.id).toBe("b"));
  // The late answer. If it were taken, "a" would replace the open "b".
  await answer(detail("a"));
  runs.push({ id: "run" });
  // Only this event can cause the second read of "b", which the next answer waits for.
  send("onHookChanged", { kind: "invocation", hookId: "b" } satisfies HookChangeEvent);
  await answer(detail("b", { name: "New name" }));
  // The new name and the new run must both arrive, which shows that hook and runs were read again
  // together.
  await vi.waitFor(() =>
    expect(panel.store.get()).toMatchObject({ hook: { name: "New name" }, invocations: [{ id: "run" }] }),
  );
});
