/** One question to the model within a turn. */
import type {
  ChatMessage,
  FunctionSpec,
  TimingRecord,
  UsageRecord,
} from "../../../common/sessions/chatMessage.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { estimateTools } from "../../core/model/requestSize.ts";
import { roundTiming } from "../../core/model/usage.ts";
import { traceModelResponseRow } from "../../core/sessions/trace/traceRows.ts";
import { rankToolsByInstincts } from "../../tools/registry/toolRanking.ts";
import { withAnsweredCalls } from "../calls/callHistory.ts";
import type { TurnRequest } from "../state/turnRequest.ts";
import type { TurnScope } from "../state/turnScope.ts";
import { modelRetryEvent } from "./modelRetryEvent.ts";
import { traceModelRequest } from "./modelTracing.ts";

/**
 * What one round yields. `usage` and `finishReason` stay null when the client didn't report them.
 */
export interface Reply {
  message: ChatMessage;
  finishReason: string | null;
  usage: (UsageRecord & { model: string }) | null;
  /** The messages as the model read them: those that weren't shortened are the conversation's own records. */
  sent: readonly ChatMessage[];
}

export async function askModel(
  request: TurnRequest,
  turn: TurnScope,
  round: number,
  { asked, forceTools }: { asked: ChatMessage | undefined; forceTools: readonly string[] },
): Promise<Reply> {
  const { client, inference = {}, modelOverride, traceModel = () => true } = request;
  const { emit, now, signal, usage: meter } = turn;
  // Ranked first and trimmed after, so that connector tools that served well are the first to be
  // given room.
  const tools = withRoomForChat(toolList(request, turn, forceTools), turn, forceTools);
  meter.toolSchemas(estimateTools(tools));
  // The tool choice can name a single tool, so the first one is forced. The others are still
  // offered, as both steps above are told to keep them.
  const [forced] = forceTools;
  const isTraced = traceModel();
  let usage: Reply["usage"] = null;
  let finishReason: string | null = null;
  let timing: TimingRecord = {};
  // Stands until the client reports a request. Each report replaces it, so the reply carries the
  // messages last sent.
  let sent: readonly ChatMessage[] = turn.messages;
  const startedAt = now();
  try {
    const message = await client.chat(withAnsweredCalls(turn.messages), tools, {
      signal,
      asked,
      ...(forced && { toolChoice: { type: "function", function: { name: forced } } }),
      ...(modelOverride && { model: modelOverride }),
      request: inference,
      // `sent` is set before the check for tracing, because the reply needs it in untraced turns
      // too. turn.messages is passed as the key under which traceModelRequest remembers the last
      // request: with another array, everything would be stored again.
      onRequest({ messages, toolChoice }) {
        sent = messages;
        if (!isTraced) return;
        const traced = { round, messages, tools, toolChoice: toolChoice ?? undefined };
        emit(traceModelRequest(turn.messages, traced));
      },
      onUsage: (told) => {
        usage = told;
      },
      onFinish: (reason) => {
        finishReason = reason;
      },
      onTiming: (told) => {
        timing = told;
      },
      onRetry: (notice) => emit(modelRetryEvent(notice)),
    });
    if (isTraced) emit(traceModelResponseRow({ round, message }));
    return { message, finishReason, usage, sent };
  } finally {
    // Reached when the chat throws as well, so a failed round still counts in the meter, with
    // whatever usage was told by then. A clock that was set back gives 0 instead of a negative
    // time.
    const modelMs = Math.max(0, now() - startedAt);
    meter.modelRound(modelMs, usage);
    turn.timing = roundTiming(round, modelMs, timing);
  }
}

/** What the model may call, in the order that served best before. */
function toolList(
  { instincts }: TurnRequest,
  turn: TurnScope,
  include: readonly string[],
): readonly FunctionSpec[] {
  const { registry, availability: env, excluded } = turn;
  // Forced tools are passed as `include`, so that the registry has them in the list, and the
  // turn's excluded names are left out.
  const tools = registry.wire({ include, exclude: [...excluded], env });
  if (!instincts) return tools;
  const versions = Object.fromEntries(
    tools.map(({ function: { name } }) => [name, rankedVersion(registry, name)]),
  );
  const ranked = rankToolsByInstincts(tools, { ...instincts, versions });
  // Kept on the turn for later use. Without instincts the function has returned before this, and
  // the ranks stay as they were.
  turn.ranks = ranked.ranks;
  return ranked.tools;
}

/** Of the model's window. */
const maxShareForTools = 0.75;

/** Connectors may bring more tools than the model has room for: what doesn't fit is left out, or no chat would work. */
function withRoomForChat(
  tools: readonly FunctionSpec[],
  { registry, window }: TurnScope,
  include: readonly string[],
): readonly FunctionSpec[] {
  // With a window of 100,000, tools may take 75,000. If the needed ones take 40,000, connectors
  // share 35,000: of three with 20,000, 18,000 and 10,000, the first fits and leaves 15,000, the
  // second is skipped, and the third still fits.
  const maxTokens = window() * maxShareForTools;
  if (estimateTools(tools) <= maxTokens) return tools;
  // Needed are the forced tools and those that aren't from a connector, including names the
  // registry can't describe. They stay whatever their size; if they alone exceed the limit, `room`
  // is negative and no connector tool fits.
  const isNeeded = ({ function: { name } }: FunctionSpec) =>
    include.includes(name) || registry.describe(name)?.category !== "Connector";
  let room = maxTokens - estimateTools(tools.filter(isNeeded));
  return tools.filter((tool) => {
    if (isNeeded(tool)) return true;
    const size = estimateTools([tool]);
    // Skips this tool without ending the search, so a smaller one further down can use the room.
    // The list's order is kept.
    if (size > room) return false;
    room -= size;
    return true;
  });
}

function rankedVersion(registry: ToolRegistry, name: string): string | null {
  const { category = "", version = "" } = registry.describe(name) ?? {};
  // A tool that isn't from a connector counts as "builtin" when it has no version. A connector's
  // tool without one gets null instead, as it does when its version is "builtin", so that it isn't
  // ranked as a built-in tool: "" gives null, " 1.2 " gives "1.2".
  if (category !== "Connector") return version.trim() || "builtin";
  return version.trim() && version !== "builtin" ? version.trim() : null;
}
