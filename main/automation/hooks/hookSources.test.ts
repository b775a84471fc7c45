/*
 * Checks how the sources of hooks are read, when schedules fire, and which files a watched folder
 * tells of. Schedules run on a clock moved by hand or on fake timers, so hours pass at once. The
 * folder tests use real temporary folders and mostly real time, so they poll with vi.waitFor until
 * an event arrives. Some tests open a single source directly; others go through a HookStore and
 * createHookSources, which also decides whether a hook is paused.
 */
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import files, { stat } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { setImmediate as turnOfOthers } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ScheduleSource } from "../../../common/hooks/hookSource.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { openFileCreatedSource } from "./fileCreatedSource.ts";
import { folderIdentity } from "./folderIdentity.ts";
import type { HookEvent } from "./hookEvent.ts";
import { createHookSources } from "./hookSources.ts";
import { HookStore } from "./hookStore.ts";
import { parseHookSource } from "./parseHookSource.ts";
import { nextDayTimeFire, openScheduleSource } from "./scheduleSource.ts";

const minute = 60_000;
const day = 24 * 60 * minute;
/**
 * The stored form of a time of the day: the interval is a day, and days count from 0 for Sunday.
 * The parameter minute hides the constant of that name, so the default is minute 0.
 */
const at = (daysOfWeek: number[], hour: number, minute = 0) => ({
  intervalMs: day,
  daysOfWeek,
  timeOfDay: { hour, minute },
});
const everyDay = [0, 1, 2, 3, 4, 5, 6];

// A number wins over a written interval: "every 15 minutes" with 120,000 ms gives two minutes. A
// written time of the day wins over the number, so 5,000 ms beside "Every Monday at 9AM" becomes a
// day. Intervals are kept between a second and seven days, and the days [3, 1, 1] are sorted and
// lose their duplicate. 12pm is hour 12, and 12am is hour 0.
test.each<[config: object, stored: object]>([
  [{ schedule: "every 15 minutes" }, { intervalMs: 15 * minute }],
  [{ schedule: " 15m " }, { intervalMs: 15 * minute }],
  [{ schedule: "every minute" }, { intervalMs: minute }],
  [{ schedule: "Every  2h" }, { intervalMs: 120 * minute }],
  [{ schedule: "every 15 minutes", intervalMs: 120_000 }, { intervalMs: 120_000 }],
  [{ intervalMs: 500 }, { intervalMs: 1000 }],
  [{ intervalMs: 30 * day }, { intervalMs: 7 * day }],
  [{ schedule: "Every Monday at 9AM", intervalMs: 5000 }, at([1], 9)],
  [{ schedule: "mondays at 9:05 pm" }, at([1], 21, 5)],
  [{ schedule: "weekdays at 9am" }, at([1, 2, 3, 4, 5], 9)],
  [{ schedule: "weekends at 12pm" }, at([0, 6], 12)],
  [{ schedule: "every day at 07:30" }, at(everyDay, 7, 30)],
  [{ schedule: "every day at 12am" }, at(everyDay, 0)],
  [{ daysOfWeek: [3, 1, 1], timeOfDay: { hour: 9, minute: 5 } }, at([1, 3], 9, 5)],
])("reads the schedule %j", (config, stored) => {
  const source = parseHookSource({ kind: "schedule", config });
  expect(source).toEqual({ type: "schedule", anchorAt: 0, ...stored });
  // The stored form must read as itself, because normalizeHookRecord sends it through the same
  // parser again.
  expect(parseHookSource(source)).toEqual(source);
});

// "every day at 9" has neither minutes nor am or pm. A time that can't exist, such as 13pm, is
// refused even with a valid interval beside it, instead of falling back to that interval.
test.each([
  [{ type: "schedule", schedule: "hourly" }, /requires an interval/],
  [{ type: "schedule", schedule: "every minutes" }, /requires an interval/],
  [{ type: "schedule", schedule: "every 0 minutes" }, /requires an interval/],
  [{ type: "schedule", schedule: "every day at 9" }, /requires an interval/],
  [{ type: "schedule", schedule: "every day at 13pm", intervalMs: 1000 }, /requires an interval/],
  [{ type: "schedule" }, /requires an interval/],
  [{ type: "file", path: " " }, /^hook file source requires a directory$/],
  [{ type: "webhook" }, /^unsupported hook source: webhook$/],
  [{}, /^unsupported hook source: missing$/],
])("refuses the source %j", (source, reason) => {
  expect(() => parseHookSource(source)).toThrow(reason);
});

