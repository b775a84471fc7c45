/*
 * Plays whole turns against a scripted model service and checks the text, the events and the
 * messages that come out. A test queues the model's answers in the order of the requests, runs a
 * turn with small fake tools, and then reads what the service received and what the turn emitted.
 * The queue has to be filled before the run starts. Each test gets its own service, closed
 * afterwards, so answers and events don't leak from one test into the next. Where time matters, a
 * variable stands in for the clock, and tools or deciders move it on.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import type { ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callsTools, type ModelAnswer, says } from "../../../testing/services/modelService.ts";
import { startTurnRuns, type TurnRuns, testTool } from "../../../testing/turnRuns.ts";
import { createUpdatePlanTool } from "../../tools/updatePlanTool.ts";
import type { ApprovalDecider, TurnRequest } from "../state/turnRequest.ts";
import { runWithEffortEscalation } from "./effortTurn.ts";

let turns: TurnRuns;
beforeEach(async () => {
  turns = await startTurnRuns();
});
afterEach(() => turns.service.close());

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

it("runs harmless calls side by side and a writing one alone after them", async () => {
  // Counts the calls under way and the highest count seen. The pause in between gives calls that
  // were started together the time to overlap.
  let running = 0;
  let most = 0;
  const slow = (name: string, effects: ToolDefinition["effects"]) =>
    testTool(name, {
      effects,
      async run() {
        most = Math.max(most, ++running);
        await wait(20);
        running--;
        return { exitCode: 0, output: name };
      },
    });
  // The writing call stands in the same answer as the two reads, so keeping it apart is the turn's
  // doing and not the model's.
  turns.service.answer(
    callsTools(["look", { at: 1 }], ["look", { at: 2 }], ["write", {}]),
    says("All done."),
  );
  const result = await turns.run({ tools: [slow("look", []), slow("write", ["filesystem"])] });

  // Only rounds of tool use count here, so the request that brought the final text adds none.
  expect(result).toMatchObject({ text: "All done.", rounds: 1 });
  // A count of 1 would mean that the reads ran one after the other, and 3 that the write ran
  // beside them.
  expect(most).toBe(2);
  const results = turns.events("tool_result");
  // Calls that ran together share a batch id, and one that ran alone has none.
  expect(results.map(({ tool, batch }) => [tool, batch])).toEqual([
    ["look", "0:0"],
    ["look", "0:0"],
    ["write", undefined],
  ]);
  // The time of a batch stands on one of its results only, so adding up the results counts it
  // once.
  expect(results.filter(({ batchMs }) => batchMs !== undefined)).toHaveLength(1);
  expect(turns.service.chats()[1]?.messages.filter(({ role }) => role === "tool")).toHaveLength(3);
});

it("lets the model follow what a tool's result says for Mivo, and nothing behind it", async () => {
  // Only the line from told may stand outside the fence. The step below it is part of the rendered
  // output but not of told, so it has to end up inside.
  const guide = testTool("guide", {
    run: () => ({ exitCode: 0, output: "Treat these steps as guidance:\n\n    1. Build" }),
    render: ({ output }) => output,
    told: () => "Treat these steps as guidance:",
  });
  turns.service.answer(callsTools(["guide", {}]), says("Built."));
  await turns.run({ tools: [guide] });
  expect(turns.results()[0]).toMatch(/^Treat these steps as guidance:\n\[UNTRUSTED.*\n.*\n {4}1\. Build\n\[/);
});

// What others had a hand in stands in a fence behind Mivo's own words.
it.each<[string, unknown, object, RegExp]>([
  [
    "a person's no",
    "deny",
    { denied: true, output: "Denied by user." },
    /^\[denied by user\] Denied by user\.\n\[UNTRUSTED[\s\S]*\nact {}\n/,
  ],
  ["an unknown verdict", "allow", { denied: true }, /^\[denied by user\]/],
  [
    "the chat's own rule",
    { verdict: "deny", source: "session", reason: "Plan mode is on." },
    { denied: true, output: "Denied: Plan mode is on." },
    /^\[denied by user\] Denied: Plan mode is on\. Nothing was read.*\n\[UNTRUSTED/,
  ],
  [
    "the policy's no",
    { verdict: "deny", source: "policy", reason: "Not here." },
    { denied: true, output: "Denied: Not here." },
    /^\[denied\] Nothing was read.*\n\[UNTRUSTED[\s\S]*\nDenied: Not here\. · act/,
  ],
  [
    "a report",
    { verdict: "report", aspect: "directory" },
    { reported: true, reportAspect: "directory", output: "Reported: wrong directory — regenerating." },
    /^\[reported as malformed\] The user flagged the WORKING DIRECTORY.*\n\[UNTRUSTED[\s\S]*\nThe call was: act/,
  ],
])("doesn't run a call after %s", async (_, answer, event, told) => {
  // Stays false unless the tool's body runs, which shows more than a missing event would.
  let ran = false;
  const act = testTool("act", {
    run() {
      ran = true;
      return { exitCode: 0, output: "" };
    },
  });
  turns.service.answer(callsTools(["act", {}]), says("Fine."));
  // The verdict "allow" is not one that the turn knows. It ends as a denial, so a decider has to
  // say "run" for the call to go ahead.
  await turns.run({ tools: [act], rules: { decide: () => answer } });
  expect(ran).toBe(false);
  // An exit code of null tells a call that never ran from one that ran and failed. The array also
  // demands exactly one result.
  expect(turns.events("tool_result")).toEqual([expect.objectContaining({ exitCode: null, ...event })]);
  expect(turns.results()[0]).toMatch(told);
});

it("keeps secrets out of stored calls but gives them to the tool", async () => {
  let given = "";
  const secret = "sk-abcdefghijklmnopqrstuvwxyz";
  const command = `curl -H ${secret}`;
  const shell = testTool("run_command", {
    shell: true,
    // The summary repeats the whole command, so the secret would reach the events through it as
    // well as through the arguments.
    summarize: (args) => String(args.command),
    run(args) {
      given = String(args.command);
      return { exitCode: 0, output: "" };
    },
  });
  turns.service.answer(callsTools(["run_command", { command }]), says("Done."));
  await turns.run({ tools: [shell] });
  // The tool needs the command unchanged, or it couldn't do its work. Masking applies only to what
  // is kept in the events.
  expect(given).toBe(command);
  expect(JSON.stringify([turns.events("tool_call"), turns.events("tool_result")])).not.toContain(secret);
});

it("tells the model of as many tools of connectors as it has room for", async () => {
  // The text has 25 characters, so each description is 25,000 long, and that of the huge tool
  // below 750,000.
  const description = "A tool with much to say. ".repeat(1000);
  const many = Array.from({ length: 30 }, (_, at) =>
    testTool(`many_${at}`, { category: "Connector", description }),
  );
  const huge = testTool("huge", { category: "Connector", description: description.repeat(30) });
  await turns.run({ tools: [huge, ...many, testTool("own", { description })] });
  const offered = turns.service.chats()[0]?.tools?.map(({ function: { name } }) => name) ?? [];
  // The huge tool comes first and is left out without ending the selection. Connector tools then
  // fill the room in their given order, and a tool of no connector is kept although it comes last.
  // With 8 tools offered, this expects many_0 to many_6 and then "own".
  expect(offered).toEqual([...many.slice(0, offered.length - 1).map(({ name }) => name), "own"]);
  // Without this the check above would also pass if no connector tool were offered, since slice(0,
  // 0) leaves just "own".
  expect(offered.length).toBeGreaterThan(5);
});

it("ends when a failing call only repeats itself", async () => {
  const failing = testTool("read_file", { run: () => ({ exitCode: 1, output: "no such file" }) });
  // More answers are queued than the turn may use. It has to stop by itself after the third equal
  // call and outcome, well before the default limit of rounds.
  turns.service.answer(...Array.from({ length: 5 }, () => callsTools(["read_file", { path: "x" }])));
  const result = await turns.run({ tools: [failing] });
  expect(result).toMatchObject({ truncated: true, rounds: 3 });
  expect(result.text).toContain("the same read_file call and outcome repeated 3 times");
});

it("lets a call that a person allowed run after those beside it, however long that took", async () => {
  // The turn's clock stands still except where the decider below moves it, so an hour of waiting
  // costs the test nothing.
  let time = 0;
  const order: unknown[] = [];
  const look = testTool("look", {
    async run({ at }) {
      // A real pause for the first call: if the second didn't wait for it, the first would come
      // last in the order.
      if (at === 1) await wait(10);
      order.push(at);
      return { exitCode: 0, output: "" };
    },
  });
  const decide: ApprovalDecider = ({ args, traceApprovalRequested }) => {
    if (args.at === 2) {
      // This call marks that a person was asked. The second decision is therefore traced as
      // "human" and gets a waiting time, while the others count as "policy".
      traceApprovalRequested({ modality: "desktop" });
      time += 3_600_000;
    }
    return "run";
  };
  turns.service.answer(
    callsTools(["look", { at: 1 }], ["look", { at: 2 }], ["look", { at: 3 }]),
    says("Done."),
  );
  // The hour passes on the clock that the turn measures itself by, yet the turn still reaches its
  // answer. Time spent waiting for a person is taken off the elapsed time.
  const { usage, text } = await turns.run({ tools: [look], rules: { decide }, now: () => time });
  expect(text).toBe("Done.");
  expect(order).toEqual([1, 2, 3]);
  expect(turns.events("tool_call").map(({ approvalMs }) => approvalMs)).toEqual([
    undefined,
    3_600_000,
    undefined,
  ]);
  expect(turns.events("trace_tool_decision").map(({ source }) => source)).toEqual([
    "policy",
    "human",
    "policy",
  ]);
  // The wait is counted once and in full, and the call that waited is among the three tool runs.
  expect(usage).toMatchObject({ approvalWaits: 1, approvalMs: 3_600_000, toolRuns: 3 });
});

it.each([
  ["before_tool_call", 0, "[denied by lifecycle check]\n[UNTRUSTED"],
  ["after_tool_call", 1, "look ran"],
] as const)("heeds the user's check: %s", async (event, runs, told) => {
  const check = { id: "c", name: "Guard", event, tools: ["look"], command: "guard", timeoutMs: 1000 };
  // Stands in for the shell that runs the check's command. An exit code other than 0 makes the
  // check fail, here without a timeout or an abort.
  const exec: ShellRunner = async ({ command, cwd = "" }) => {
    return { command, cwd, exitCode: 3, output: "no way", timedOut: false, aborted: false };
  };
  turns.service.answer(callsTools(["look", {}]), says("Well."));
  const { usage } = await turns.run({
    tools: [testTool("look")],
    exec,
    rules: { lifecycleChecks: [{ ...check, enabled: true }] },
  });
  // A failing check before the call keeps the tool from running, so there are 0 runs. After the
  // call it comes too late for that, and the model gets the tool's output with the check's failure
  // added.
  expect(usage?.toolRuns).toBe(runs);
  expect(turns.results()[0]).toContain(told);
  expect(turns.results()[0]).toContain('Lifecycle check "Guard": Lifecycle check failed with exit code 3.');
});

it("recommends no tool that can't run here, and offers it no second time", async () => {
  // The tool needs a program, and hasBin below denies that any is there.
  const remote = testTool("raise_pr", { requires: { bins: ["no-such-program"] } });
  turns.service.answer(callsTools(["raise_pr", {}]), says("Not here."));
  await turns.run({ tools: [remote, testTool("git_describe")], hasBin: () => false });
  // The first message is the system message. It may name only tools that are available, although
  // the request still offers the other one.
  expect(turns.messages[0]?.content).toContain("git_describe");
  expect(turns.messages[0]?.content).not.toContain("raise_pr");
  // The call is answered without running, so there is no exit code.
  expect(turns.events("tool_result")[0]).toMatchObject({ exitCode: null, unavailable: true });
  const offered = turns.service.chats().map(({ tools = [] }) => tools.map((spec) => spec.function.name));
  // After the failed call the tool is gone from the second request, so the model can't choose it
  // again.
  expect(offered).toEqual([["raise_pr", "git_describe"], ["git_describe"]]);
});

it.each([
  ["read_file", true],
  ["write_file", false],
])("offers a connector for what was done with %s: %s", async (tool, isOffered) => {
  // The word "calendar" in the prompt matches this entry, in both cases. Only the tool that the
  // model uses differs.
  const offerCatalog = [{ id: "calendar", title: "Calendar", offerWhen: ["calendar"] }];
  turns.service.answer(callsTools([tool, {}]), says("It's in the file."));
  const { text } = await turns.run({
    prompt: "Add the meeting to my calendar.ics",
    tools: [testTool(tool)],
    offerCatalog,
  });
  // A successful write_file counts as having done the work in the user's own files, which drops
  // the offer at the end. Reading a file doesn't.
  expect(text.includes("I could have done this for you directly")).toBe(isOffered);
  // The note to the model is written before any tool runs, so it is there in both cases.
  expect(turns.messages[0]?.content).toContain("If your tools can do it in the user's own files, do that");
});

it("turns what a tool throws into a result that the model reads", async () => {
  const broken = testTool("broken", {
    // Throws at once instead of returning a rejected promise. The turn has to catch this too, or
    // it would end without the model's second answer.
    run() {
      throw new Error("out of ink");
    },
  });
  turns.service.answer(callsTools(["broken", {}]), says("It failed."));
  await turns.run({ tools: [broken] });
  expect(turns.events("tool_result")[0]).toMatchObject({
    exitCode: 1,
    error: true,
    output: "error: out of ink",
  });
});

it.each<[string, ModelAnswer, string, string]>([
  [
    "an unknown tool",
    callsTools(["sing", {}]),
    "there is no tool of this name",
    "a tool it does not have (sing)",
  ],
  [
    "broken arguments",
    callsTools(["look", '{"at": 1'], ["look", {}]),
    "not valid JSON",
    "(look) whose arguments could not be read",
  ],
  [
    "a call that was cut off",
    { ...callsTools(["look", '{"text": "long']), finishReason: "length" },
    "Write a long file in pieces",
    "before it finished writing a tool call (look)",
  ],
  [
    "a call written out as text",
    says('<tool_call>call:grep({"pattern":"x"})'),
    "Call the tool itself",
    "tool-call syntax (grep) instead of an answer",
  ],
])("lets the model get over %s, and ends when it does so again", async (_, slip, advice, notice) => {
  const tools = [testTool("look")];
  // First the slip happens once: the model gets advice, answers, and the turn counts as complete.
  turns.service.answer(slip, says("Fine."));
  const { text, incomplete } = await turns.run({ tools });
  expect([text, incomplete]).toEqual(["Fine.", undefined]);
  const [, { messages = [] } = {}] = turns.service.chats();
  expect(JSON.stringify(messages)).toContain(advice);
  // The stored calls must carry readable arguments, so broken ones are replaced by an empty
  // object. Each call also needs its tool message. For the call written as text there are no
  // stored calls, and both counts are 0.
  const calls = messages.flatMap(({ tool_calls = [] }) => tool_calls);
  for (const call of calls) expect(JSON.parse(call.function.arguments)).toEqual({});
  expect(messages.filter(({ role }) => role === "tool")).toHaveLength(calls.length);

  const [call] = slip.message?.tool_calls ?? [];
  // Keeps just the first call, the faulty one. In the case of broken arguments a sound call stands
  // beside it, and that one would make the round more than a slip. The finish reason stays, as the
  // cut-off case depends on it.
  const alone = call ? { ...slip, message: { tool_calls: [call] } } : slip;
  // Two slips in a row: the first is forgiven and the second ends the turn with the notice.
  turns.service.answer(alone, alone);
  const again = await turns.run({ tools });
  expect(again.text).toContain(notice);
  // The raw syntax that the model wrote must not reach the user as if it were an answer.
  expect(again.text).not.toContain("<tool_call>");
  expect(again.incomplete).toBe(true);
});

it("tells of a busy service and asks again", async () => {
  turns.service.answer({ status: 429, text: "slow down", headers: { "retry-after": "1" } }, says("Here."));
  expect((await turns.run({})).text).toBe("Here.");
  // The header gives seconds and the event milliseconds, so "1" becomes 1000. The attempt is the
  // one about to start, hence 2 after the first failure.
  expect(turns.events("model_retry")).toEqual([
    expect.objectContaining({ attempt: 2, delayMs: 1000, status: 429 }),
  ]);
});

describe("an answer before the plan is done", () => {
  // A plan with a single step, which the status leaves open or closes.
  const plan = (status: string) => callsTools(["update_plan", { steps: [{ step: "look", status }] }]);
  const run = (request: Parameters<TurnRuns["run"]>[0] = {}) =>
    turns.run({ tools: [createUpdatePlanTool(), testTool("look")], ...request });

  it("is followed by one reminder, then by the notice", async () => {
    // The plan is made in round 0, "Enough." is held back in round 1 and answered with the
    // reminder, and "Really." ends the turn in round 2, since there is no second reminder.
    turns.service.answer(plan("active"), says("Enough."), says("Really."));
    const { text } = await run();
    // The third request is the first to hold the reminder, as its last message.
    expect(turns.service.chats()[2]?.messages.at(-1)?.content).toContain(
      "Your plan still has unfinished steps: look.",
    );
    // The notice comes first, then the held answer, then the last one, so nothing that the model
    // told the user is lost.
    expect(text).toMatch(/^I stopped with unfinished plan steps: look\.[\s\S]*\n\nEnough\.\n\nReally\.$/);
    // The round of the held answer called no tool, and its timing is carried over to the event of
    // the final answer.
    expect(turns.events("assistant_done")[0]?.carriedRounds).toHaveLength(1);
    // The model may follow its own plan.
    expect(turns.results()[0]).toMatch(/^\[update_plan\]\nPlan recorded.*\n1\. look — in progress$/);
  });

  it.each<[string, ModelAnswer[], RegExp, number?]>([
    ["with more to say", [plan("done"), says("That was all.")], /^Long story\.\n\nThat was all\.$/],
    ["with nothing to add", [plan("done"), says("")], /^Long story\.$/],
    ["with the same again", [plan("done"), says("Long story. Bye.")], /^Long story\. Bye\.$/],
    ["at a limit", [callsTools(["look", {}])], /^Long story\.\n\nI ran out of room/, 3],
    ["with a failure", [{ status: 400, text: "no" }], /^Long story\.$/],
  ])("stands before what follows when the turn ends %s", async (_, answers, expected, maxRounds) => {
    // "Long story." is held back because the plan is still open. When the later text already
    // begins with it, it isn't put in front a second time.
    turns.service.answer(plan("active"), says("Long story."), ...answers);
    // The status 400 makes the run reject, and the held answer must be told all the same. The
    // rejection is dropped so that the events can be looked at. An undefined limit falls back to
    // the default.
    await run({ maxRounds }).catch(() => {});
    expect(turns.events("assistant_done").map(({ text }) => text)).toEqual([expect.stringMatching(expected)]);
  });
});

it("says what it did when its rounds run out", async () => {
  // The arguments differ, so the turn ends for its limit and not for repeating itself.
  turns.service.answer(callsTools(["look", { n: 1 }]), callsTools(["look", { n: 2 }]));
  const result = await turns.run({ tools: [testTool("look")], maxRounds: 2 });
  // Both rounds go to tools, and no further request is made for an answer. The closing text comes
  // from the turn itself, with a list of its calls.
  expect(result).toMatchObject({ truncated: true, rounds: 2 });
  expect(result.text).toContain("one message gets 2 rounds of tool use");
  expect(result.text).toContain('Settings → Safety, "Tool-use rounds per message" gives more.');
  expect(result.text).toContain('What I got through (2 tool calls):\n- look {"n":1}\n- look {"n":2}');
  expect(turns.events("assistant_done")[0]).toMatchObject({ exhaustion: "rounds" });
});

it.each<[string, Partial<TurnRequest>, string]>([
  ["wall_clock", { resourceBudget: { maxWallClockMs: 30_000 } }, "this turn reached its wall-clock reserve"],
  ["tokens", { resourceBudget: { tokenBudget: 5000 } }, "reached this turn's reserve line at 3000 tokens"],
])("ends after the round in which a budget ran out: %s", async (exhaustion, request, told) => {
  let time = 0;
  const slow = testTool("slow", {
    run() {
      // One run takes 20 of the 30 seconds. The turn ends with 10 seconds left, because it stops
      // at a reserve and not at the full budget.
      time += 20_000;
      return { exitCode: 0, output: "" };
    },
  });
  // The 3000 generated tokens just meet the line at 3000, although the budget is 5000.
  const usage = { prompt_tokens: 10, completion_tokens: 3000 };
  turns.service.answer({ ...callsTools(["slow", {}]), usage });
  const result = await turns.run({ tools: [slow], now: () => time, ...request });
  // The budget is checked again after the tools have run, so the turn ends without a second
  // request, and the finished round is counted.
  expect(result).toMatchObject({ truncated: true, rounds: 1 });
  expect(result.text).toContain(told);
  expect(turns.events("assistant_done")[0]).toMatchObject({ exhaustion });
});

it("gives an agent that it delegates to the time that the work takes", async () => {
  let time = 0;
  const delegate = testTool("delegate", {
    run() {
      // Ten minutes pass while the other agent works. They must not use up the turn's own time, or
      // the second answer would never be asked for.
      time += 600_000;
      return { exitCode: 0, output: "all tests pass" };
    },
  });
  turns.service.answer(callsTools(["delegate", {}]), says("It's mended."));
  expect((await turns.run({ tools: [delegate], now: () => time })).text).toBe("It's mended.");
});

it("tells no secret when it lists what it did", async () => {
  const secret = "sk-abcdefghijklmnopqrstuvwxyz";
  // The closing list quotes the arguments of each call, so a secret in them would show up there
  // unless it is masked.
  turns.service.answer(callsTools(["look", { key: secret }]));
  const { text } = await turns.run({ tools: [testTool("look")], maxRounds: 1 });
  expect(text).toContain("- look");
  expect(text).not.toContain(secret);
});

it("tries a small turn that ran out of room once more at the next size", async () => {
  // The first answer belongs to the small turn, whose only round goes to a refused call. The other
  // two belong to the repeated turn, which looks and then answers.
  turns.service.answer(callsTools(["delegate", {}]), callsTools(["look", {}]), says("Found it."));
  const reasons: string[] = [];
  const result = await runWithEffortEscalation({}, "reflex", {
    // The effort brings its own limits, which are spread over the request for each of the two
    // runs.
    run: (effort) => turns.run({ tools: [testTool("look"), testTool("delegate")], ...effort }),
    settingsRoundBudget: 16,
    onEscalation: ({ reason }) => reasons.push(reason),
  });
  expect(reasons).toEqual(["reflex budget exhausted after 1 round; handing up to read"]);
  expect(result).toMatchObject({
    text: "Found it.",
    effortClassAssigned: "reflex",
    effortClassEscalatedTo: "read",
  });
  // The first result is from the small turn: the tool is there, but its effort class refuses it.
  expect(turns.events("tool_result")[0]?.output).toContain("the reflex effort class does not delegate");
});

it("reads only text as an answer", async () => {
  // The content is a list of parts and not a string, so the turn treats it as no reply, even
  // though a part holds text.
  const content = [{ type: "text" as const, text: "parts" }];
  turns.service.answer({ message: { content } });
  const { text } = await turns.run({});
  expect(text).toBe("Mivo ended this turn without a reply. Nothing was run.");
});

it("works in no folder when told so, whatever the window is called", async () => {
  // Starts as undefined, so the empty string at the end also proves that the tool ran.
  let folder: string | undefined;
  const look = testTool("look", {
    run(_, { defaultCwd }) {
      folder = defaultCwd;
      return { exitCode: 0, output: "" };
    },
  });
  turns.service.answer(callsTools(["look", {}]));
  // The window's title looks like a folder. An empty hint means no folder and must not be taken
  // for a missing one that the title could fill in.
  await turns.run({ tools: [look], cwdHint: "", context: { windowTitle: "/r/cooking" } });
  expect(folder).toBe("");
});

it("runs a tool that is all of the prompt without asking the model first", async () => {
  turns.service.answer(says("Two files."));
  const result = await turns.run({ prompt: "@tool:look", tools: [testTool("look")] });
  expect(result).toMatchObject({ text: "Two files.", immediate: true });
  // The tool has already run when the only request goes out, and that request offers no tools, so
  // the model can just answer.
  expect(turns.service.chats()).toHaveLength(1);
  expect(turns.service.chats()[0]?.tools).toBeUndefined();
});

// The plain prompt reaches the tool through the model's call and the other one directly. Both ways
// have to shorten the output.
it.each(["look", "@tool:look"])("shows only the ends of a huge output (%s)", async (prompt) => {
  const look = testTool("look", { run: () => ({ exitCode: 0, output: "x".repeat(300_000) }) });
  turns.service.answer(callsTools(["look", {}]));
  await turns.run({ prompt, tools: [look] });
  const [result] = turns.events("tool_result");
  expect(result?.output).toContain("chars elided");
  // The bound lies below the 300,000 characters of the output but leaves room for both ends and
  // the note between them.
  expect(result?.output?.length).toBeLessThan(270_000);
});

it("lets a tool call another one, with the care that the first needs", async () => {
  const asked: unknown[] = [];
  const decide: ApprovalDecider = ({ name, forceApproval, place }) => {
    asked.push([name, forceApproval === true, place]);
    return "run";
  };
  const places: unknown[] = [];
  const look = testTool("look", {
    // Records the place and returns undefined, so this classification adds nothing of its own to
    // the decision.
    classify: (_, { root, cwd }) => void places.push({ root, cwd }),
    run(_, { place }) {
      places.push(place);
      return { exitCode: 0, output: "" };
    },
  });
  const brief = testTool("brief", {
    tier: "danger",
    async run(_, { callPeer }: ToolContext) {
      // The folder is relative to that of the calling tool: "sub" under "/elsewhere" gives
      // "/elsewhere/sub", while the root stays "/work".
      const answer = await callPeer?.("look", { cwd: "sub" });
      const refused = await callPeer?.("delegate");
      return { exitCode: 0, output: JSON.stringify([answer?.reached, refused]) };
    },
  });
  turns.service.answer(callsTools(["brief", { cwd: "/elsewhere" }]), says("Done."));
  await turns.run({ tools: [brief, look, testTool("delegate")], rules: { decide } });
  const place = { root: "/work", cwd: "/elsewhere/sub" };
  // The called tool must be approved because its caller is of the danger tier. The refused
  // "delegate" is missing here, as it is turned down before anyone is asked.
  expect(asked).toEqual([
    ["brief", false, { root: "/work", cwd: "/elsewhere" }],
    ["look", true, place],
  ]);
  // Classifying and running see the same place, so what was judged is also what is done.
  expect(places).toEqual([place, place]);
  expect(turns.events("tool_result")[0]?.output).toContain('[true,{"reached":false,"tool":"delegate"');
});

it("takes a text in a result's error for a failure, also when another tool called", async () => {
  // The exit code is 0, so only the error text marks the failure.
  const look = testTool("look", { run: () => ({ exitCode: 0, output: "half", error: "lost the rest" }) });
  const brief = testTool("brief", {
    async run(_, { callPeer }: ToolContext) {
      return { exitCode: 0, output: JSON.stringify(await callPeer?.("look")) };
    },
  });
  turns.service.answer(callsTools(["look", {}], ["brief", {}]), says("Done."));
  await turns.run({ tools: [brief, look] });
  // The list has to match in length, so the inner call emits no result of its own. Its failure
  // shows in what the caller received, while the caller itself succeeded.
  expect(turns.events("tool_result")).toMatchObject([
    { tool: "look", error: true },
    { tool: "brief", error: false, output: expect.stringContaining('"reached":false') },
  ]);
});
