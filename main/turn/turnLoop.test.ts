/*
 * Runs whole turns against a local model service with scripted answers and checks them from three
 * sides: the returned result, the emitted session events and the messages that the next request
 * carries. Each test queues its answers first, then calls `run`, which fills in a complete request
 * around the few fields the test cares about. Events and messages collect in variables that are
 * renewed before each test, so two runs within one test continue the same conversation. The later
 * groups abort turns at different moments and shrink the context window to force a summary.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { ChatMessage } from "../../common/chatMessage.ts";
import type { SessionEvent } from "../../common/sessionEvent.ts";
import type { ToolContext, ToolDefinition } from "../../common/toolDefinition.ts";
import { callsTools, type ModelService, says, startModelService } from "../../testing/modelService.ts";
import { setContextWindow } from "../core/model/contextWindow.ts";
import { ModelClient } from "../core/model/modelClient.ts";
import { createUpdatePlanTool } from "../tools/updatePlanTool.ts";
import { runTurnAtEffort } from "./effortTurn.ts";
import { createToolRegistry } from "./toolRegistry.ts";
import type { ApprovalDecider, TurnRequest } from "./turnRequest.ts";

let service: ModelService;
let client: ModelClient;
let events: SessionEvent[];
let messages: ChatMessage[];

beforeEach(async () => {
  service = await startModelService();
  // The sleep function returns at once, so a retry that announces a delay of a second costs the
  // test no time.
  client = new ModelClient({ baseUrl: service.baseUrl, apiKey: "key", sleepFn: async () => {} });
  events = [];
  messages = [];
});
afterEach(() => service.close());

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

/**
 * A harmless tool that succeeds. `fields` is spread last, so a test can replace any default,
 * including `run` and `summarize`.
 */
function tool(name: string, fields: Partial<ToolDefinition> = {}): ToolDefinition {
  return {
    name,
    effect: "read",
    description: `The tool ${name}.`,
    parameters: { type: "object", properties: {} },
    tier: "safe",
    effects: [],
    summarize: (args) => `${name} ${JSON.stringify(args)}`,
    run: () => ({ tool: name, exitCode: 0, output: `${name} ran` }),
    ...fields,
  };
}

/**
 * `tools` is taken out of the request because it goes in as a registry. The rest is spread last
 * and wins over the defaults, such as `decide`, which otherwise lets every call run.
 */
function run(request: Partial<TurnRequest> & { tools?: ToolDefinition[] }) {
  const { tools = [], ...rest } = request;
  return runTurnAtEffort({
    client,
    messages,
    prompt: "Do it.",
    decide: () => "run",
    registry: createToolRegistry(tools),
    context: { home: "/home/me", platform: "linux" },
    cwdHint: "/work",
    onEvent: (event) => events.push(event),
    traceModel: () => false,
    ...rest,
  });
}

const ofType = (type: string) => events.filter((event) => event.type === type);
const toolMessages = () => messages.filter(({ role }) => role === "tool").map(({ content }) => content);