/** A clock whose timers stand still while the machine sleeps. */
function sleepyClock(start: number) {
  let time = start;
  let timer: { action: () => void; ms: number } | null = null;
  return {
    now: () => time,
    schedule(action: () => void, ms: number) {
      const mine = { action, ms };
      timer = mine;
      // Compares by identity, so that a late cancel doesn't take away a timer that was set after
      // its own.
      return () => {
        if (timer === mine) timer = null;
      };
    },
    run(ms: number) {
      // A loop, because an action may set the next timer within the same stretch. The time moves
      // to the moment of firing before the action runs, so now() is right inside it.
      while (timer && timer.ms <= ms) {
        const { action, ms: passed } = timer;
        timer = null;
        time += passed;
        ms -= passed;
        action();
      }
      if (timer) timer.ms -= ms;
      time += ms;
    },
    // Moves the time but not what the timer has left, which is how a sleeping machine looks to the
    // program. A negative value sets the clock back.
    sleep(ms: number) {
      time += ms;
    },
    isWaiting: () => timer !== null,
  };
}

// The anchor lies 122.5 minutes before 10:02:30, at 8:00, so the grid has the full five minutes
// and the first events come 2.5 and 7.5 minutes after the start.
test("a schedule keeps to its grid, also when the clock is set back, and tells once of what the machine slept past", () => {
  const start = Date.UTC(2026, 0, 5, 10, 2, 30);
  const clock = sleepyClock(start);
  const fired: number[] = [];
  const source: ScheduleSource = {
    type: "schedule",
    intervalMs: 5 * minute,
    anchorAt: start - 122.5 * minute,
  };
  const onEvent = ({ eventId, occurredAt }: HookEvent) => {
    expect(eventId).toBe(`schedule:${occurredAt}`);
    fired.push((occurredAt - start) / minute);
  };
  const close = openScheduleSource({ source, onEvent, now: clock.now, schedule: clock.schedule });
  clock.run(8 * minute);
  expect(fired).toEqual([2.5, 7.5]);
  clock.sleep(60 * minute);
  // The sleep went from minute 8 to 68. One minute of running is enough to notice the missed 12.5,
  // so the source can't simply wait out the 4.5 minutes that were left. The points from 17.5 to
  // 67.5 are skipped, and the next event is at 72.5.
  clock.run(minute);
  expect(fired).toEqual([2.5, 7.5, 12.5]);
  clock.run(5 * minute);
  expect(fired).toEqual([2.5, 7.5, 12.5, 72.5]);
  // From minute 74 back to -26. The next point of the grid is -22.5; a source that waited for the
  // one after 72.5 would be silent for over 100 minutes.
  clock.sleep(-100 * minute);
  clock.run(5 * minute);
  expect(fired.slice(4)).toEqual([-22.5]);
  close();
  expect(clock.isWaiting()).toBe(false);
});

// Neither start lasts the 12 hours, so an interval counted from the start of the program would
// never fire. Counted from the creation it fires five hours into the second start. The ten days
// the clock was ahead are 20 whole intervals, so the grid falls on the same moments.
test.each([
  ["", 0],
  [", also when the clock was ahead at first", 10 * 24 * 60 * minute],
])("a long interval goes on where it was when the program starts again%s", (_, aheadMs) => {
  vi.useFakeTimers({ now: Date.now() + aheadMs });
  try {
    const store = new HookStore(join(temporaryFolder(), "hooks.json"));
    const { createdAt } = store.create({
      name: "Report",
      instruction: "Report.",
      source: { type: "schedule", schedule: "every 12 hours" },
    });
    const right = createdAt - aheadMs;
    vi.setSystemTime(right);
    const fired: number[] = [];
    const onEvent = (_: string, { occurredAt }: HookEvent) => void fired.push(occurredAt - right);
    const options = { store, home: "/", onEvent, onPaused: vi.fn(), log: vi.fn() };
    for (let start = 0; start < 2; start++) {
      const sources = createHookSources(options);
      void sources.syncHookSources();
      vi.advanceTimersByTime(7 * 60 * minute);
      sources.dispose();
    }
    expect(fired).toEqual([12 * 60 * minute]);
  } finally {
    vi.useRealTimers();
  }
});

