/*
 * Checks how the names of operations and events turn into channels. The names of requests and
 * messages run through `channelOf` together, so a clash between the two tables shows as well, and
 * four names are held against fixed channels.
 */
import { expect, test } from "vitest";
import { channelOf, pageEvents, pageMessages, pageRequests, type RequestName } from "./pageChannels.ts";

const requests = Object.keys(pageRequests) as RequestName[];

test("every operation has a channel of its own, but for the one that both reads and sets the approval mode", () => {
  const channels = [...requests, ...(Object.keys(pageMessages) as (keyof typeof pageMessages)[])].map(
    channelOf,
  );
  // `indexOf` finds the first use of a channel, so only its later uses stay.
  const shared = channels.filter((channel, at) => channels.indexOf(channel) !== at);
  expect(shared).toEqual(["mivo:session-approval"]);
  // Adding or removing a request, message or event has to change its count here too.
  expect([requests.length, Object.keys(pageMessages).length, pageEvents.length]).toEqual([159, 5, 36]);
});

test.each([
  ["followUpSession", "mivo:follow-up-session"],
  ["login", "mivo:login-start"],
  ["sessionSearchResults", "mivo:session-search-results"],
  ["liveState", "mivo:live-state"],
] as const)("%s uses %s", (name, channel) => {
  expect(channelOf(name)).toBe(channel);
});