describe("a turn", () => {
  it("runs harmless calls side by side and a writing one alone after them", async () => {
    let running = 0;
    let most = 0;
    // Both tools share the counters, so `most` ends as the highest number of calls that were ever
    // under way together.
    const slow = (name: string, effects: ToolDefinition["effects"]) =>
      tool(name, {
        effects,
        async run() {
          most = Math.max(most, ++running);
          // Holds each call open long enough for calls started side by side to overlap. Without a
          // pause the counter would never pass 1.
          await wait(20);
          running--;
          return { exitCode: 0, output: name };
        },
      });
    service.answer(callsTools(["look", { at: 1 }], ["look", { at: 2 }], ["write", {}]), says("All done."));
    const result = await run({ tools: [slow("look", []), slow("write", ["filesystem"])] });

    // Two requests went to the model, but `rounds` is 1: the final answer without calls isn't
    // counted.
    expect(result).toMatchObject({ text: "All done.", rounds: 1 });
    // The two looks overlap and give 2. A write that joined them would give 3, and calls made one
    // by one would give 1.
    expect(most).toBe(2);
    const results = ofType("tool_result");
    expect(results.map(({ tool, batch }) => [tool, batch])).toEqual([
      ["look", "0:0"],
      ["look", "0:0"],
      ["write", undefined],
    ]);
    // The time of a batch is told once, not on each of its results.
    expect(results.filter(({ batchMs }) => batchMs !== undefined)).toHaveLength(1);
    expect(service.chats()[1]?.messages.filter(({ role }) => role === "tool")).toHaveLength(3);
  });

  // Each row holds a name for the test, what `decide` answers, the fields expected in the result
  // event, and the text that the model must read. "allow" isn't a verdict that the turn knows, so
  // it has to count as a no and not as consent.
  it.each<[string, unknown, object, string]>([
    [
      "a person's no",
      "deny",
      { denied: true, output: "Denied by user." },
      "[denied by user] Denied by user.",
    ],
    ["an unknown verdict", "allow", { denied: true }, "[denied by user]"],
    [
      "the policy's no",
      { verdict: "deny", source: "policy", reason: "Not here." },
      { denied: true, output: "Denied: Not here." },
      "[denied] Denied: Not here. Nothing was read",
    ],
    [
      "a report",
      { verdict: "report", aspect: "directory" },
      { reported: true, reportAspect: "directory", output: "Reported: wrong directory — regenerating." },
      "[reported as malformed] The user flagged the WORKING DIRECTORY",
    ],
  ])("doesn't run a call after %s", async (_, answer, event, told) => {
    let ran = false;
    const act = tool("act", {
      run() {
        ran = true;
        return { exitCode: 0, output: "" };
      },
    });
    service.answer(callsTools(["act", {}]), says("Fine."));
    await run({ tools: [act], decide: () => answer });
    expect(ran).toBe(false);
    // A call that didn't run still has exactly one result event, with null as its exit code
    // because nothing exited.
    expect(ofType("tool_result")).toEqual([expect.objectContaining({ exitCode: null, ...event })]);
    expect(toolMessages()[0]).toContain(told);
  });

  it("keeps secrets out of stored calls but gives them to the tool", async () => {
    let given = "";
    const secret = "sk-abcdefghijklmnopqrstuvwxyz";
    const command = `curl -H ${secret}`;
    const shell = tool("run_command", {
      shell: true,
      // The summary repeats the whole command, so the secret would reach the events through it as
      // well as through the arguments.
      summarize: (args) => String(args.command),
      run(args) {
        given = String(args.command);
        return { exitCode: 0, output: "" };
      },
    });
    service.answer(callsTools(["run_command", { command }]), says("Done."));
    await run({ tools: [shell] });
    // The tool must get the command unchanged, since a masked one would fail when run. Only what
    // is recorded is masked.
    expect(given).toBe(command);
    expect(JSON.stringify([ofType("tool_call"), ofType("tool_result")])).not.toContain(secret);
  });

  it("ends when a failing call only repeats itself", async () => {
    const failing = tool("read_file", { run: () => ({ exitCode: 1, output: "no such file" }) });
    // Five identical calls are on offer, but the turn must end by itself after the third, which
    // leaves two unused.
    service.answer(...Array.from({ length: 5 }, () => callsTools(["read_file", { path: "x" }])));
    const result = await run({ tools: [failing] });
    expect(result).toMatchObject({ truncated: true, rounds: 3 });
    expect(result.text).toContain("the same read_file call and outcome repeated 3 times");
  });

  it("turns what a tool throws into a result that the model reads", async () => {
    const broken = tool("broken", {
      run() {
        throw new Error("out of ink");
      },
    });
    service.answer(callsTools(["broken", {}]), says("It failed."));
    await run({ tools: [broken] });
    // The thrown error becomes an ordinary failed result, and the turn goes on to the model's next
    // answer instead of rejecting.
    expect(ofType("tool_result")[0]).toMatchObject({ exitCode: 1, error: true, output: "error: out of ink" });
  });

  it("never shows call syntax as an answer", async () => {
    // This arrives as plain text and not as a structured call, so the turn has to recognise the
    // syntax itself.
    service.answer(says('<tool_call>call:grep({"pattern":"x"})'));
    const { text } = await run({});
    expect(text).toBe(
      "Mivo's reply came back as tool-call syntax (grep) instead of an answer, so that call was not run and the unreadable reply is not shown. Ask again.",
    );
    expect(ofType("assistant_done")[0]).toMatchObject({
      incomplete: { reason: "unparsed_call_syntax", tool: "grep" },
    });
  });

  it("tells of a busy service and asks again", async () => {
    service.answer({ status: 429, text: "slow down", headers: { "retry-after": "1" } }, says("Here."));
    expect((await run({})).text).toBe("Here.");
    // The header's 1 second becomes 1000 ms, and `attempt` names the try that is about to start,
    // hence 2 after the first failure.
    expect(ofType("model_retry")).toEqual([
      expect.objectContaining({ attempt: 2, delayMs: 1000, status: 429 }),
    ]);
  });

  it("reminds the model once of an unfinished plan, then tells the user", async () => {
    const steps = [{ step: "look", status: "active" }];
    // Three requests: the plan with an active step, a first answer that draws the reminder, and a
    // second one that is accepted although the step is still open.
    service.answer(callsTools(["update_plan", { steps }]), says("Enough."), says("Really."));
    const { text } = await run({ tools: [createUpdatePlanTool()] });
    // Index 2 is the request after "Enough."; the reminder is its last message.
    expect(service.chats()[2]?.messages.at(-1)?.content).toContain(
      "Your plan still has unfinished steps: look.",
    );
    // The notice stands before the model's own words, and the accepted answer ends the text.
    expect(text).toMatch(/^I stopped with unfinished plan steps: look\.[\s\S]*Really\.$/);
    expect(ofType("assistant_done")[0]?.carriedRounds).toHaveLength(1);
  });

  it("says what it did when its rounds run out", async () => {
    // The arguments differ, so the calls don't count as repeats and only the limit of 2 rounds can
    // end the turn.
    service.answer(callsTools(["look", { n: 1 }]), callsTools(["look", { n: 2 }]));
    const result = await run({ tools: [tool("look")], maxRounds: 2 });
    expect(result).toMatchObject({ truncated: true, rounds: 2 });
    expect(result.text).toContain("one message gets 2 rounds of tool use");
    // The lines come from `summarize`, here the default one of `tool`: the name followed by the
    // arguments as JSON.
    expect(result.text).toContain('What I got through (2 tool calls):\n- look {"n":1}\n- look {"n":2}');
    expect(ofType("assistant_done")[0]).toMatchObject({ exhaustion: "rounds" });
  });

  it("runs a tool that is all of the prompt without asking the model first", async () => {
    service.answer(says("Two files."));
    const result = await run({ prompt: "@tool:look", tools: [tool("look")] });
    expect(result).toMatchObject({ text: "Two files.", immediate: true });
    // The one request comes after the tool has run. It offers no tools, so the model can only put
    // the result into words.
    expect(service.chats()).toHaveLength(1);
    expect(service.chats()[0]?.tools).toBeUndefined();
  });

  it("lets a tool call another one, with the care that the first needs", async () => {
    const asked: unknown[] = [];
    // Records whether approval was forced, then agrees, so that the calls go through and the order
    // of questions shows.
    const decide: ApprovalDecider = ({ name, forceApproval }) => {
      asked.push([name, forceApproval === true]);
      return "run";
    };
    const brief = tool("brief", {
      tier: "danger",
      async run(_, { callPeer }: ToolContext) {
        const answer = await callPeer?.("look");
        const refused = await callPeer?.("delegate");
        return { exitCode: 0, output: JSON.stringify([answer?.reached, refused]) };
      },
    });
    service.answer(callsTools(["brief", {}]), says("Done."));
    await run({ tools: [brief, tool("look"), tool("delegate")], decide });
    // "look" is in the safe tier, yet its approval is forced because a tool of the danger tier
    // calls it. "delegate" is missing here: it is refused before anyone is asked.
    expect(asked).toEqual([
      ["brief", false],
      ["look", true],
    ]);
    expect(ofType("tool_result")[0]?.output).toContain('[true,{"reached":false,"tool":"delegate"');
  });
});