// January 5, 2026 is a Monday. At 9:00 sharp the answer is a week later, and one millisecond
// earlier it is that same 9:00, so a timer that has just fired can't get its own moment again.
// Local dates make this hold in any time zone.
test("a time of the day is that of the wall's clock, and never now", () => {
  const monday = new Date(2026, 0, 5, 9);
  const mondays = { daysOfWeek: [1], timeOfDay: { hour: 9, minute: 0 } };
  expect(new Date(nextDayTimeFire(monday.getTime(), mondays))).toEqual(new Date(2026, 0, 12, 9));
  expect(new Date(nextDayTimeFire(monday.getTime() - 1, mondays))).toEqual(monday);
});

test("a file is told of once it is whole, and a lost folder at once", async () => {
  // Just these are faked: setImmediate and the file system stay real, so that file events still
  // arrive between the steps.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const directory = join(temporaryFolder(), "in");
  mkdirSync(directory);
  const events: HookEvent[] = [];
  const lost = vi.fn();
  const close = await openFileCreatedSource({
    directory,
    identity: await folderIdentity(directory),
    recursive: false,
    pattern: ".pdf",
    settleMs: 200,
    onEvent: (event) => void events.push(event),
    onLost: lost,
  });
  const download = join(directory, "report.pdf");
  writeFileSync(join(directory, "gone.pdf"), "x");
  writeFileSync(join(directory, "notes.txt"), "x");
  // Each step adds 5 bytes and 150 ms, less than the 200 ms of quiet a file needs. Told of too
  // early, the download would have fewer than the 20 * 5 = 100 bytes expected below.
  for (let part = 0; part < 20; part++) {
    appendFileSync(download, "part ");
    if (part === 2) rmSync(join(directory, "gone.pdf"));
    // Lets the file events in before the faked time moves on.
    await turnOfOthers();
    vi.advanceTimersByTime(150);
    await turnOfOthers();
  }
  await vi.waitFor(() => expect(events).toHaveLength(1));
  expect(events[0]).toMatchObject({ summary: "File created: report.pdf", payload: { size: 100 } });
  renameSync(directory, `${directory}-moved`);
  await vi.waitFor(() => expect(lost).toHaveBeenCalledOnce());
  expect(events).toHaveLength(1);
  close();
});

