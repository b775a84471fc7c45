/** Handles the tool calls of one reply: those without effects side by side, everything else strictly in order. */
import type { ChatMessage } from "../../common/chatMessage.ts";
import { wrapUntrusted } from "../../common/fences.ts";
import { createBatchStamp } from "./batchStamp.ts";
import { cancelledCall } from "./callHistory.ts";
import { boundRoundResults, type RoundResult } from "./resultBounds.ts";
import type { UsableCall } from "./toolCallParsing.ts";
import { declaresNoEffects, type PreparedCall, prepareCall } from "./toolCallPreparation.ts";
import type { TurnScope } from "./turnScope.ts";

/** Whether the turn goes on. */
export async function handleCalls(
  turn: TurnScope,
  round: number,
  calls: readonly UsableCall[],
): Promise<boolean> {
  const { messages, registry, signal, now } = turn;
  const results: (RoundResult & { message: ChatMessage })[] = [];
  // Index of the next call not yet taken. The inner loop advances it, so one pass of the outer
  // loop may handle several calls.
  let handled = 0;

  // Counts batches, not calls; together with the round it forms the batch id, such as "2:0".
  for (let number = 0; handled < calls.length; number++) {
    const cancelled = calls[handled] as UsableCall;
    if (signal?.aborted) {
      messages.push(cancelledCall(cancelled.wire.id));
      return false;
    }
    const batch: { call: UsableCall; prepared: PreparedCall }[] = [];
    // A stop while calls are being prepared ends the collecting, but those already in the batch
    // still go through the steps below. The check above ran just before, so the batch holds at
    // least one call.
    while (handled < calls.length && !signal?.aborted) {
      const call = calls[handled] as UsableCall;
      // The first call is taken whatever it does; a later one must declare no effects. The test
      // comes before prepareCall, so a call with effects isn't even prepared until the earlier
      // ones have ended: read, read, write gives the batches [read, read] and [write].
      if (batch.length > 0 && !declaresNoEffects(registry.get(call.name))) break;
      const prepared = await prepareCall(turn, call, batch.length);
      batch.push({ call, prepared });
      handled++;
      // A call that can't share its time closes the batch, so it can only be the last entry.
      if (prepared.kind === "run" && !prepared.concurrent) break;
    }

    const last = batch.at(-1)?.prepared;
    const alone = last?.kind === "run" && !last.concurrent ? last : null;
    const together = batch.map(({ prepared }) => prepared).filter((prepared) => prepared !== alone);
    // Calls that were settled in preparation don't run and never stamp. Counting them would keep
    // the stamp from reaching its size and reporting the total time.
    const runs = together.filter(({ kind }) => kind === "run").length;
    const stamp = runs > 1 ? createBatchStamp(`${round}:${number}`, runs, now) : undefined;
    // Promise.all keeps the order of its input, whichever call ends first. With the lone call
    // appended last, outcomes[index] belongs to batch[index].
    const outcomes = await Promise.all(
      together.map((prepared) => (prepared.kind === "run" ? prepared.execute(stamp) : prepared.outcome)),
    );
    if (alone) outcomes.push(await alone.execute());

    let stopped = false;
    outcomes.forEach((outcome, index) => {
      const { wire, name } = (batch[index] as (typeof batch)[number]).call;
      const { content, step } = outcome;
      const message: ChatMessage = {
        role: "tool",
        tool_call_id: wire.id,
        content: wrapUntrusted(content),
      };
      messages.push(message);
      results.push({ message, tool: name, content, failed: step.outcome !== "ok" });
      turn.steps.push(step);
      // One stopped outcome is enough to end the turn, yet the rest of the batch is still recorded
      // first.
      stopped ||= outcome.stopped;
    });
    if (stopped) return false;
  }
  // Waits until all calls are handled, because the results are bounded together as one round. A
  // turn that stopped earlier doesn't get here.
  await boundResults(turn, round, results);
  return true;
}

/** Cuts results that would fill the context window; they are kept whole in files. */
async function boundResults(
  { messages, toolContext, emit }: TurnScope,
  round: number,
  results: readonly (RoundResult & { message: ChatMessage })[],
): Promise<void> {
  const { contents, bounds } = await boundRoundResults(results, { workspaceDir: toolContext.workspaceDir });
  if (bounds.length === 0) return;
  for (const { index } of bounds) {
    const { message } = results[index] as (typeof results)[number];
    // The message is found by identity, so the very object pushed above must still be in the list.
    // A copy takes its place and the old object stays unchanged.
    messages[messages.lastIndexOf(message)] = { ...message, content: wrapUntrusted(contents[index]) };
  }
  const bounded = bounds.map(({ tool, fromChars, toChars, spillPath }) => ({
    tool,
    fromChars,
    toChars,
    spillPath,
  }));
  emit({ type: "round_results_bounded", round, results: results.length, bounded });
}
