/** Handles the tool calls of one reply: those without effects side by side, everything else strictly in order. */
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import { wrapUntrusted } from "../../../common/text/fences.ts";
import { joinPromptParts } from "../../../common/text/text.ts";
import type { UsableCall } from "../state/toolCallParsing.ts";
import type { TurnScope } from "../state/turnScope.ts";
import { type BatchStamp, createBatchStamp } from "./batchStamp.ts";
import { cancelledCall } from "./callHistory.ts";
import { boundRoundResults, type RoundResult, roundResultsBudget } from "./resultBounds.ts";
import { declaresNoEffects, type PreparedCall, prepareCall } from "./toolCallPreparation.ts";
import type { CallOutcome } from "./toolCallRun.ts";

/** A result in the conversation, which may still turn out to be too long. */
interface HandledResult extends RoundResult {
  message: ChatMessage;
  told?: string;
}

/** Whether the turn goes on. */
export async function handleCalls(
  turn: TurnScope,
  round: number,
  calls: readonly UsableCall[],
): Promise<boolean> {
  const { messages, signal, steps, now } = turn;
  const waiting = [...calls];
  const results: HandledResult[] = [];

  for (let number = 0; waiting[0]; number++) {
    if (signal?.aborted) {
      messages.push(cancelledCall(waiting[0].wire.id));
      return false;
    }
    const batch = await prepareBatch(turn, waiting);
    const handled = await runBatch(batch, `${round}:${number}`, now);
    for (const { call, outcome } of handled) {
      const { told, content, output, shownLines, step } = outcome;
      const message: ChatMessage = {
        role: "tool",
        tool_call_id: call.wire.id,
        content: messageText(call.name, outcome),
      };
      messages.push(message);
      const failed = step.outcome !== "ok";
      results.push({ message, tool: call.name, told, content, failed, output, shownLines });
      steps.push(step);
    }
    if (handled.some(({ outcome }) => outcome.stopped)) return false;
  }
  await boundResults(turn, round, results);
  return true;
}

interface BatchedCall {
  call: UsableCall;
  prepared: PreparedCall;
}

/** Takes the next calls that can be handled together. Only the last of them may have to run alone. */
async function prepareBatch(turn: TurnScope, waiting: UsableCall[]): Promise<BatchedCall[]> {
  const { registry, signal } = turn;
  const batch: BatchedCall[] = [];
  for (let call = waiting[0]; call && !signal?.aborted; call = waiting[0]) {
    if (batch.length > 0 && !declaresNoEffects(registry.get(call.name))) break;
    const prepared = await prepareCall(turn, call, batch.length);
    batch.push({ call, prepared });
    waiting.shift();
    if (runsAlone(prepared)) break;
  }
  return batch;
}

function runsAlone(prepared: PreparedCall): boolean {
  return prepared.kind === "run" && !prepared.concurrent;
}

/** What came of the calls, in their order. The one that runs alone begins when all others have ended. */
async function runBatch(batch: readonly BatchedCall[], id: string, now: () => number) {
  const alone = batch.find(({ prepared }) => runsAlone(prepared));
  const together = batch.filter((entry) => entry !== alone);
  const runs = together.filter(({ prepared }) => prepared.kind === "run").length;
  const stamp = runs > 1 ? createBatchStamp(id, runs, now) : undefined;
  const finish = async ({ call, prepared }: BatchedCall, stamp?: BatchStamp) => ({
    call,
    outcome: prepared.kind === "run" ? await prepared.execute(stamp) : prepared.outcome,
  });
  const handled = await Promise.all(together.map((entry) => finish(entry, stamp)));
  if (alone) handled.push(await finish(alone));
  return handled;
}

/** The model may follow what Mivo says and what it has planned itself; everything else is data. */
function messageText(tool: string, { told, content }: Pick<CallOutcome, "told" | "content">): string {
  if (tool === "update_plan") return joinPromptParts(told, content);
  if (!told) return wrapUntrusted(content);
  return content ? `${told}\n${wrapUntrusted(content)}` : told;
}

/** Cuts results that would fill the context window; they are kept whole in files. */
async function boundResults(
  { messages, toolCtx, emit, window }: TurnScope,
  round: number,
  results: readonly HandledResult[],
): Promise<void> {
  const { contents, bounds } = await boundRoundResults(results, {
    workspaceDir: toolCtx.workspaceDir,
    budget: roundResultsBudget(window()),
  });
  if (bounds.length === 0) return;
  for (const { index } of bounds) {
    const { message, tool, told } = results[index] as HandledResult;
    const content = messageText(tool, { told, content: contents[index] ?? "" });
    messages[messages.lastIndexOf(message)] = { ...message, content };
  }
  const bounded = bounds.map(({ index: _, ...bound }) => bound);
  emit({ type: "round_results_bounded", round, results: results.length, bounded });
}
