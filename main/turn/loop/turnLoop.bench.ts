/** The engine's own time: the model answers at once and the tools do nothing. */
import type { ChatMessage, ModelToolCall } from "../../../common/sessions/chatMessage.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { medianMs, report } from "../../../testing/bench.ts";
import { ModelClient } from "../../core/model/modelClient.ts";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import { runTurnAtEffort } from "./effortTurn.ts";

/**
 * The model answers this many times with tool calls and once more with text, so a turn makes 6
 * requests.
 */
const rounds = 5;
const callsPerRound = 10;

const look: ToolDefinition = {
  name: "look",
  effect: "read",
  description: "Looks.",
  parameters: { type: "object", properties: { at: { type: "string" } } },
  tier: "safe",
  effects: [],
  summarize: (args) => `look ${JSON.stringify(args)}`,
  run: () => ({ exitCode: 0, output: "Nothing here. ".repeat(50) }),
};

/** Earlier turns: a question, a call, its result and an answer each. */
function history(length: number): ChatMessage[] {
  const system: ChatMessage = { role: "system", content: "You are Mivo." };
  // The length has to be a multiple of four, as each old turn is four messages. 40 gives 10 turns,
  // and 41 messages with the system message.
  const turns = Array.from({ length: length / 4 }, (_, turn): ChatMessage[] => [
    { role: "user", content: [{ type: "text", text: `Question ${turn}: ${"why ".repeat(20)}` }] },
    { role: "assistant", content: null, tool_calls: [call(`old${turn}`, turn)] },
    { role: "tool", tool_call_id: `old${turn}`, content: "An old result. ".repeat(20) },
    { role: "assistant", content: "An old answer. ".repeat(20) },
  ]);
  return [system, ...turns.flat()];
}

function call(id: string, at: number): ModelToolCall {
  return {
    id,
    type: "function",
    function: { name: "look", arguments: JSON.stringify({ at: `place ${at}` }) },
  };
}

/**
 * The counter lives in the closure, so each run needs its own client. A used one would answer
 * "Done." at once and measure no tool round.
 */
function instantModel() {
  let round = 0;
  return new ModelClient({
    baseUrl: "http://localhost",
    apiKey: "key",
    env: {},
    async fetchFn() {
      // Ids and places differ throughout the turn: round 2, call 3 gives the id "2-3" and "place
      // 203". So no call repeats an earlier one.
      const tool_calls = Array.from({ length: callsPerRound }, (_, at) =>
        call(`${round}-${at}`, round * 100 + at),
      );
      // The calls above are built before the counter moves, so the first ids start with 0. Rounds
      // 0 to 4 call tools and round 5 answers.
      const message = round++ < rounds ? { content: null, tool_calls } : { content: "Done." };
      return Response.json({ choices: [{ message: { role: "assistant", ...message } }] });
    },
  });
}

for (const length of [40, 500, 1000]) {
  for (const traced of [false, true]) {
    const ms = await medianMs(async () => {
      // The turn adds to the message array it gets, so the history is built anew for each run.
      await runTurnAtEffort({
        client: instantModel(),
        messages: history(length),
        prompt: "Look around.",
        rules: { decide: () => "run" },
        registry: createToolRegistry([look]),
        context: { home: "/home/me", platform: "linux" },
        cwdHint: "/work",
        onEvent: () => {},
        traceModel: () => traced,
      });
    });
    const name = `round of ${callsPerRound} calls, ${length} old messages${traced ? ", traced" : ""}`;
    // Divides by the requests, not by the tool rounds: 12 ms for a turn is reported as 2 ms.
    report(name, ms / (rounds + 1), "ms");
  }
}
