/*
 * Runs routines from raw record to finished outcome against small registries of fake tools,
 * without a model or real commands. Records go through `normalizeRoutine` first, so the steps get
 * the ids and limits that stored ones have, and `runRoutine` or the tools made from the routines
 * then work on the result. The fake tools note what they were called with or answer with a chosen
 * result, which shows both what a run reports and which calls it held back.
 */
import { expect, test } from "vitest";
import type { Routine } from "../../../../common/routines/routine.ts";
import type { ToolDefinition, ToolResult } from "../../../../common/tools/toolDefinition.ts";
import { createToolRegistry } from "../../../tools/registry/toolRegistry.ts";
import { substituteParams } from "./placeholders.ts";
import { deriveRoutineCaution, type RoutineRegistry, routineToolFacts } from "./routineCaution.ts";
import { normalizeRoutine } from "./routineRecords.ts";
import { runRoutine } from "./routineRun.ts";
import { graduatedRoutineTools } from "./routineTools.ts";

/**
 * By default a harmless reader that answers with its `say` argument, so a test can see in the
 * output which value reached the tool. Fields passed in replace the defaults.
 */
const tool = (fields: Partial<ToolDefinition>): ToolDefinition => ({
  name: "look",
  effect: "read",
  tier: "safe",
  effects: [],
  description: "",
  parameters: {},
  run: ({ say = "seen" }) => ({ exitCode: 0, output: String(say) }),
  ...fields,
});

const registryOf = (...tools: ToolDefinition[]): RoutineRegistry => createToolRegistry(tools);

/**
 * Throws for a record that is refused, so that a mistake in a test's own data shows up here and
 * not as a puzzling outcome later.
 */
const routine = (fields: object): Routine => {
  const made = normalizeRoutine({ name: "it", ...fields });
  if (!made) throw new Error("That is no routine.");
  return made;
};

test.each([
  ["Morning  Report", "morning_report"],
  ["Re\u200bport", "report"],
  ["x", undefined],
  ["1st", undefined],
  [7, undefined],
])("a routine called %j is named %j", (name, expected) => {
  expect(normalizeRoutine({ name })?.name).toBe(expected);
});

test("only what can be true is kept of a record", () => {
  // The null and the step without a tool are dropped before ids are given, so the third entry
  // becomes `s1`. Two named steps and 30 copies make 32 usable ones, of which 24 are kept.
  const steps = [
    null,
    { tool: "" },
    { tool: "look", args: { path: "{{repo}}", deep: [{ at: "{{gone}}" }], limit: 3 }, note: " " },
    { id: "mine", tool: "look", args: [] },
    ...Array(30).fill({ tool: "look" }),
  ];
  // Two of these four remain: the second `repo` is a duplicate and "Bad" has a capital letter.
  const parameters = [
    { name: "repo", required: true, example: 4 },
    { name: "repo" },
    { name: "Bad" },
    { name: "text", example: "One\nTwo" },
  ];
  const given = { steps, parameters, graduated: true, cleanRuns: 2.9, check: { kind: "output_contains" } };
  // The tab and the carriage return become blanks, the blanks before the line break go, and five
  // line breaks shrink to three.
  const made = routine({ ...given, prose: "One \t\r\n\n\n\n\nTwo" });
  expect(made.steps.slice(0, 2)).toEqual([
    { id: "s1", tool: "look", args: { path: "{{repo}}", limit: 3 } },
    { id: "mine", tool: "look", args: {} },
  ]);
  expect(made).toMatchObject({
    parameters: [
      { name: "repo", description: "", required: true, example: 4 },
      { name: "text", description: "", required: false, example: "One\nTwo" },
    ],
    check: { kind: "steps_succeeded" },
    cleanRuns: 2,
    graduated: false,
    prose: "One\n\n\nTwo",
  });
  expect(made.steps).toHaveLength(24);
});

// A placeholder that stands alone keeps the number 3, while one within a text is written into it.
// Without a value, the first is undefined and the second leaves nothing behind. `constructor`
// exists on every plain object, but isn't one of its own properties and so counts as not given.
test.each([
  ["{{count}}", 3],
  ["n={{ count }}", "n=3"],
  ["{{missing}}", undefined],
  ["a{{missing}}b", "ab"],
  [{ deep: ["{{count}}", true] }, { deep: [3, true] }],
  ["{{constructor}}", undefined],
])("%j is filled in as %j", (value, expected) => {
  expect(substituteParams(value, { count: 3 })).toEqual(expected);
});