test("below the folder, too, only what is new or replaced is told of, also beside what can't be read", async () => {
  const directory = temporaryFolder();
  const file = (path: string) => join(directory, path);
  for (const folder of ["a", "z"]) {
    mkdirSync(file(folder));
    writeFileSync(file(`${folder}/old.txt`), "old");
  }
  // A link to itself and a folder without any permissions: neither may keep the rest from being
  // watched.
  symlinkSync("loop", file("a/loop"));
  mkdirSync(file("closed"), { mode: 0 });
  // What was written just before counts as new.
  await new Promise((resolve) => setTimeout(resolve, 50));
  const paths: string[] = [];
  // Not awaited yet, so that early.txt is written while the source is still opening.
  const opening = openFileCreatedSource({
    directory,
    identity: await folderIdentity(directory),
    recursive: true,
    pattern: ".txt",
    settleMs: 20,
    onEvent: ({ payload }) => void paths.push((payload as { path: string }).path),
    onLost: (reason) => void paths.push(reason),
  });
  // Empties the list at each look and wants exactly one path, so an event too many makes that look
  // fail.
  const tells = (path: string) => vi.waitFor(() => expect(paths.splice(0)).toEqual([file(path)]));
  writeFileSync(file("z/early.txt"), "1");
  const close = await opening;
  await tells("z/early.txt");
  // Until it knows the old files, for which it looks at the disk some ten times.
  for (let look = 0; look < 100; look++) await stat(directory);
  writeFileSync(file("new.txt"), "1");
  await tells("new.txt");
  // New permissions change the file's status but not its content. The next event expected is
  // z/old.txt, not this one.
  chmodSync(file("a"), 0o700);
  chmodSync(file("a/old.txt"), 0o600);
  // Copied over the old one with its times.
  writeFileSync(file("z/old.txt"), "other");
  // Puts the modification time near 1970, so a check for recent times alone would miss the new
  // content.
  utimesSync(file("z/old.txt"), 1, 1);
  await tells("z/old.txt");
  for (const content of ["22", "333", "4444"]) {
    writeFileSync(file("z/part"), content);
    renameSync(file("z/part"), file("z/old.txt"));
    await tells("z/old.txt");
  }
  mkdirSync(file("b/c"), { recursive: true });
  writeFileSync(file("b/c/deep.txt"), "1");
  await tells("b/c/deep.txt");
  // Files that arrive with a renamed folder count as new at their new path, and the folder is
  // watched from then on.
  renameSync(file("b"), file("a/moved"));
  await tells("a/moved/c/deep.txt");
  writeFileSync(file("a/moved/c/next.txt"), "1");
  await tells("a/moved/c/next.txt");
  close();
  rmdirSync(file("closed"));
});

test("a folder is lost as well when one above it has another name", async () => {
  const above = join(temporaryFolder(), "above");
  const directory = join(above, "in");
  mkdirSync(directory, { recursive: true });
  const onLost = vi.fn();
  await openFileCreatedSource({
    directory,
    identity: await folderIdentity(directory),
    recursive: false,
    pattern: "",
    checkMs: 20,
    settleMs: 20,
    onEvent() {},
    onLost,
  });
  renameSync(above, `${above}-moved`);
  // The path exists again at once, so looking for it isn't enough; the identity shows that it is
  // another folder.
  mkdirSync(directory, { recursive: true });
  await vi.waitFor(() => expect(onLost).toHaveBeenCalledOnce());
});

test("a folder that was deleted and made anew is watched anew", async () => {
  const directory = join(temporaryFolder(), "in");
  const store = new HookStore(join(temporaryFolder(), "hooks.json"));
  mkdirSync(directory);
  store.create({ name: "In", instruction: "Read it.", source: { type: "file", directory } });
  const summaries: string[] = [];
  const sources = createHookSources({
    store,
    home: "/",
    onEvent: (_, { summary }) => void summaries.push(summary),
    // Reasons for a pause go into the same list as events. The first entry being a created file so
    // proves that the hook wasn't paused before.
    onPaused: (_, reason) => void summaries.push(reason),
    log: vi.fn(),
  });
  await sources.syncHookSources();
  rmdirSync(directory);
  // Until the system has let go of the old one, whose number the new one gets.
  await new Promise((resolve) => setTimeout(resolve, 100));
  mkdirSync(directory);
  // The loss is noticed a moment later.
  await vi.waitFor(() => {
    // A new name at each look, because a file written before the new folder is watched may not be
    // told of.
    writeFileSync(join(directory, `${Date.now()}.txt`), "1");
    expect(summaries[0]).toContain("File created");
  });
  sources.dispose();
});

