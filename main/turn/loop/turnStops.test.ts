/*
 * Runs whole turns against a scripted model service and aborts them at different moments: while
 * the model answers, inside a tool, between calls, during an approval and during a summary.
 * Answers are queued before a turn starts and are used up in order, so the position of a request
 * in `chats()` tells which answer it got. The second group shrinks the context window and fills
 * the history first, to see what is summarised or cut. `turns` is replaced before each test, so
 * neither messages nor requests carry over.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import { startTurnRuns, type TurnRuns, testTool } from "../../../testing/turnRuns.ts";
import { setContextWindow } from "../../core/model/contextWindow.ts";
import type { ApprovalDecider } from "../state/turnRequest.ts";

let turns: TurnRuns;
beforeEach(async () => {
  turns = await startTurnRuns();
});
afterEach(() => turns.service.close());

/**
 * Waits until exactly one request has arrived, so it serves only for the first request of a test.
 */
const modelIsAsked = () => vi.waitFor(() => expect(turns.service.chats()).toHaveLength(1));

describe("a stop", () => {
  const stopped = { text: "Stopped at your request.", stopped: true };

  it("ends the turn while the model answers", async () => {
    const controller = new AbortController();
    // The delay keeps the answer pending until the abort; "Too late." would show up as the text if
    // the stop didn't cut the wait short.
    turns.service.answer({ ...says("Too late."), delayMs: 5000 });
    const turn = turns.run({ signal: controller.signal });
    // Without this wait the abort could come before the request is sent, and the test would cover
    // a different stop.
    await modelIsAsked();
    controller.abort();
    expect(await turn).toMatchObject(stopped);
    expect(turns.events("assistant_done")[0]).toMatchObject({ stopped: true });
  });

  // The hanging tool is reached in two ways: called by the model itself, or through `callPeer`
  // from within `brief`.
  it.each(["hang", "brief"])("leaves a read behind that hangs, called by %s", async (called) => {
    const controller = new AbortController();
    const brief = testTool("brief", {
      effect: "network",
      async run(_, { callPeer }) {
        return { exitCode: 0, output: JSON.stringify(await callPeer?.("hang")) };
      },
    });
    const hang = testTool("hang", {
      // The promise never settles, so the turn can only end by no longer waiting for it.
      run() {
        controller.abort();
        return new Promise(() => {});
      },
    });
    turns.service.answer(callsTools([called, {}]));
    expect(await turns.run({ tools: [hang, brief], signal: controller.signal })).toMatchObject(stopped);
  });

  it("ends it between calls, and the next request has an answer to each call", async () => {
    const controller = new AbortController();
    const act = testTool("act", {
      effects: ["filesystem"],
      // Aborts but still returns normally, so the first call keeps its result and the stop takes
      // effect before the second.
      run() {
        controller.abort();
        return { exitCode: 0, output: "did it" };
      },
    });
    turns.service.answer(
      callsTools(["act", { n: 1 }], ["act", { n: 2 }], ["act", { n: 3 }]),
      says("Going on."),
    );
    expect(await turns.run({ tools: [act], signal: controller.signal })).toMatchObject(stopped);
    expect(turns.results()).toHaveLength(1);

    // Runs without the aborted signal, on the same messages, and takes the second queued answer.
    await turns.run({ tools: [act], prompt: "continue" });
    const sent = turns.service.chats()[1]?.messages ?? [];
    const calls = sent.flatMap(({ tool_calls = [] }) => tool_calls.map(({ id }) => id));
    const answers = sent.filter(({ role }) => role === "tool");
    // Compares ids in order: three calls need three answers. The first is the real result, the
    // other two are filled in as cancelled.
    expect(answers.map(({ tool_call_id }) => tool_call_id)).toEqual(calls);
    expect(answers.slice(1).map(({ content }) => content)).toEqual([
      "[cancelled by user]",
      "[cancelled by user]",
    ]);
  });

  // The last column counts model requests: one when the model made the call, none when the prompt
  // is itself the call.
  it.each([
    ["of the model", "Do it.", 1],
    ["of a prompt that is only a tool", "@tool:act", 0],
  ])("ends it while a person is asked about a call %s", async (_, prompt, requests) => {
    const controller = new AbortController();
    // Aborts and then denies, so the stop has to win over an ordinary refusal, after which the
    // turn could go on.
    const decide: ApprovalDecider = ({ traceApprovalRequested }) => {
      traceApprovalRequested();
      controller.abort();
      return "deny";
    };
    turns.service.answer(callsTools(["act", {}]));
    const { signal } = controller;
    expect(await turns.run({ prompt, tools: [testTool("act")], rules: { decide }, signal })).toMatchObject(
      stopped,
    );
    expect(turns.service.chats()).toHaveLength(requests);
  });

  it("reaches a tool that runs", async () => {
    const controller = new AbortController();
    const sleep = testTool("sleep", {
      run: (_, { signal }) =>
        new Promise((done) => {
          // The listener has to be added before the abort, which fires its event at once; the
          // other way round the promise would never settle.
          signal?.addEventListener("abort", () => done({ exitCode: null, aborted: true, output: "" }));
          controller.abort();
        }),
    });
    turns.service.answer(callsTools(["sleep", {}]));
    expect(await turns.run({ tools: [sleep], signal: controller.signal })).toMatchObject(stopped);
  });
});