test("the caution is that of the tools, and names those that aren't there", () => {
  const facts = routineToolFacts(
    registryOf(
      tool({}),
      tool({ name: "send", effect: "network", tier: "prompt" }),
      tool({ name: "write", effect: "write", tier: "prompt" }),
    ),
  );
  const caution = (...tools: string[]) =>
    deriveRoutineCaution(routine({ steps: tools.map((tool) => ({ tool })) }), facts);
  // Writing outweighs the network in the effect, yet `reachesNetwork` still tells of the step that
  // sends.
  expect(caution("write", "send")).toEqual({
    tier: "prompt",
    effect: "write",
    reachesNetwork: true,
    missing: [],
  });
  // A tool that isn't known counts as danger, and is listed once although two steps call it.
  expect(caution("gone", "look", "gone")).toMatchObject({
    tier: "danger",
    effect: "danger",
    missing: ["gone"],
  });
  expect(caution()).toMatchObject({ tier: "prompt", effect: "read" });
});

/**
 * The exit code is 0 unless a case changes it, so that an `error` has to be noticed without help
 * from the code.
 */
const failing = (result: Partial<ToolResult>) =>
  tool({ name: "fails", run: () => ({ exitCode: 0, output: "", ...result }) });

test.each<[string, ToolDefinition, string]>([
  ["exits with a code", failing({ exitCode: 2 }), "exit 2"],
  ["says that it failed", failing({ error: true, output: "no disk" }), "no disk"],
  ["says nothing of its failure", failing({ error: true }), "tool reported an error"],
  ["was stopped", failing({ aborted: true, exitCode: null }), "aborted"],
  ["took too long", failing({ timedOut: true, exitCode: null }), "timed out"],
  [
    "throws",
    tool({
      name: "fails",
      run() {
        throw new Error("broken");
      },
    }),
    "broken",
  ],
])("a step whose tool %s ends the run", async (_, fails, error) => {
  // The last step would succeed if it were called; two outcomes instead of three show that the run
  // stopped before it.
  const steps = [{ tool: "look" }, { tool: "fails" }, { tool: "look" }];
  const outcome = await runRoutine(routine({ steps }), { registry: registryOf(tool({}), fails), ctx: {} });
  expect(outcome).toMatchObject({ ok: false, failedStep: "s2", check: { reason: "a step failed" } });
  expect(outcome.steps).toHaveLength(2);
  expect(outcome.steps[1]?.error).toBe(error);
});

test("a dry run calls nothing that changes something or shows a secret", async () => {
  const called: unknown[] = [];
  const run: ToolDefinition["run"] = ({ path }) => {
    called.push(path);
    return { exitCode: 0, output: `Of ${path}` };
  };
  // Both paths are judged "prompt", but just "keys" is sensitive: a stricter tier alone doesn't
  // keep a dry run from reading.
  const registry = registryOf(
    tool({ run, classify: ({ path }) => ({ tier: "prompt", sensitive: path === "keys" }) }),
    tool({ name: "write", effect: "write", run }),
  );
  const steps = ["notes", "keys"].map((path) => ({ tool: "look", args: { path } }));
  const plan = routine({
    steps: [...steps, { tool: "write", args: { path: "out" } }],
    check: { kind: "output_contains", value: "of NOTES" },
  });
  const outcome = await runRoutine(plan, { registry, ctx: {}, dryRun: true });
  expect(called).toEqual(["notes"]);
  // The run is `ok` although two of three steps were skipped: the one that ran gave "Of notes",
  // which contains "of NOTES" when case is ignored.
  expect(outcome).toMatchObject({ ok: true, output: "Of notes" });
  expect(outcome.steps[2]).toMatchObject({ skipped: true, output: "would call write (write)" });
  const writing = { registry, ctx: {}, dryRun: true };
  // With its single step skipped, nothing ran, and that doesn't pass as success.
  expect((await runRoutine(routine({ steps: [{ tool: "write" }] }), writing)).check).toMatchObject({
    passed: false,
    reason: "no step ran",
  });
});

