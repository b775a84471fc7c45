/*
 * Checks the order, the choice and the overlap of the effects that a settings change sets off,
 * against a real store in a temporary folder that is made anew for each test. The first test
 * collects effect names in one shared array, which its helper empties after each change, so an
 * expectation sees just its own change. The second keeps one effect unfinished by hand while
 * another change comes in.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SettingsStore } from "../../core/settings/settingsStore.ts";
import { createSettingsChanges, type SettingsEffect } from "./settingsChanges.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-changes-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

test("a change does what its keys call for, in order, or only what was asked", async () => {
  const done: string[] = [];
  const failed = vi.fn();
  const changes = createSettingsChanges(new SettingsStore(folder, { policyFile: null }), failed);
  const effects: SettingsEffect[] = ["notice", "shortcuts", "retention", "telemetry", "model client"];
  for (const effect of effects) changes.on(effect, () => done.push(effect));
  // This joins the recorder above under the same effect: its error must reach `failed`, while the
  // name is still recorded and the later effects still run.
  changes.on("retention", () => {
    throw new Error("gone");
  });
  const after = async (...args: Parameters<typeof changes.change>) => {
    await changes.change(...args);
    return done.splice(0);
  };
  expect(await after({ hotkeyMini: "Alt+1", sessionRetentionDays: 3 })).toEqual([
    "retention",
    "model client",
    "shortcuts",
    "notice",
  ]);
  expect(failed).toHaveBeenCalledTimes(1);
  // The same chord again leaves out "shortcuts", which needs a changed value; the two that remain
  // have no keys and so follow every change.
  expect(await after({ hotkeyMini: "Alt+1" })).toEqual(["model client", "notice"]);
  expect(await after({ telemetryPrompted: true }, ["model client", "telemetry"])).toEqual([
    "telemetry",
    "model client",
  ]);
  // An empty list isn't the same as none: it stores the value and sets off nothing.
  expect(await after({ installId: "x" }, [])).toEqual([]);
});

test("a change that comes while a service still follows the last one has the last word", async () => {
  const changes = createSettingsChanges(new SettingsStore(folder, { policyFile: null }), vi.fn());
  const started: boolean[] = [];
  let finish = () => {};
  changes.on("activity history", () => new Promise<void>((resolve) => (finish = resolve)));
  changes.on("personal agent", ({ after }) => started.push(after.personalAgentEnabled));
  // Not awaited, since it can't end before `finish` is called. Its "personal agent" must start at
  // once nevertheless, or `true` would arrive after the `false` of the next change.
  const slow = changes.change({ activityHistoryEnabled: true, personalAgentEnabled: true });
  await changes.change({ personalAgentEnabled: false });
  finish();
  await slow;
  expect(started).toEqual([true, false]);
});
