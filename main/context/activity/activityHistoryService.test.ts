import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import {
  type ActivityHistoryServiceOptions,
  createActivityHistoryService,
} from "./activityHistoryService.ts";
import type { FrontWindow } from "./recordedApps.ts";

const minute = 60_000;

/** A Mac with a clock, a screen lock and a front window that are set by hand. */
function newMac(options: Partial<ActivityHistoryServiceOptions> = {}) {
  const clock = { now: new Date(2030, 5, 12, 9).getTime() };
  const desk = {
    window: { frontApp: "Mail", windowTitle: "Invoices" } as FrontWindow,
    isOwn: false,
    enabled: true,
  };
  const listeners = new Map<string, () => void>();
  const timers = new Set<() => void>();
  const rootDir = temporaryFolder();
  const apps: string[] = [];
  const history = createActivityHistoryService({
    rootDir,
    platform: "darwin",
    power: {
      idleState: () => "active",
      on(event, listener) {
        listeners.set(event, listener);
        return () => listeners.delete(event);
      },
    },
    getSettings: () => ({ activityHistoryEnabled: desk.enabled, activityHistoryApps: apps }),
    readContext: async () => desk.window,
    isMivoForeground: () => desk.isOwn,
    log: () => {},
    now: () => clock.now,
    repeat(run) {
      timers.add(run);
      return () => timers.delete(run);
    },
    ...options,
  });
  /** Lets the timers run for some time. */
  async function pass(minutes: number) {
    for (let half = 0; half < minutes * 2; half++) {
      clock.now += minute / 2;
      for (const run of [...timers]) run();
      await new Promise((resolve) => setImmediate(resolve));
    }
  }
  const stored = () => readFileSync(join(rootDir, "observations.jsonl"), "utf8");
  const rows = () =>
    stored()
      .split("\n")
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  const lock = () => listeners.get("screenLocked")?.();
  const unlock = () => listeners.get("screenUnlocked")?.();
  return { history, clock, desk, apps, pass, rows, lock, unlock, timers, listeners, rootDir };
}

test("a window that stays is one span; a locked screen breaks it", async () => {
  const { history, pass, rows, lock, unlock, clock } = newMac();
  await pass(25);
  expect(rows().map(({ breakBefore }) => breakBefore)).toEqual([true, undefined, undefined]);
  expect(history.status()).toMatchObject({ available: true, running: true, rowCount: 3 });
  expect(history.text("what was I doing today").split("\n")).toHaveLength(2);
  lock();
  await pass(5);
  expect(rows()).toHaveLength(3);
  unlock();
  await pass(1);
  expect(rows().at(-1)).toMatchObject({ breakBefore: true, ts: clock.now - minute / 2 });
});

test("neither the program itself, nor password managers, nor what isn't listed is recorded", async () => {
  const { history, desk, apps, pass, rootDir } = newMac();
  desk.isOwn = true;
  await pass(1);
  desk.isOwn = false;
  desk.window = { frontApp: "1password", windowTitle: "Bank" };
  apps.push("1Password", "Safari");
  await pass(1);
  desk.window = { frontApp: "Terminal", windowTitle: "x" };
  await pass(1);
  expect(readdirSync(rootDir)).toEqual([]);
  desk.window = { frontApp: "Safari", windowTitle: "News" };
  await pass(1);
  expect(history.status().rowCount).toBe(1);
});

test.each([
  ["pause", ({ history }: ReturnType<typeof newMac>) => void history.pause()],
  ["clearing", ({ history }: ReturnType<typeof newMac>) => void history.clear()],
  ["a locked screen", ({ lock }: ReturnType<typeof newMac>) => lock()],
  [
    "withdrawn consent",
    ({ history, desk }: ReturnType<typeof newMac>) => {
      desk.enabled = false;
      history.sync();
    },
  ],
])("a window that was being read at %s isn't recorded", async (_, interrupt) => {
  let answer = (_: FrontWindow) => {};
  const readContext = () => new Promise<FrontWindow>((resolve) => (answer = resolve));
  const mac = newMac({ readContext });
  await mac.pass(0.5);
  interrupt(mac);
  answer({ frontApp: "Mail", windowTitle: "Invoices" });
  await new Promise((resolve) => setImmediate(resolve));
  expect(mac.history.status().rowCount).toBe(0);
});

test("clearing leaves no row, and the end leaves no timer", async () => {
  const { history, pass, rootDir, timers, listeners } = newMac();
  await pass(2);
  expect(history.clear()).toMatchObject({ ok: true, status: { rowCount: 0, spanCount: 0, newestTs: null } });
  for (const name of readdirSync(rootDir)) expect(readFileSync(join(rootDir, name), "utf8")).toBe("");
  history.dispose();
  expect([timers.size, listeners.size]).toEqual([0, 0]);
});

test.each([
  ["another system", { platform: "linux" as const }, "Activity History is only available on macOS."],
  ["nothing that reads windows", { readContext: undefined }, "Activity History is unavailable."],
])("with %s it says that it isn't available", (_, options, reason) => {
  const { history, timers } = newMac(options);
  expect(history.status()).toMatchObject({ available: false, running: false, reason });
  expect(history.clear()).toMatchObject({ ok: false, error: "Activity History is unavailable." });
  expect([history.text("recap"), timers.size]).toEqual(["", 0]);
});
