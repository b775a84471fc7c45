/*
 * Checks the page API against a port that records instead of sending. Most of the checking is a
 * table that pairs a call on the page with the exact channel and arguments expected at the port.
 * The other tests cover what the table can't show: how failures come back, how events are
 * subscribed to and ended, and that the finished object is frozen.
 */
import { expect, test } from "vitest";
import type { PageApi } from "../../common/pages/channels/pageChannels.ts";
import { createPageApi } from "./bridge.ts";

/** A page API whose port remembers what it is told and answers each request as given. */
function createPage(answer: () => Promise<unknown> = async () => "answer") {
  const told: unknown[][] = [];
  const page = createPageApi({
    platform: "linux",
    request(channel, args) {
      told.push([channel, ...args]);
      return answer();
    },
    // Requests and plain sends are recorded in the same form, so the table doesn't tell which of
    // the two a method uses.
    send: (channel, args) => void told.push([channel, ...args]),
    subscribe(channel, handler) {
      // Calls the handler at once with the channel's name as payload, so a test sees which channel
      // was subscribed to without raising an event.
      handler(channel);
      return () => void told.push(["ended", channel]);
    },
  });
  return { page, told };
}

// After the call, each row lists what must reach the port. Note the cases without a value:
// `setWorkingDirectory()` and `setWorkingDirectory(null)` must send different first arguments.
test.each<[call: (page: PageApi) => unknown, channel: string, ...args: unknown[]]>([
  [(page) => page.submit("p", { voice: true }), "mivo:submit", "p", { voice: true }],
  [(page) => page.followUpSession("s", "p"), "mivo:follow-up-session", { id: "s", prompt: "p" }],
  [(page) => page.approve("a", true), "mivo:approve", { id: "a", always: true }],
  [(page) => page.deny("a"), "mivo:deny", { id: "a" }],
  [(page) => page.report("a", "tool"), "mivo:report", { id: "a", aspect: "tool" }],
  [(page) => page.rewindFileChanges("s", "t"), "mivo:rewind-file-changes", { id: "s", turnId: "t" }],
  [(page) => page.turnDebug("s", "call", 3), "mivo:turn-debug", { id: "s", kind: "call", key: 3 }],
  [(page) => page.updateHook("h", { name: "n" }), "mivo:hooks-update", { id: "h", name: "n" }],
  [
    (page) => page.alwaysApproveHook("h", { shape: "s", tool: "t", version: "1" }),
    "mivo:hook-always-approve",
    { id: "h", shape: "s", tool: "t", version: "1" },
  ],
  [(page) => page.sessionModel(null), "mivo:session-model", ""],
  [(page) => page.setSessionModel("s", "m"), "mivo:set-session-model", { id: "s", model: "m" }],
  [(page) => page.sessionApproval(), "mivo:session-approval", { id: "" }],
  [(page) => page.setSessionApproval("s", "plan"), "mivo:session-approval", { id: "s", mode: "plan" }],
  [(page) => page.workingDirectory(null), "mivo:working-directory", {}],
  [(page) => page.setWorkingDirectory(), "mivo:set-working-directory", "", {}],
  [(page) => page.setWorkingDirectory(null), "mivo:set-working-directory", null, {}],
  [(page) => page.setWorkingDirectory("/a", { id: "s" }), "mivo:set-working-directory", "/a", { id: "s" }],
  [(page) => page.popupAppMenu({ x: 1, y: 2 }), "mivo:popup-app-menu", { x: 1, y: 2 }],
])("%s is sent on its channel", (call, ...sent) => {
  const { page, told } = createPage();
  call(page);
  // Compares the whole record, so a second message or an extra argument fails as well.
  expect(told).toEqual([sent]);
});

test("a failure reaches the page, but for the developer data that only some builds have", async () => {
  // Every request fails here, so the difference between the methods comes from the bridge alone.
  const { page } = createPage(() => Promise.reject(new Error("No such session.")));
  await expect(page.loadSession("x")).rejects.toThrow("No such session.");
  expect(await Promise.all([page.devData(), page.devGlobalData()])).toEqual([null, null]);
});

test("events reach a page by their name, and nothing of the API can be replaced", () => {
  const { page, told } = createPage();
  const heard: unknown[] = [];
  const end = page.onSessionSearchResults((payload) => heard.push(payload));
  expect(heard).toEqual(["mivo:session-search-results"]);
  end();
  // Ending the subscription must reach the port, or the handler would go on hearing events.
  expect(told).toEqual([["ended", "mivo:session-search-results"]]);
  expect(Object.isFrozen(page)).toBe(true);
});