describe("a stop", () => {
  const stopped = { text: "Stopped at your request.", stopped: true };

  it("ends the turn while the model answers", async () => {
    const controller = new AbortController();
    // The answer is held back for 5 seconds, so the abort after 50 ms lands while the request is
    // open.
    service.answer({ ...says("Too late."), delayMs: 5000 });
    const turn = run({ signal: controller.signal });
    await wait(50);
    controller.abort();
    expect(await turn).toMatchObject(stopped);
    expect(ofType("assistant_done")[0]).toMatchObject({ stopped: true });
  });

  it("ends it between calls, and the next request has an answer to each call", async () => {
    const controller = new AbortController();
    // The filesystem effect makes the calls run one at a time, so the stop set off inside the
    // first comes before the second begins.
    const act = tool("act", {
      effects: ["filesystem"],
      run() {
        controller.abort();
        return { exitCode: 0, output: "did it" };
      },
    });
    service.answer(callsTools(["act", { n: 1 }], ["act", { n: 2 }], ["act", { n: 3 }]), says("Going on."));
    expect(await run({ tools: [act], signal: controller.signal })).toMatchObject(stopped);
    // The first call finished and keeps its result. The other two have none yet.
    expect(toolMessages()).toHaveLength(1);

    // This run continues the same `messages`, which now hold three calls but a single result.
    await run({ tools: [act], prompt: "continue" });
    const sent = service.chats()[1]?.messages ?? [];
    const calls = sent.flatMap(({ tool_calls = [] }) => tool_calls.map(({ id }) => id));
    const answers = sent.filter(({ role }) => role === "tool");
    // Each call id needs its answer, in the same order. The gaps are filled with a cancellation
    // note, while the first answer stays the real one.
    expect(answers.map(({ tool_call_id }) => tool_call_id)).toEqual(calls);
    expect(answers.slice(1).map(({ content }) => content)).toEqual([
      "[cancelled by user]",
      "[cancelled by user]",
    ]);
  });

  it("reaches a tool that runs", async () => {
    const controller = new AbortController();
    const sleep = tool("sleep", {
      run: (_, { signal }) =>
        new Promise((done) => {
          // The promise settles only through the signal, so the turn would hang if the abort
          // didn't reach the tool.
          signal?.addEventListener("abort", () => done({ exitCode: null, aborted: true, output: "" }));
        }),
    });
    service.answer(callsTools(["sleep", {}]));
    const turn = run({ tools: [sleep], signal: controller.signal });
    await wait(50);
    controller.abort();
    expect(await turn).toMatchObject(stopped);
  });
});

