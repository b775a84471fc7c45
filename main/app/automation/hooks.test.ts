/*
 * Drives the running program through its page API while a scripted model service answers, and
 * checks what hooks do on new files, on a schedule, after a restart and after deletion. Model
 * answers are queued before the event that starts a run, because the run asks for them by itself.
 * After that a test causes the event and waits in `untilRun` for the status it expects. Listeners
 * are set up before the action that triggers them, so that a quick event isn't missed.
 */
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, rmSync, watch, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import type { HookChangeEvent, HookInput } from "../../../common/hooks/hookViews.ts";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";

const program = programForTests();

/**
 * `patch` replaces whole top-level fields and merges nothing inside them. The schedule test passes
 * its own `source`, so nothing of the file source, its path included, is left.
 */
const fileHook = (path: string, patch: Partial<HookInput> = {}): HookInput => ({
  name: "Inbox",
  instruction: "Say what the file is about.",
  source: { kind: "file-created", eventType: "file.created", label: "File created", config: { path } },
  execution: { shareGlobalApprovals: false, readOnlyAutoRun: true },
  ...patch,
});

/** Completes once the hook has `count` runs, and the newest has this status. */
async function untilRun(page: PageApi, hookId: string, count: number, status: string) {
  // The listener is made before the runs are read. A change that comes between the reading and the
  // waiting would otherwise be lost, and the loop could wait for an event that has already passed.
  for (;;) {
    const changed = next<HookChangeEvent>(page.onHookChanged, (change) => change.hookId === hookId);
    const runs = await page.hookInvocations(hookId);
    // The count has to match exactly, and `runs[0]` is the newest run. Waiting for two runs while
    // there are already three goes on until the test times out.
    if (runs.length === count && runs[0]?.status === status) return runs[0];
    await changed;
  }
}

test("a file dropped into a watched folder starts one run, whose approval can be kept and revoked", async () => {
  const { folder, service } = program;
  const inbox = join(folder, "project/inbox");
  // Made without `recursive`, so the project folder has to exist already.
  mkdirSync(inbox);
  const page = await program.start();
  // The target lies below the watched folder, so an event for the run's own file would add to the
  // run counts checked further down.
  const write = callsTools(["write_file", { path: join(inbox, "done/summary.md"), content: "A bill." }]);
  service.answer(write, says("It is a bill."));

  const { id } = await page.createHook(fileHook(inbox));
  const asked = next(page.onApproval);
  writeFileSync(join(inbox, "bill.txt"), "To pay: 12");
  const request = await asked;
  expect(request).toMatchObject({
    hookName: "Inbox",
    unattended: true,
    curatable: true,
    allowlistAction: false,
  });
  // While the request is open the tool must not have run, not even in part.
  expect(existsSync(join(inbox, "done/summary.md"))).toBe(false);
  await untilRun(page, id, 1, "waiting_approval");
  // The `true` keeps the approval for later runs of this hook. That is why the second file asks
  // nothing and `write_file` turns up under `alwaysApproved`.
  await page.approve(request.id, true);
  const first = await untilRun(page, id, 1, "succeeded");
  expect(first).toMatchObject({ summary: "File created: bill.txt", outcome: "It is a bill.", unread: true });
  expect(JSON.stringify(service.chats()[0]?.messages)).toContain("[UNTRUSTED MIVO HOOK EVENT]");

  // The file that the run wrote starts none; the next of the user's does, and now asks nothing.
  service.answer(write, says("Another bill."));
  writeFileSync(join(inbox, "second.txt"), "To pay: 13");
  expect(await untilRun(page, id, 2, "succeeded")).toMatchObject({ summary: "File created: second.txt" });

  const { approvals } = await page.getHook(id);
  expect(approvals).toMatchObject({ needsReview: [], alwaysApproved: [{ tool: "write_file" }] });
  const [always] = approvals.alwaysApproved;
  // Without this the next write would go through unasked, and `askedAgain` would wait in vain.
  if (always) await page.revokeHookApproval(id, always);
  service.answer(write, says("Refused."));
  const askedAgain = next(page.onApproval);
  expect(await page.testHookEvent(id)).toMatchObject({ ok: true });
  // Denying stops the tool, not the run: the model still gives its answer, and the run counts as
  // succeeded.
  await page.deny((await askedAgain).id);
  await untilRun(page, id, 3, "succeeded");

  // The three runs share one row in the list, though each can be opened by its own session.
  const [row] = await page.listSessions();
  expect(row).toMatchObject({ kind: "hook", title: "Inbox", invocationCount: 3, unread: true });
  const opened = await page.loadSession(first.sessionId);
  expect(opened.hookProvenance).toMatchObject({ hookId: id, name: "Inbox", deleted: false });
  // Runs are listed newest first, so the last one is the first run, whose chat was opened just
  // above.
  expect((await page.hookInvocations(id)).at(-1)?.unread).toBe(false);
});

