/*
 * Runs the routine-writing modules against made-up session logs, replies and observed runs, with
 * no model or agent behind them. Log rows go through traceDigest before draftRoutineFromTrace sees
 * them, and replies go in through author functions passed to createRoutineAuthor, so parsing,
 * checking and falling back run as they do in use. The parameter and patch tests share one routine
 * that has three clean runs and is graduated, which lets them show that a change takes both away.
 * No test alters that routine; each expects a new one back.
 */
import { expect, test } from "vitest";
import type { Routine, RoutineRunOutcome } from "../../../../common/routines/routine.ts";
import { traceDigest } from "../../../core/sessions/trace/traceDigest.ts";
import { normalizeRoutine } from "../plan/routineRecords.ts";
import { parseAuthorReply } from "./authorReplies.ts";
import { proposeParameters } from "./parameterProposals.ts";
import { createRoutineAuthor } from "./routineAuthor.ts";
import { patchCandidates, patchRoutineStep } from "./routinePatches.ts";
import { draftRoutineFromTrace } from "./traceDraft.ts";

/** A call of a session's log with its result. */
const call = (tool: string, args: unknown, { exitCode = 0, ...more } = {}, index = Math.random()) => [
  { type: "tool_call", tool, callId: `c${index}`, args, cwd: "/work", ...more },
  { type: "tool_result", tool, callId: `c${index}`, exitCode },
];

// The rows stand in the order of what is expected: three calls that are skipped, then six that
// become s1 to s6.
test("a session's calls become steps as far as they worked and the log kept them", () => {
  const rows = [
    call("delegate", {}),
    call("update_plan", { steps: [] }),
    call("read_file", { path: "a" }, { exitCode: 1 }),
    call("run_command", { command: "ls", cwd: "../work" }),
    call("read_file", { path: "/etc/hosts" }),
    call("post", { token: "[redacted]", text: "from [redacted:email]", to: "me" }),
    call("write_file", { path: "b", content: `${"x".repeat(200)}…[truncated]` }),
    call("write_file", { _truncated: true, preview: "" }),
    call("transform_image", { path: "/a.jpg", output: "b.jpg" }),
  ].flat();
  const { routine, notes } = draftRoutineFromTrace(traceDigest(rows), {
    name: "it",
    // Marks post as working at a service, so its step gets no cwd although the log has one.
    isElsewhere: (tool) => tool === "post",
  });
  // In s1 the folder of the log replaces the relative cwd among the arguments, which would
  // otherwise be resolved a second time. s2 needs none, as its path is absolute; s6 does, because
  // its output is relative even though its path is not.
  expect(routine?.steps).toEqual([
    { id: "s1", tool: "run_command", args: { command: "ls", cwd: "/work" } },
    { id: "s2", tool: "read_file", args: { path: "/etc/hosts" } },
    { id: "s3", tool: "post", args: { to: "me" } },
    { id: "s4", tool: "write_file", args: { path: "b", cwd: "/work" } },
    { id: "s5", tool: "write_file", args: { cwd: "/work" } },
    { id: "s6", tool: "transform_image", args: { path: "/a.jpg", output: "b.jpg", cwd: "/work" } },
  ]);
  // Skipped calls have no step to point to, hence the three undefined. s3 is named twice, once for
  // each redacted argument, while s4 lost one value and s5 all its arguments.
  expect(notes.map(({ step }) => step)).toEqual([undefined, undefined, undefined, "s3", "s3", "s4", "s5"]);
  // The 25th call finds 24 steps already there, leaves a single note and ends the loop, so the
  // other five add no notes of their own.
  const long = draftRoutineFromTrace(traceDigest(Array.from({ length: 30 }, () => call("look", {})).flat()), {
    name: "long",
  });
  expect(long.routine?.steps).toHaveLength(24);
  expect(long.notes).toEqual([{ message: "stopped at 24 steps; the rest of the session was not carried" }]);
});

const routine = normalizeRoutine({
  name: "it",
  steps: [{ tool: "look", args: { path: "a", limit: 5, Case: "x", all: true } }],
  cleanRuns: 3,
  graduated: true,
}) as Routine;

// A single run can't differ from itself, so it gives null. Case varies as well, but its capital
// keeps it from being a parameter name, and it stays a literal.
test("what differs between runs is asked for", () => {
  const run = (path: string, limit: number) => ({ s1: { path, limit, Case: path } });
  expect(proposeParameters(routine, [run("a", 5)])).toBeNull();
  const proposed = proposeParameters(routine, [run("a", 5), run("b", 5), run("a", 6)]);
  // The examples keep the type of the first value seen, here the number 5, while the description
  // quotes the values as text.
  expect(proposed?.parameters).toEqual([
    { name: "path", description: 'varied across runs ("a", "b")', required: true, example: "a" },
    { name: "limit", description: 'varied across runs ("5", "6")', required: true, example: 5 },
  ]);
  expect(proposed?.routine).toMatchObject({
    steps: [{ args: { path: "{{path}}", limit: "{{limit}}", Case: "x" } }],
    cleanRuns: 0,
    graduated: false,
  });
});

