/*
 * Checks what the executor replies when an answer to the same job arrives more than once.
 */
import { expect, test, vi } from "vitest";
import { makeFrame, type RelayFrame } from "../protocol/frames.ts";
import { createExecutor } from "./executor.ts";

test("an answer to a job that the relay brings twice was taken, and another device's came too late", async () => {
  const sent: RelayFrame[] = [];
  const executor = createExecutor({
    send: (frame) => void sent.push(frame),
    runSession: vi.fn(),
    allowRemote: () => true,
    onJobAnswer: vi.fn().mockReturnValueOnce(true).mockReturnValue(false),
    onInvalidFrame: vi.fn(),
  });
  // The callback takes only the first answer. The phone's second one still gets ok, because its
  // device, job and request were remembered; the tablet makes another key.
  for (const from of ["phone", "phone", "tablet"]) {
    executor.handle(
      makeFrame("jobs.answer", { from, jobId: "j", requestId: "r", answers: { Which: "This" } }),
    );
  }
  // Each reply waits for the callback's promise, so none is there yet.
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  expect(sent.map(({ to, ok }) => [to, ok])).toEqual([
    ["phone", true],
    ["phone", true],
    ["tablet", false],
  ]);
});
