/*
 * Checks when lists of jobs reach other devices, with a fake transport in place of the relay. The
 * test sets `status` and calls `receive` by hand to play the connection, and `told` moves the
 * clock and counts what was sent. A list published while unconnected has to wait, give way to a
 * newer one, and go out once a welcome or presence frame arrives.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import type { RelayConnectionState } from "../../../common/remote/remoteStatus.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { testTurns } from "../../../testing/turnServices.ts";
import { makeFrame, type RelayFrame } from "./protocol/frames.ts";
import type { RelayTransportOptions } from "./relayTransport.ts";
import { createRemoteService } from "./remoteService.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("devices get the last list of jobs once they are there, also when it is empty by then", () => {
  const sent: RelayFrame[] = [];
  let status: RelayConnectionState["status"] = "connecting";
  // Does nothing until `makeTransport` puts the service's own handler here.
  let receive: RelayTransportOptions["onFrame"] = () => {};
  const remote = createRemoteService({
    services: testTurns({ home: temporaryFolder(), baseUrl: "" }).services,
    platform: "linux",
    // Sharing is off throughout, and the lists go out all the same.
    getConfig: () => ({
      relayUrl: "https://relay.test",
      managementToken: "t",
      deviceId: "d",
      deviceName: "",
      isSharing: false,
    }),
    liveAudio: {
      unavailableReason: () => "voice-off",
      busy: () => false,
      makeStt: vi.fn(),
      synthesize: async () => null,
    },
    saveAllowlist: vi.fn(),
    renewToken: async () => null,
    destinationClearsBar: () => false,
    onJobAnswer: () => false,
    onInvalidFrame: vi.fn(),
    onPresence: vi.fn(),
    onError: vi.fn(),
    makeTransport({ onFrame }) {
      receive = onFrame;
      return {
        send: (frame) => void sent.push(frame),
        // Reads the variable at each call, so a later change of `status` is seen by the service.
        connectionState: () => ({ status, error: null }),
        updateToken: vi.fn(),
        close: vi.fn(),
      };
    },
  });
  /** How many jobs each list had that was sent since the last look. */
  const told = () => {
    // Lists aren't sent at once, so the clock moves on before counting. `splice` empties `sent`,
    // which keeps each look apart from the last.
    vi.advanceTimersByTime(250);
    return sent.splice(0).map(({ jobs }) => (jobs as unknown[]).length);
  };
  const job = { id: "1", label: "Tests", kind: "agent", status: "running", origin: { surface: "chat" } };
  const jobs = [job] as JobRecord[];
  remote.sync();
  remote.publishJobs([]);
  // Two entries that must never be seen: the list of one job below replaces them before anyone is
  // there, so the welcome brings [1] and not [0, 2, 1].
  remote.publishJobs([...jobs, ...jobs]);
  expect(told()).toEqual([]);
  remote.publishJobs(jobs);
  status = "connected";
  receive(makeFrame("welcome", { peers: [] }));
  expect(told()).toEqual([1]);

  status = "error";
  remote.publishJobs([]);
  expect(told()).toEqual([]);
  status = "connected";
  receive(makeFrame("presence", { devices: [] }));
  // One list with no jobs in it, unlike the [] above, which means that nothing was sent. Devices
  // need it to clear the job they were told of before.
  expect(told()).toEqual([0]);
});
