/*
 * Tests the notification center against a store in memory and a clock that the test controls, and
 * then the rule for notices about tools. Calling `make` twice on one store stands for a restart.
 */
import { expect, test, vi } from "vitest";
import { createNotificationCenter } from "./notificationCenter.ts";
import { toolReputationNotices } from "./toolReputation.ts";

function center(saved: unknown = null, max = 100) {
  let state: unknown = saved;
  let time = 0;
  const onChange = vi.fn();
  const store = {
    read: () => structuredClone(state),
    // Copies on both sides, so a later change in the center's own state reaches the store only
    // through a write.
    write(next: unknown) {
      state = structuredClone(next);
    },
  };
  // Each reading of the clock is one second later, so the first notice is from 00:00:01.
  const make = () =>
    createNotificationCenter({ store, max, onChange, now: () => new Date(++time * 1000).toISOString() });
  return { make, onChange, stored: () => state };
}

const notice = (title: string) => ({ kind: "WATCH_MET" as const, title });

test("the newest notices are kept, and unread until they are seen", () => {
  const { make, onChange } = center(null, 2);
  const notices = make();
  for (const title of ["a", "b", "c"]) notices.add(notice(title));
  expect(notices.add(notice(""))).toBeNull();
  expect(notices.feed().notifications.map(({ title }) => title)).toEqual(["c", "b"]);
  // The notices kept are from seconds 2 and 3, so one stays unread. The earlier time and null then
  // change nothing, which leaves four calls of `onChange`: three for adding, one for this.
  expect(notices.markSeen("1970-01-01T00:00:02.000Z").unreadCount).toBe(1);
  expect(notices.markSeen("1970-01-01T00:00:01.000Z").unreadCount).toBe(1);
  expect(notices.markSeen(null).unreadCount).toBe(1);
  expect(onChange).toHaveBeenCalledTimes(4);
});

test("an announcement comes once, also after a restart and when it was skipped", () => {
  const { make } = center({ items: [{ title: "no id" }, 3], announced: [1, "old"] });
  const first = make();
  expect(first.announceOnce("old", notice("x"))).toBeNull();
  expect(first.announceOnce("new", notice("x"))).not.toBeNull();
  first.skipAnnouncements(["later"]);
  const again = make();
  for (const key of ["new", "later", ""]) expect(again.announceOnce(key, notice("x"))).toBeNull();
  expect(again.feed().notifications).toHaveLength(1);
});

// Changes of 0.14, 0.16, -0.4 and 0.8: the first is below 0.15, and the last has 24 decisions
// where 25 are needed.
test.each([
  [0.5, 0.64, 30, undefined],
  [0.5, 0.66, 30, "grep: acceptance rose to 66%"],
  [0.9, 0.5, 30, "grep: acceptance fell to 50%"],
  [0.1, 0.9, 24, undefined],
])("acceptance from %d to %d after %d decisions", (before, after, decisions, title) => {
  const entry = (acceptRate: number) => [{ tool: "grep", acceptRate, decisions }];
  expect(toolReputationNotices(entry(before), entry(after))[0]?.title).toBe(title);
});
