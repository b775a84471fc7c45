/*
 * Runs the investigation as a model would call it within a turn, and checks what the model reads
 * back. The AWS side is answered by a small function, while the repository probes really run in a
 * test repository. Smaller tests then cover the parts alone: which folder needs the user's
 * consent, how ids and the limit are handled, and when a bracket counts as a citation.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { testRepository } from "../../../testing/programStandIn.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import { startTurnRuns, type TurnRuns } from "../../../testing/turnRuns.ts";
import { callPlace } from "../files/callFolder.ts";
import { createDiagnosticProbes } from "./diagnosticProbes.ts";
import { checkCitations } from "./evidence.ts";
import { createInvestigateTool } from "./investigate.ts";
import { planProbes } from "./probes.ts";

/**
 * Started afresh for each test, so the chats and results read by position belong to that test
 * only.
 */
let turns: TurnRuns;
beforeEach(async () => {
  turns = await startTurnRuns();
});
afterEach(() => turns.service.close());

const settings = { awsProfile: "dev", awsRegion: "us-west-2", settingsSources: {} };
/**
 * Only logs answers; any other service fails with AccessDenied, which gives one failed probe. No
 * executor is passed, so repository lines go to the default one.
 */
const probes = createDiagnosticProbes({
  settings: () => settings,
  readAws: async ([service]) =>
    service === "logs" ? { ok: true, value: { events: ["timeout"] } } : { ok: false, error: "AccessDenied" },
});
const aws = (id: string, ...argv: string[]) => ({ id, kind: "aws", argv });

test("an investigation in a turn: probes, evidence, and a conclusion whose citations are checked", async () => {
  const { root } = testRepository();
  // The model's answers are used in order: the first calls the tool, those passed in serve the
  // synthesis inside it, and "Done." ends the turn.
  const run = (...answers: Parameters<typeof turns.service.answer>) => {
    // The six looks cover each outcome. p4 is refused in planning, p2 fails, and p5 and p6 end
    // with exit code 1 because grep found nothing, which must still count as an answer.
    const looks = [
      { ...aws("p1", "logs", "filter-log-events", "--log-group-name", "/aws/x"), why: "errors" },
      aws("p2", "ecs", "list-tasks"),
      { id: "p3", kind: "repo", command: "git log --format=%s" },
      { id: "p4", kind: "repo", command: "git grep First" },
      { id: "p5", kind: "repo", command: "grep Nothing -r ." },
      { id: "p6", kind: "repo", command: "grep -c Nothing .git/HEAD" },
    ];
    turns.service.answer(
      callsTools(["investigate", { incident: "Checkout is down", probes: looks }]),
      ...answers,
      says("Done."),
    );
    return turns.run({ tools: [createInvestigateTool()], cwdHint: root, capabilities: { probes } });
  };
  // Cites one probe that answered, one that failed and one that was never given.
  await run(says('{"text":"It timed out [p1] after a deploy [p2][p9]."}'));
  // The first chat is the one that called the tool; the second is the synthesis.
  const [, inner] = turns.service.chats();
  expect(inner).toMatchObject({ model: "morvane-1" });
  // The messages are compared as JSON, so line breaks appear as a backslash and an n.
  expect(JSON.stringify(inner?.messages)).toContain(
    "Incident: Checkout is down\\n\\nProbe results:\\n\\n5 probe(s)",
  );
  const [told] = turns.results().map(String);
  // Run times differ from run to run, so they are blanked before the comparison.
  expect(told?.replace(/\(\d+ms\)/g, "(ms)")).toContain(
    [
      "It timed out [p1] after a deploy [p2][p9].",
      "⚠ The conclusion above cites probe(s) that do not exist: p9; cites probe(s) that FAILED, so those claims rest on nothing: p2.",
      "5 probe(s): 4 answered, 1 failed, 1 refused",
      "",
      "[p1] aws logs filter-log-events — errors (ms)",
      "    {",
      '      "events": [',
      '        "timeout"',
      "      ]",
      "    }",
      "",
      "[p2] aws ecs list-tasks (ms)",
      "    FAILED — AccessDenied",
      "",
      "[p3] git log --format=%s (ms)",
      "    First",
      "",
      "[p5] grep Nothing -r . (ms)",
      "    (no rows)",
      "",
      "[p6] grep -c Nothing .git/HEAD (ms)",
      "    0",
      "",
      "Refused (not run, so not evidence either way):",
      "    [p4] not a read: `git grep First`",
    ].join("\n"),
  );
  expect(turns.events("tool_call")[0]).not.toHaveProperty("outsideRoot");
  // Five and not six, since the refused p4 is never run.
  expect(turns.events("tool_status").map(({ text }) => text)).toContain("Running 5 probes…");

  // Plain prose is no sound answer for the synthesis. The evidence must still come through, with a
  // warning in place of the conclusion.
  await run(says("I can't tell."));
  expect(turns.results().at(-1)).toContain(
    "⚠ the model-backed synthesis was rejected, so only the probe evidence is shown.\n5 probe(s)",
  );
});

test("probes look into another folder only when the user says so", () => {
  const { classify } = createInvestigateTool();
  // Without a cwd the call stays in the working folder; with /srv it leaves /work, so the user is
  // asked.
  expect(classify?.({}, callPlace({}, "/work"))).toBe("safe");
  expect(classify?.({ cwd: "/srv" }, callPlace({ cwd: "/srv" }, "/work"))).toMatchObject({ tier: "prompt" });
});

test("probes are told apart by their ids, and there is a limit", () => {
  const look = { kind: "aws", argv: ["sts", "get-caller-identity"] };
  // Gives 33 entries. The third takes the id p1 again and is refused; the 30 after it are named by
  // position, p4 to p33. With p1 and p2 planned, 22 more fit under the limit of 24, which leaves 8
  // over it.
  const { probes: planned, refused } = planProbes([
    look,
    look,
    { ...look, id: "p1" },
    ...Array(30).fill(look),
  ]);
  expect(planned.slice(0, 3).map(({ id }) => id)).toEqual(["p1", "p2", "p4"]);
  expect(planned).toHaveLength(24);
  expect(refused.map(({ reason }) => reason.split(" ")[0])).toEqual(["duplicate", ...Array(8).fill("over")]);
  // An entry without an id is named by its place even when it is refused, so the model can tell
  // which one is meant.
  expect(planProbes([{ kind: "ssh" }]).refused).toEqual([
    { id: "p1", reason: 'unknown probe kind ssh — use "aws" or "repo"' },
  ]);
});

test("what an answer itself says in brackets is no citation", () => {
  // The output itself holds [error], so a conclusion may quote that without being blamed for an
  // invented probe.
  const result = {
    id: "p1",
    why: "",
    kind: "repo" as const,
    command: "",
    ok: true,
    output: "[error] x",
    error: "",
    ms: 1,
  };
  const cited = (text: string) => checkCitations(text, [result]);
  expect(cited("It says [error] [p1].")).toMatchObject({ supported: ["p1"], invented: [], uncited: false });
  // Quoting is still not citing: without [p1] nothing backs the sentence.
  expect(cited("It says [error].").uncited).toBe(true);
});