test("a step can be asked about or dropped, but not again in a way that was passed over", () => {
  // Without proposals there are just these two candidates, in this order.
  const [ask, drop] = patchCandidates(routine, "s1", { rejected: new Set() });
  expect(ask).toMatchObject({ label: "ask me for look's arguments" });
  const asked = patchRoutineStep(routine, "s1", ask ?? { step: null });
  // Others can neither be named as parameters nor typed in.
  expect(asked.steps[0]?.args).toEqual({ path: "{{path}}", limit: "{{limit}}", Case: "x", all: true });
  expect(asked).toMatchObject({
    parameters: [
      { name: "path", description: "supplied for look", required: true, example: "a" },
      { name: "limit", example: 5 },
    ],
    graduated: false,
  });
  // A null step takes the failed one out without putting anything in its place.
  expect(patchRoutineStep(routine, "s1", drop ?? { step: null }).steps).toEqual([]);
  // What was passed over is known by its label, not by its id.
  const rejected = new Set(["drop the look step"]);
  expect(patchCandidates(routine, "s1", { rejected }).map(({ id }) => id)).toEqual(["s1-parameterise"]);
});

// Text around the object is ignored, and a shell block ahead of the JSON one is not mistaken for
// it. The empty reply matters because authors return it when they fail; it has to read as null and
// not throw.
test.each([
  ['Sure:\n```json\n{"a": 1}\n```\nDone.', { a: 1 }],
  ['Sure: {"a": 1}, as you asked.', { a: 1 }],
  ['In place of\n```sh\nls\n```\nthis:\n```json\n{"a": 1}\n```', { a: 1 }],
  ["I can't.", null],
  ["", null],
])("the reply %j is read as %j", (reply, expected) => {
  expect(parseAuthorReply(reply)).toEqual(expected);
});

/**
 * Only list_dir can be run without knowing more than the request says: write_file requires a path,
 * and the other two have no place in a routine.
 */
const tools = [
  { name: "write_file", effect: "write" as const, parameters: { required: ["path"] } },
  { name: "list_dir", effect: "read" as const, parameters: {} },
  { name: "delegate" },
  { name: "update_plan" },
];

test("the next author is asked when one has nothing usable, and in the end a plan of one step is made", async () => {
  const reply = {
    name: "Look Up",
    steps: [{ tool: "delegate" }, { tool: "update_plan" }, { tool: "list_dir", args: { path: "/" } }],
  };
  const { draft } = createRoutineAuthor({
    frontier: () => Promise.reject(new Error("gone")),
    morvane: async () => JSON.stringify({ plan: reply }),
  });
  const request = { sentence: "Have a look!", tools };
  // toMatchObject still compares the length of arrays, so the single step shows that delegate and
  // update_plan were dropped.
  expect(await draft(request)).toMatchObject({
    routine: { name: "look_up", description: "Have a look!", steps: [{ tool: "list_dir" }] },
    source: "morvane",
    notes: [{ message: "frontier author was unavailable; trying the next author" }],
  });
  // A reference to another step's output makes the whole draft unusable, whereas other template
  // text in an argument is let through.
  const chained = (content: string) =>
    createRoutineAuthor({
      frontier: async () => JSON.stringify({ steps: [{ tool: "write_file", args: { content } }] }),
    }).draft(request);
  expect((await chained("{{ steps.s1.output }}")).source).toBe("fallback");
  expect((await chained("{{#each items}}")).source).toBe("frontier");
  // With no authors the loop has nothing to ask, and the plan comes from the sentence, the tools
  // and the folder alone.
  const alone = createRoutineAuthor({});
  expect(await alone.draft({ ...request, cwd: "/work" })).toMatchObject({
    source: "fallback",
    routine: { name: "have_a_look", steps: [{ tool: "list_dir", args: { path: "/work" } }] },
  });
  expect((await alone.draft({ ...request, tools: [] })).routine).toBeNull();
});

test("authors may only mend the failed step, in three ways and with tools that there are", async () => {
  // In turn: a foreign id and an unknown parameter, a label used before, a tool that doesn't
  // exist, a reference to a step's output, a label with control characters, and one patch more
  // than the three allowed.
  const patches = [
    { label: "a", step: { id: "other", tool: "list_dir", args: { path: "{{gone}}", all: true } } },
    { label: "a", step: null },
    { label: "b", step: { tool: "nope" } },
    { label: "b", step: { tool: "list_dir", args: { path: "{{steps.s1}}" } } },
    { label: "c\n\u0007", step: null },
    { label: "d", step: null },
    { label: "e", step: null },
  ];
  const { patch } = createRoutineAuthor({ morvane: async () => JSON.stringify({ patches }) });
  // The mended step takes over this id and cwd, whatever the reply says of the id.
  const step = { id: "s1", tool: "look", args: { path: "a", cwd: "/work" } };
  expect(await patch({ routine, step, outcome: {} as RoutineRunOutcome, tools })).toEqual([
    {
      id: "s1-author-1",
      label: "morvane: a",
      step: { id: "s1", tool: "list_dir", args: { all: true, cwd: "/work" } },
    },
    { id: "s1-author-2", label: "morvane: c", step: null },
    { id: "s1-author-3", label: "morvane: d", step: null },
  ]);
});