describe("a long conversation", () => {
  const small = (contextWindow: number) =>
    setContextWindow({ model: "m", contextWindow, source: "server", fetchedAt: null });
  // The context window outlives a test, so it is set back to a large value for whatever runs next.
  afterEach(() => small(131_072));

  it("has its oldest turns summarised before the model is asked", async () => {
    small(8000);
    // 12 turns of two messages with 1200 filler characters each make 28,800 characters, too much
    // for a window of 8000.
    for (let turn = 0; turn < 12; turn++) {
      messages.push(
        { role: "user", content: `question ${turn} ${"x".repeat(1200)}` },
        { role: "assistant", content: `answer ${turn} ${"y".repeat(1200)}` },
      );
    }
    // The first answer goes to the request for a summary, the second to the user's prompt.
    service.answer(says("They talked about letters."), says("Still here."));
    expect((await run({})).text).toBe("Still here.");
    expect(ofType("context_status").map(({ action }) => action)).toEqual(["compacting", "compacted"]);
    const sent = JSON.stringify(service.chats()[1]?.messages);
    expect(sent).toContain("| They talked about letters.");
    // The oldest question survives only through the summary, while the newest is still sent word
    // for word.
    expect(sent).not.toContain("question 0 ");
    expect(sent).toContain("question 11 ");
  });
});