test("a disk that doesn't answer holds up neither the start nor other hooks, and its folder is watched once it does", async () => {
  const store = new HookStore(join(temporaryFolder(), "hooks.json"));
  const directory = temporaryFolder();
  const add = (name: string, source: object) => store.create({ name, instruction: "Read it.", source }).id;
  const file = { type: "file", directory };
  const ids = [add("slow", file), add("dropped", file), add("gone", { type: "file", directory: "/gone" })];
  const heard: string[] = [];
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const sources = createHookSources({
    store,
    home: "/",
    onEvent: (id, { summary }) => void heard.push(`${store.get(id)?.name}: ${summary}`),
    onPaused: ({ name }) => void heard.push(`${name} paused`),
    log: vi.fn(),
    identify: async (path) => {
      // Holds back the answer for the shared folder of "slow" and "dropped", while "/gone" is
      // looked up for real.
      if (path === directory) await answered;
      return folderIdentity(path);
    },
  });
  // Would never end if it waited for the folder that doesn't answer.
  await sources.syncHookSources();
  expect(heard).toEqual(["gone paused"]);
  expect(ids.map((id) => store.get(id)?.status)).toEqual(["enabled", "enabled", "paused"]);
  // Paused while its folder is still being identified; the late answer must not start watching for
  // it.
  store.pause(ids[1] ?? "");
  await sources.syncHookSources();
  answer();
  await vi.waitFor(() => {
    writeFileSync(join(directory, `${Date.now()}.txt`), "1");
    expect(heard.join()).toContain("slow: File created");
  }, 10_000);
  sources.dispose();
  expect(heard.join()).not.toContain("dropped");
});

test("what other programs put beside the user's files isn't told of, but the finished download is", async () => {
  const directory = temporaryFolder();
  const names: string[] = [];
  const close = await openFileCreatedSource({
    directory,
    identity: await folderIdentity(directory),
    recursive: false,
    pattern: "",
    settleMs: 100,
    onEvent: ({ payload }) => void names.push((payload as { name: string }).name),
    onLost: (reason) => void names.push(reason),
  });
  const file = (name: string) => join(directory, name);
  mkdirSync(file("New folder"));
  for (const name of [
    ".~lock.letter.odt#",
    "~$letter.docx",
    "Unconfirmed 1.crdownload",
    "bill.Xy12.pdf.part",
  ]) {
    writeFileSync(file(name), "1");
  }
  // Both are empty, but bill.pdf has an unfinished bill.Xy12.pdf.part beside it and is held back.
  // "done" has none and is told of, so being empty alone is no reason to wait.
  for (const name of ["bill.pdf", "done"]) writeFileSync(file(name), "");
  await vi.waitFor(() => expect(names).toEqual(["done"]), 5000);
  renameSync(file("bill.Xy12.pdf.part"), file("bill.pdf"));
  renameSync(file("Unconfirmed 1.crdownload"), file("photo.jpg"));
  // Sorted, because the order of the two renamed files isn't fixed. bill.pdf appears once,
  // although it existed before.
  await vi.waitFor(() => expect(names.toSorted()).toEqual(["bill.pdf", "done", "photo.jpg"]), 5000);
  close();
});

test("a disk that fails while files arrive is asked once at a time, whatever number of hooks it has", async () => {
  // Taken before the spy is set, so that other paths still reach the real stat.
  const { stat: statOf } = files;
  let unanswered = 0;
  const spy = vi.spyOn(files, "stat").mockImplementation((path, ...options) => {
    if (!String(path).endsWith("share.txt")) return statOf(path, ...(options as []));
    unanswered++;
    // Never settles, like a disk that hangs.
    return new Promise(() => {});
  });
  // Modules that import stat by name see the replacement only after this call; the same holds for
  // its removal below.
  syncBuiltinESMExports();
  onTestFinished(() => {
    spy.mockRestore();
    syncBuiltinESMExports();
  });
  const told = vi.fn();
  const watched = async (identity: string, name: string) => {
    const directory = temporaryFolder();
    const common = { recursive: false, pattern: ".txt", settleMs: 20, onLost: told };
    const close = await openFileCreatedSource({ ...common, directory, identity, onEvent: told });
    onTestFinished(() => close());
    writeFileSync(join(directory, name), "1");
  };
  // Four folders whose identities share their first part, and one with another, which must be told
  // of while the others hang.
  for (let folder = 0; folder < 4; folder++) await watched(`share ${folder}`, "share.txt");
  await watched("local 1", "local.txt");
  await vi.waitFor(() => {
    expect(told).toHaveBeenCalledWith(expect.objectContaining({ summary: "File created: local.txt" }));
  });
  // One question is open for the four folders together. Events and losses go to the same function,
  // so its single call also shows that no folder was reported lost.
  expect([unanswered, told.mock.calls.length]).toEqual([1, 1]);
});