test("a run is no news any more once the user has looked for its chat, also when no chats are kept", async () => {
  const page = await program.start();
  await page.saveSettings({ sessionRetentionDays: 0 });
  program.service.answer(says("Done."));
  const { id } = await page.createHook(fileHook(program.folder));
  await page.testHookEvent(id);
  const { sessionId, unread } = await untilRun(page, id, 1, "succeeded");
  expect(unread).toBe(true);
  // What the load returns doesn't matter here, since no chat need be left to show. Asking for it
  // has to clear the mark.
  await page.loadSession(sessionId, "end");
  expect(await page.hookInvocations(id)).toMatchObject([{ unread: false }]);
});

test("a file that just arrives is not forgotten when its hook is changed or the program ends", async () => {
  const { folder, service } = program;
  const inbox = join(folder, "inbox");
  mkdirSync(inbox);
  const page = await program.start();
  service.answer(says("A bill."));
  const { id } = await page.createHook(fileHook(inbox));
  // A second watcher on the same folder tells the test when the system has reported the file, so
  // the next step can follow while the program has barely heard of it.
  const watcher = watch(inbox);
  async function drop(name: string): Promise<void> {
    const noticed = once(watcher, "change");
    writeFileSync(join(inbox, name), "To pay: 12");
    await noticed;
    // A written file is told of more than once.
    await setImmediate();
  }
  try {
    await drop("bill.txt");
    // Changed at once after the drop, before the run is waited for. The event must outlive the
    // change and still give one run.
    await page.updateHook(id, { instruction: "Say what is to be paid." });
    await untilRun(page, id, 1, "succeeded");
    await drop("late.txt");
  } finally {
    watcher.close();
  }
  // Quits right after `late.txt` arrives. The event must still be on record after the restart, as
  // a discarded run.
  program.shell.app.quit();
  const later = await program.start();
  expect(await later.hookInvocations(id)).toMatchObject([
    { summary: "File created: late.txt", status: "discarded" },
    { summary: "File created: bill.txt", status: "succeeded" },
  ]);
});

test("a schedule goes on after a restart, no point of it runs twice, and a deleted hook takes its chats along", async () => {
  const { service } = program;
  const page = await program.start();
  // How many points of the schedule pass before the pause isn't known, so there are answers to
  // spare.
  for (let run = 0; run < 20; run++) service.answer(says("Tidy."));
  const everySecond = { schedule: "", intervalMs: 1000, anchorAt: 1 };
  const { id } = await page.createHook({
    ...fileHook(""),
    name: "Tidy",
    source: { kind: "schedule", eventType: "schedule.tick", label: "Schedule", config: everySecond },
  });
  const { sessionId: continued } = await untilRun(page, id, 1, "succeeded");
  program.shell.app.quit();

  const later = await program.start();
  // The count goes on from the run before the restart, which shows that runs are kept on disk.
  await untilRun(later, id, 2, "succeeded");
  await later.pauseHook(id);
  const runs = await later.hookInvocations(id);
  // A point that ran twice would repeat its `eventId`: three runs with two different ids give a
  // set of 2 against a length of 3.
  expect(new Set(runs.map(({ eventId }) => eventId)).size).toBe(runs.length);
  expect(await later.testHookEvent(id)).toEqual({ ok: false, reason: "hook-not-enabled" });

  const answered = next(later.onBusy, ({ busy }) => !busy);
  // The user's own question makes this chat more than a hook's record, which is why it outlives
  // the deletion below.
  expect(await later.followUpSession(continued, "Where?")).toBe(true);
  await answered;
  // As for chats that are older than the user keeps them.
  rmSync(join(program.folder, "data/sessions", runs[0]?.sessionId ?? ""), { recursive: true });
  // With chats at stake and no choice given, nothing is deleted; the same hook can still be
  // deleted by the next call.
  expect(await later.deleteHook({ id })).toEqual({ ok: false, needsDisposition: true });
  const deletion = await later.deleteHook({ id, sessionDisposition: "delete", rememberDisposition: true });
  const left = { title: "Deleted hook · Tidy", hookId: id };
  expect(deletion).toMatchObject({ ok: true, hooks: [], sessions: [left], hook: { status: "deleted" } });
  expect(await later.hookInvocations(id)).toMatchObject([{ sessionId: continued }]);
  // Checked on disk as well, since a chat could vanish from the list and leave its folder behind.
  expect(readdirSync(join(program.folder, "data/sessions"))).toEqual([continued]);
  expect(await later.getHooksSettings()).toMatchObject({ deletionDisposition: "delete" });
});
