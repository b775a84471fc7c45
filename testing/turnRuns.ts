/** Scripted conversations: turns through the real model client against the stand-in of its service. */
import type { ChatMessage } from "../common/sessions/chatMessage.ts";
import type { SessionEvent, SessionRow, SessionRowType } from "../common/sessions/sessionEvent.ts";
import type { ToolDefinition } from "../common/tools/toolDefinition.ts";
import { ModelClient } from "../main/core/model/modelClient.ts";
import { createToolRegistry } from "../main/tools/registry/toolRegistry.ts";
import { runTurnAtEffort } from "../main/turn/loop/effortTurn.ts";
import type { TurnRequest, TurnResult, TurnRules } from "../main/turn/state/turnRequest.ts";
import { type ModelService, startModelService } from "./services/modelService.ts";

export interface TurnRuns {
  service: ModelService;
  /** One conversation, which every turn continues. */
  messages: ChatMessage[];
  /**
   * Each call builds a new registry from its own tools, so tools given to one turn are not carried
   * to the next, while the messages are. With no rules given, the decision on a call is "run".
   */
  run(
    request: Partial<Omit<TurnRequest, "rules">> & { rules?: Partial<TurnRules>; tools?: ToolDefinition[] },
  ): Promise<TurnResult>;
  /** The events of all turns so far. */
  events<Type extends SessionRowType>(type: Type): SessionRow<Type>[];
  /** What the model read of its calls. */
  results(): ChatMessage["content"][];
}

export async function startTurnRuns(): Promise<TurnRuns> {
  const service = await startModelService();
  // A sleep that resolves at once keeps tests from really waiting wherever the client pauses
  // through it.
  const client = new ModelClient({ baseUrl: service.baseUrl, apiKey: "key", sleepFn: async () => {} });
  const messages: ChatMessage[] = [];
  const events: SessionEvent[] = [];
  return {
    service,
    messages,
    // The rules are taken out of the request and merged by field, so setting another rule keeps
    // the default decide. Everything else is spread last and replaces its default whole: a request
    // with its own onEvent, for example, keeps that turn out of events().
    run: ({ tools = [], rules, ...request }) =>
      runTurnAtEffort({
        client,
        messages,
        prompt: "Do it.",
        rules: { decide: () => "run", ...rules },
        registry: createToolRegistry(tools),
        context: { home: "/home/me", platform: "linux" },
        cwdHint: "/work",
        onEvent: (event) => events.push(event),
        traceModel: () => false,
        ...request,
      }),
    // Comparing the type does not narrow a generic row by itself, hence the spelled-out predicate.
    events: <Type extends SessionRowType>(type: Type) =>
      events.filter((event): event is SessionRow<Type> & SessionEvent => event.type === type),
    // Covers the whole conversation, so the results of earlier turns come first.
    results: () => messages.filter(({ role }) => role === "tool").map(({ content }) => content),
  };
}

/** A harmless tool, but for the given fields. */
export function testTool(name: string, fields: Partial<ToolDefinition> = {}): ToolDefinition {
  return {
    name,
    effect: "read",
    description: `The tool ${name}.`,
    parameters: { type: "object", properties: {} },
    tier: "safe",
    effects: [],
    // For a tool "look" with the arguments {path: "a"} this gives: look {"path":"a"}.
    summarize: (args) => `${name} ${JSON.stringify(args)}`,
    run: () => ({ tool: name, exitCode: 0, output: `${name} ran` }),
    ...fields,
  };
}