test("no step begins once the run was stopped", async () => {
  const stop = new AbortController();
  // Stops the run from within the first step and still ends well. That step stays `ok`, and the
  // second fails before its tool is called.
  const run = () => {
    stop.abort();
    return { exitCode: 0, output: "" };
  };
  const plan = routine({ steps: [{ tool: "look" }, { tool: "look" }] });
  const outcome = await runRoutine(plan, {
    registry: registryOf(tool({ run })),
    ctx: { signal: stop.signal },
  });
  expect(outcome).toMatchObject({ failedStep: "s2", steps: [{ ok: true }, { ok: false, error: "aborted" }] });
});

test("a step may write in the folder that it was saved with, not in one that a parameter says", async () => {
  const named: unknown[] = [];
  const run: ToolDefinition["run"] = (_, context) => {
    named.push(context.named);
    return { exitCode: 0, output: "" };
  };
  // Once filled in, the first `cwd` is still equal to the saved one, so its folder is named. The
  // second was saved as `{{folder}}` and arrives as "/etc"; the two differ, and nothing is named
  // for it.
  const steps = ["/saved", "{{folder}}"].map((cwd) => ({ tool: "look", args: { cwd } }));
  const plan = routine({ parameters: [{ name: "folder" }], steps });
  await runRoutine(plan, { registry: registryOf(tool({ run })), ctx: {}, params: { folder: "/etc" } });
  expect(named).toEqual([["/saved"], []]);
});

test("without what it needs, a run never starts", async () => {
  // Both are required, but no step asks for `unused`, so the run complains of `path` alone. An
  // empty text counts as not given.
  const parameters = ["path", "unused"].map((name) => ({ name, required: true }));
  const plan = routine({ parameters, steps: [{ tool: "look", args: { say: "{{path}}" } }] });
  const run = (params: object) =>
    runRoutine(plan, { registry: registryOf(tool({})), ctx: {}, params: { ...params } });
  expect(await run({ path: "" })).toMatchObject({ steps: [], output: "missing required parameter(s): path" });
  expect(await run({ path: "here" })).toMatchObject({ ok: true, output: "here" });
});

test("a graduated routine is a tool that asks as its strongest step would, also within another", async () => {
  const graduated = { graduated: true, cleanRuns: 3 };
  // The numeric example matters: it turns the text "7" into the number 7, which `classify` below
  // compares strictly.
  const parameters = [{ name: "path", required: true, example: 1 }];
  const classify: ToolDefinition["classify"] = ({ say }, { cwd }) => ({
    tier: say === 7 ? "danger" : "safe",
    reason: `In ${cwd}`,
  });
  const inner = routine({
    ...graduated,
    name: "inner",
    parameters,
    steps: [{ tool: "look", args: { say: "{{path}}" } }],
  });
  const outer = routine({
    ...graduated,
    name: "outer",
    steps: [{ tool: "routine_inner", args: { path: "7" } }],
  });
  // Calls itself, so the tool it needs can't be there before it is made, and it is left out.
  const endless = routine({ ...graduated, name: "endless", steps: [{ tool: "routine_endless" }] });
  const lacking = routine({ ...graduated, name: "lacking", steps: [{ tool: "gone" }] });
  const young = routine({ name: "young", steps: [{ tool: "look" }] });
  const others = registryOf(tool({ classify }));
  // `outer` is given before the `inner` that it needs; the tools come in the order in which they
  // got ready.
  const tools = graduatedRoutineTools([outer, endless, lacking, young, inner], others);
  expect(tools.map(({ name }) => name)).toEqual(["routine_inner", "routine_outer"]);

  // Holds the routine tools without `look`. They still find it, as each keeps the registry it was
  // made with.
  const registry = createToolRegistry(tools);
  const assess = (name: string, args: object) => registry.assess(name, { ...args }, { cwd: "/work" });
  expect(assess("routine_inner", { path: "1" })).toMatchObject({ tier: "safe", reason: "In /work" });
  // The danger comes from two levels down: `outer` passes "7" to `inner`, which passes 7 to
  // `look`.
  expect(assess("routine_outer", {})).toMatchObject({ tier: "danger", decision: "ask" });
  expect(registry.describe("routine_outer")).toMatchObject({ curatable: true, effects: [] });
  // The output of `inner`, with its own verdict line, is the step output of `outer`, so the
  // verdicts are nested above the final 7.
  expect(await registry.get("routine_outer")?.run({}, {})).toMatchObject({
    exitCode: 0,
    output: expect.stringMatching(/^routine outer: ok \(every step succeeded\)\nroutine inner: ok .*\n7$/),
  });
});
