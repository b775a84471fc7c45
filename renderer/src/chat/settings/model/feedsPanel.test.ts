/*
 * These tests run the feeds panel against a fake main process whose calls can fail, and check what
 * its store holds during and after an action. They cover a choice that is shown before it is
 * saved, an update that is refused or rejected, and the three functions that turn feed rows and
 * events into one line of text.
 */
import { expect, test } from "vitest";
import type { FeedRow, FeedStatus } from "../../../../../common/settings/feedStatus.ts";
import { fakeMain } from "../../../../../testing/fakeMain.ts";
import { createFeedsPanel, feedEventText, feedItemText, feedVersionText } from "./feedsPanel.ts";

const item = { key: "news/a", choice: "inherit" };
const status = {
  globalPolicy: "auto",
  feeds: [{ feed: "news", choice: "inherit", items: [item] }],
} as unknown as FeedStatus;

test("a choice shows at once and is what the main process says in the end", async () => {
  const { api, called } = fakeMain({
    feedsStatus: () => status,
    saveSettings: () => Promise.reject(new Error("disk full")),
  });
  const panel = createFeedsPanel(api);
  // There is no status yet, so nothing can be shown ahead; the choice is still sent, and the read
  // after it brings the first status.
  await panel.choose("*", "off");
  const saving = panel.choose("news/a", "manual");
  // Checked before the save is awaited: the change is made in the same turn as the call.
  expect(panel.store.get().status?.feeds[0]?.items[0]).toMatchObject({ choice: "manual" });
  await saving;
  // The save failed, so the read has put the original object back.
  expect(panel.store.get().status).toBe(status);
  expect(called("saveSettings")).toEqual([
    [{ feedUpdates: { "*": "off" } }],
    [{ feedUpdates: { "news/a": "manual" } }],
  ]);
});

test("what goes wrong with an update is told", async () => {
  // A refusal is an ordinary answer with an error in it, unlike the rejection further down.
  let answer: () => unknown = () => ({ state: status, error: "that item is switched off" });
  const { api } = fakeMain({ updateFeedItem: () => answer() });
  const panel = createFeedsPanel(api);
  await panel.update("news/a");
  expect(panel.store.get()).toEqual({ status, busy: false, message: "that item is switched off" });
  answer = () => Promise.reject(new Error("gone"));
  await panel.update("news/a");
  expect(panel.store.get().message).toBe("That update could not be applied.");
});

test("an item tells what is installed, what is offered and what was before", () => {
  const ago = (time: number) => `${time} ago`;
  const row = {
    version: "1",
    offered: { version: "2", notes: "New" },
    status: "update-available",
    appliedAt: 5,
    notes: "Old",
  } as FeedRow;
  expect(feedVersionText(row)).toBe("v1 → v2");
  expect(feedItemText(row, ago)).toBe("Update available · applied 5 ago · New");
  // The time 0 and the empty notes leave no gap or stray dot in the text.
  const event = { version: "1", event: "applied", previousVersion: "", at: 0, notes: "" } as const;
  expect(feedEventText({ ...event, title: "", issuedAt: "", revision: 1 }, ago)).toBe("v1 · first installed");
});