describe("a long conversation", () => {
  const small = (contextWindow: number) =>
    setContextWindow({ model: "m", contextWindow, source: "server", fetchedAt: null });
  // The window is set outside `turns`, so it has to be put back by hand or it would leak into
  // later tests.
  afterEach(() => small(131_072));

  // Runs after the outer hook, which has to have created `turns`. The twelve pairs make 24
  // messages of a little over 1200 characters, about 29,000 in all.
  beforeEach(() => {
    small(8000);
    for (let turn = 0; turn < 12; turn++) {
      turns.messages.push(
        { role: "user", content: `question ${turn} ${"x".repeat(1200)}` },
        { role: "assistant", content: `answer ${turn} ${"y".repeat(1200)}` },
      );
    }
  });

  // The first request here is the one for the summary, so the abort hits that and not the answer
  // to the prompt.
  it("can be stopped while it is summarised, and keeps the new message", async () => {
    const controller = new AbortController();
    turns.service.answer({ ...says("Too late."), delayMs: 5000 });
    const turn = turns.run({ signal: controller.signal });
    await modelIsAsked();
    controller.abort();
    expect(await turn).toMatchObject({ text: "Stopped at your request.", stopped: true });
    expect(turns.messages.slice(-2)).toEqual([
      { role: "user", content: [{ type: "text", text: "Do it." }] },
      { role: "assistant", content: "Stopped at your request." },
    ]);
  });

  it("has its oldest turns summarised before the model is asked", async () => {
    // The first answer is used for the summary, the second for the turn itself.
    turns.service.answer(says("They talked about letters."), says("Still here."));
    expect((await turns.run({})).text).toBe("Still here.");
    expect(turns.events("context_status").map(({ action }) => action)).toEqual(["compacting", "compacted"]);
    const sent = JSON.stringify(turns.service.chats()[1]?.messages);
    // The summary is sent as quoted lines, hence the bar. The oldest question is gone from the
    // request, the latest is still there word for word.
    expect(sent).toContain("| They talked about letters.");
    expect(sent).not.toContain("question 0 ");
    expect(sent).toContain("question 11 ");
  });

  // The question stands after 60,000 filler characters, so it reaches the model only if the cut is
  // made before the end.
  it("has the end of a message that is too long read, and the user told of it", async () => {
    const { text } = await turns.run({ prompt: `${"x".repeat(60_000)}\n\nWhat is this?` });
    expect(text).toMatch(/^Done\.\n\nYour message was too long for the model/);
    expect(JSON.stringify(turns.service.chats().at(-1)?.messages)).toContain("What is this?");
  });
});
