/*
 * Checks the channels of all that the main process handles or hears, also of what the `mivo`
 * object doesn't offer. Both lists are searched for repeats together, and five names are held
 * against fixed channels.
 */
import { expect, test } from "vitest";
import {
  channelOf,
  type HandledName,
  type HeardName,
  hiddenRequests,
  pageMessages,
  pageRequests,
  testMessages,
} from "./pageChannels.ts";

const handled = Object.keys({ ...pageRequests, ...hiddenRequests }) as HandledName[];
const heard = Object.keys({ ...pageMessages, ...testMessages }) as HeardName[];

test("every operation has a channel of its own, but for the one that both reads and sets the approval mode", () => {
  const channels = [...handled, ...heard].map(channelOf);
  // `sessionApproval` gets this channel from its name and `setSessionApproval` states it, so it
  // turns up once as a repeat.
  expect(channels.filter((channel, at) => channels.indexOf(channel) !== at)).toEqual([
    "mivo:session-approval",
  ]);
});

test.each([
  ["followUpSession", "mivo:follow-up-session"],
  ["login", "mivo:login-start"],
  ["hookApprovals", "mivo:hook-approvals"],
  ["sessionSearchResults", "mivo:session-search-results"],
  ["liveState", "mivo:live-state"],
] as const)("%s uses %s", (name, channel) => {
  expect(channelOf(name)).toBe(channel);
});
