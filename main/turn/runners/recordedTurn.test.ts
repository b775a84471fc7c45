/*
 * Runs recordedTurn with stubbed turns and checks the outcome in all the places where it is kept:
 * the returned end, the remembered episode, the session's rows and its unread mark. No model is
 * asked, as each case brings its own result or error.
 */
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { episodeMemory, testTurns } from "../../../testing/turnServices.ts";
import type { TurnResult } from "../state/turnRequest.ts";
import { recordedTurn } from "./recordedTurn.ts";
import { askSignature } from "./turnRecall.ts";

const fails = () => {
  throw new Error("No disk.");
};

// Each case gives a name, the stubbed turn, the expected outcome, and what else differs. Left out,
// rows means that no row is added and unread that the mark isn't set, as for stopped turns.
test.each<[string, () => TurnResult, string, { isStopped?: true; rows?: object[]; unread?: true }]>([
  ["was answered", () => ({ text: "Done." }), "completed", { unread: true }],
  ["broke off", () => ({ text: "I wi", incomplete: true }), "error", { unread: true }],
  ["ran into a limit", () => ({ text: "", truncated: true }), "stopped", {}],
  ["failed", fails, "error", { rows: [{ type: "error", text: "No disk." }], unread: true }],
  [
    "failed as it was stopped",
    fails,
    "stopped",
    { isStopped: true, rows: [{ type: "assistant_done", stopped: true }] },
  ],
])("a turn that %s is remembered so", async (_, run, outcome, { isStopped, rows = [], unread }) => {
  const { episodes, memory } = episodeMemory();
  const { services, events } = testTurns({ home: temporaryFolder(), baseUrl: "", memory });
  const context = services.baseContext();
  const sessionId = services.createSession({ context });
  // The stop is there from the start: the signal is already aborted when the stub throws.
  const end = await recordedTurn(services, "hook", {
    sessionId,
    signal: isStopped ? AbortSignal.abort() : new AbortController().signal,
    append: (row) => services.appendEvent(sessionId, row),
    run: async () => run(),
    episode: () => ({ signature: askSignature(services, context, ""), context }),
  });
  expect(end.outcome).toBe(outcome);
  expect(episodes).toMatchObject([{ outcome }]);
  // The first row is left out, as no case lists it. The arrays must be equally long, so an extra
  // row fails too.
  expect(events(sessionId).slice(1)).toMatchObject(rows);
  expect(services.sessions.metadata(sessionId).unread).toBe(unread);
});
