/*
 * Drives whole conversations on a fake clock, with speech and tasks in the hands of the test. The
 * helper records what is spoken and keeps a handle on each started task, so a test decides when a
 * task ends and then looks at what was said. Speaking is asynchronous, so pending promises must be
 * flushed before such a look. Some tests replace the speech with promises of their own, to act
 * while something is still being said.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { classifyUtterance } from "./classifyUtterance.ts";
import type { SpokenJob } from "./jobAnnouncement.ts";
import { createLive, type LiveOptions } from "./live.ts";
import type { SpeechItem } from "./speechQueue.ts";

beforeEach(() => {
  vi.useFakeTimers();
  // Vitest runs a returned function after the test, so the fake clock doesn't leak into the next
  // one.
  return () => vi.useRealTimers();
});

/** A conversation whose tasks end when the test says so, and whose speech is heard at once. */
function converse(options: Partial<LiveOptions> = {}) {
  const spoken: string[] = [];
  const tasks: { text: string; context: string; end(answer: string): void; fail(): void }[] = [];
  const live = createLive({
    async speak({ text }: SpeechItem) {
      spoken.push(text);
      // The time at which the text had been heard. An approval is measured against it.
      return Date.now();
    },
    startTask(text, { context }) {
      // Stands for a task that can't even be started, as opposed to one that fails later.
      if (text === "broken") throw new Error("No session");
      const done = new Promise<{ text: string }>((resolve, reject) => {
        tasks.push({
          text,
          context,
          end: (answer) => resolve({ text: answer }),
          fail: () => reject(new Error()),
        });
      });
      // The promise's callback has already run and pushed the task, so the first id is task-1. A
      // “broken” task throws before that and uses up no number.
      return { id: `task-${tasks.length}`, done, recordClaim: () => {} };
    },
    ...options,
  });
  live.start();
  return {
    live,
    tasks,
    /** What was said since the last look. */
    async heard() {
      // Advancing by nothing still lets pending promises and due timers run.
      await vi.advanceTimersByTimeAsync(0);
      return spoken.splice(0);
    },
  };
}

test.each([
  ["Stop.", { kind: "control", action: "stop" }],
  ["stop please", { kind: "task" }],
  ["Cancel that task", { kind: "correction", correction: "cancellation", prompt: "" }],
  [
    "Replace that with, List my files!",
    { kind: "correction", correction: "replacement", prompt: "list my files" },
  ],
  ["also add: ", { kind: "task" }],
])("“%s” is understood", (said, expected) => {
  expect(classifyUtterance(said)).toEqual(expected);
});

// With an approval open, a correction is merely an unclear answer, while a command stays a
// command.
test.each([
  ["“Yes.”", { kind: "verdict", verdict: "run" }],
  ["replace that with x", { kind: "verdict", verdict: null }],
  ["never mind", { kind: "control", action: "stop" }],
])("“%s” is understood as an answer", (said, expected) => {
  expect(classifyUtterance(said, { pendingApproval: true })).toEqual(expected);
});

test("tasks run one after the other, and each knows what was said before", async () => {
  const { live, tasks, heard } = converse();
  live.handleUtterance("What time is it?");
  live.handleUtterance("broken");
  live.handleUtterance("And in Rome?");
  // The first task runs at once and the other two wait, the broken one included: it fails only
  // when its turn comes.
  expect(live.state()).toMatchObject({ runningTaskId: "task-1", queuedUtterances: 2 });
  tasks[0]?.end("It is **noon**.");
  expect(await heard()).toEqual(["Live is on. I'm listening.", "It is noon.", "I couldn't start that task."]);
  // The broken task left no entry, so the question about Rome is the second one here. Its context
  // holds the answer as it was spoken, without the asterisks.
  expect(tasks[1]).toMatchObject({
    text: "And in Rome?",
    context: expect.stringContaining("mivo: It is noon."),
  });
  tasks[1]?.fail();
  // Handled at once, while the failure is noticed only when promises run, so the repetition comes
  // first. It gives the last answer, not the later notice about the broken task.
  live.handleUtterance("repeat");
  expect(await heard()).toEqual(["It is noon.", "That task failed before it could report a result."]);
});

test("a replaced task is stopped, its answer is dropped, and the new one follows", async () => {
  const requestStop = vi.fn();
  const { live, tasks, heard } = converse({ requestStop });
  live.handleUtterance("Delete my files");
  live.handleUtterance("Replace that with list my files");
  // The stop is requested right away, while the replaced task is still unfinished.
  expect(requestStop).toHaveBeenCalledOnce();
  tasks[0]?.end("Deleted.");
  await heard();
  tasks[1]?.end("Two files.");
  expect(await heard()).toEqual(["Two files."]);
});

