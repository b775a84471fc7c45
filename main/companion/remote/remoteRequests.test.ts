/*
 * Runs the same remote request twice against a model service that answers first and refuses then,
 * and compares three records of it: the events stored here, those sent to the asking device, and
 * the remembered episodes. A failure has to be stored and remembered here, yet reach the other
 * device only as the rejected promise.
 */
import { expect, onTestFinished, test } from "vitest";
import type { UnknownRecord } from "../../../common/records.ts";
import { says, startModelService } from "../../../testing/services/modelService.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { episodeMemory, testTurns } from "../../../testing/turnServices.ts";
import { createRemoteRequests } from "./remoteRequests.ts";

test("what another device asks for is remembered, and its failure told there by the end alone", async () => {
  const service = await startModelService();
  onTestFinished(() => service.close());
  const { episodes, memory } = episodeMemory();
  const { services, events } = testTurns({ home: temporaryFolder(), baseUrl: service.baseUrl, memory });
  const requests = createRemoteRequests({
    services,
    saveAllowlist: () => {},
    remoteTag: (from) => ({ role: "executor", peer: "phone", from }),
    onChange: () => {},
  });
  const sent: UnknownRecord[] = [];
  let id = "";
  const ask = () =>
    requests.runRemoteRequest({
      t: "session.start",
      sid: "s",
      from: "phone",
      request: { model: "morvane-1", messages: [{ role: "user", content: "Say hello." }] },
      context: {},
      live: null,
      thread: null,
      prompt: "Say hello.",
      screenshotDataUrl: null,
      signal: new AbortController().signal,
      // With `thread` null each request opens a session of its own, so after both runs this is the
      // id of the failed one.
      onThread: (thread) => (id = thread),
      onEvent: (event) => sent.push(event),
      requestApproval: async () => ({ verdict: "deny", always: false }),
    });
  // Answers are used up in order: the first request gets the greeting, the second the 401.
  service.answer(says("Hello."), { status: 401, text: "Unauthorized" });
  expect(await ask()).toMatchObject({ text: "Hello." });
  await expect(ask()).rejects.toThrow("401");
  expect(events(id, "error")).toMatchObject([{ remote: { peer: "phone" } }]);
  expect(sent.map(({ type }) => type)).not.toContain("error");
  const origin = { surface: "remote" };
  // Only the named fields are compared; the origin also holds a session id, which differs between
  // the two.
  expect(episodes).toMatchObject([
    { outcome: "completed", origin },
    { outcome: "error", origin },
  ]);
});