test("an approval counts only when it was begun after its question had been heard", async () => {
  const played: ((knownAt: number | null) => void)[] = [];
  const { live, heard } = converse({ speak: () => new Promise((resolve) => played.push(resolve)) });
  // Flushes first, so that the next speech has begun and left its resolver, then ends the oldest
  // one and lets the conversation react. Null means that nobody knows when it was heard.
  const play = async (knownAt: number | null = Date.now()) => {
    await heard();
    played.shift()?.(knownAt);
    await heard();
  };
  // Ends the greeting, which comes before any question.
  await play();
  const first = live.handleApprovalRequest("delete x");
  const second = live.handleApprovalRequest("delete y");
  const third = live.handleApprovalRequest("delete z");
  const question = (what: string) => `Mivo wants to: delete ${what}. Approve, deny, or report?`;
  // The first question hasn't been heard to its end, so this approves nothing.
  live.handleUtterance("yes");
  expect(live.state().approvalQuestion).toBe(question("x"));
  // The clock stands still, so the next “yes” comes in the very millisecond in which the question
  // was heard, and that is late enough.
  await play();
  live.handleUtterance("yes");
  expect(await first).toBe("run");

  // Said in the same breath, and recognised only after the next question.
  const before = Date.now();
  vi.advanceTimersByTime(3000);
  await play();
  // Begun 3000 ms before the second question had been heard, so it can't be meant for it. The same
  // words without an earlier start are accepted below.
  live.handleUtterance("go ahead", before);
  expect(live.state().approvalQuestion).toBe(question("y"));
  live.handleUtterance("go ahead");
  expect(await second).toBe("run");

  // Without a known time no approval can be shown to have come after the question, so “go ahead”
  // leaves it open.
  await play(null);
  live.handleUtterance("go ahead");
  expect(live.state().approvalQuestion).toBe(question("z"));
  // Ending the conversation denies what is still open, so that no caller waits forever.
  live.end();
  expect(await third).toBe("deny");
});

test("what may be cut off never runs anything, and still holds back", async () => {
  const requestStop = vi.fn();
  const { live, tasks } = converse({ requestStop });
  live.handleRemnant("delete the photos");
  expect(tasks).toEqual([]);
  const asked = live.handleApprovalRequest("delete x");
  // Lets the question be heard first. Otherwise “do it” could be turned down merely for coming too
  // early.
  await vi.advanceTimersByTimeAsync(0);
  // This could be the rest of “don't do it”, so a remnant can't approve, whereas the “no” below
  // does deny.
  live.handleRemnant("do it");
  expect(live.state().pendingApproval).toBe(true);
  live.handleRemnant("no");
  expect(await asked).toBe("deny");
  live.handleRemnant("stop");
  expect(requestStop).toHaveBeenCalledOnce();
});

test("a stopped task asks nothing more, and what it asked needs no answer", async () => {
  const { live, tasks } = converse();
  const task = new AbortController();
  const asked = live.handleApprovalRequest("delete x", task.signal);
  task.abort();
  expect(await asked).toBe("deny");
  // With a signal that is already aborted, the answer is no without a question.
  expect(await live.handleApprovalRequest("delete y", task.signal)).toBe("deny");
  // Starts a task, which shows that the abandoned question no longer takes what is said for an
  // answer.
  live.handleUtterance("Read my mail");
  expect(tasks).toHaveLength(1);
});

test("without a clear answer nothing runs", async () => {
  const { live, heard } = converse({ approvalTimeoutMs: 60_000 });
  const unclear = live.handleApprovalRequest("Push");
  live.handleUtterance("what?");
  // The first unclear answer gets the question repeated, and the second one denies.
  live.handleUtterance("hm");
  expect(await unclear).toBe("deny");
  // Without a description the question speaks of “run that”.
  const late = live.handleApprovalRequest("");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await late).toBe("deny");
  // The greeting is cut off.
  expect((await heard()).slice(1)).toEqual([
    "Mivo wants to: Push. Approve, deny, or report?",
    "Sorry, I didn't catch that. Mivo wants to: Push. Approve, deny, or report?",
    "I didn't get a clear answer, so I didn't push.",
    "Mivo wants to: run that. Approve, deny, or report?",
    "I didn't hear back, so I didn't run that.",
  ]);
});

test("a pause hears nothing but its end, and a long silence ends the conversation", async () => {
  const onEnd = vi.fn();
  const { live, tasks, heard } = converse({ onEnd, idleTimeoutMs: 60_000, idleGraceMs: 60_000 });
  live.handleUtterance("pause");
  live.handleUtterance("Delete my files");
  expect(tasks).toEqual([]);
  live.handleUtterance("resume");
  // The timeout and the grace add up to 120,000 ms, so one millisecond before that the
  // conversation must still be on.
  await vi.advanceTimersByTimeAsync(119_999);
  expect(onEnd).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(onEnd).toHaveBeenCalledOnce();
  expect((await heard()).at(-1)).toBe("Ending Live. Goodbye.");
  expect(live.state()).toMatchObject({ active: false, listening: false });
});

test("news of jobs are told once, after replies, and not any more once the user speaks", async () => {
  const finish: (() => void)[] = [];
  const said: string[] = [];
  const { live } = converse({
    speak({ text }) {
      said.push(text);
      // Holds each speech open until the test finishes it, so the greeting is still playing while
      // all the news below arrive.
      return new Promise((resolve) => finish.push(() => resolve(null)));
    },
  });
  const job = { id: "1", label: "Tests", kind: "agent", status: "done", resultText: "All pass" } as SpokenJob;
  live.announceJob(job);
  live.announceJob(job);
  // Drops the news of the first job, which was still waiting behind the greeting. The reply then
  // goes ahead of the news that follow.
  live.handleUtterance("repeat");
  live.announceJob({ ...job, id: "2" }, "chat");
  live.announceJob({ ...job, id: "3", kind: "watch", status: "expired", resultText: "" });
  // An expired job that isn't a watch has nothing to tell, so it is missing below.
  live.announceJob({ ...job, id: "4", status: "expired" });
  // More rounds than there are speeches; a round without one does nothing.
  for (let count = 0; count < 6; count++) {
    finish.shift()?.();
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(said.slice(1)).toEqual([
    "I haven't said anything yet.",
    "From your desktop chat: the Tests agent finished: All pass.",
    "I stopped watching Tests; the deadline passed before it was met.",
  ]);
});
