/** The two ends of a turn that has no answer: the user stopped it, or it ran into a limit. */
import type { PlanStep } from "../../common/planBoard.ts";
import { traceInterruptionRow } from "../core/sessions/traceRows.ts";
import type { CallIssue } from "./toolCallParsing.ts";
import type { TurnExhaustion } from "./turnBudget.ts";
import { endNotice, exhaustionMessage } from "./turnNotices.ts";
import type { TurnResult } from "./turnRequest.ts";
import { type TurnScope, takeTiming } from "./turnScope.ts";

export const stoppedText = "Stopped at your request.";

/**
 * Only the first issue travels with the event, while `endNotice` gets the whole list. Without
 * issues the result is an empty object, so spreading it adds no `incomplete` key.
 */
function incompleteOf(issues: readonly CallIssue[]): { incomplete?: CallIssue } {
  const [issue] = issues;
  return issue ? { incomplete: { reason: issue.reason, tool: issue.tool } } : {};
}

/**
 * Ends a stopped turn in a fixed order: the text joins the messages as the assistant's, the
 * interruption row goes out, then `assistant_done`. The stored, emitted and returned texts are one
 * and the same string.
 */
export function stopReply(turn: TurnScope): TurnResult {
  const { issues, ranTools, usage } = turn;
  const text = issues.length > 0 ? `${stoppedText}\n\n${endNotice(issues, { ranTools })}` : stoppedText;
  turn.messages.push({ role: "assistant", content: text });
  turn.emit(traceInterruptionRow({ reason: "user", scope: "turn" }));
  turn.emit({
    type: "assistant_done",
    text,
    stopped: true,
    ...incompleteOf(issues),
    ...takeTiming(turn),
  });
  return { text, stopped: true, usage: usage.snapshot() };
}

export function exhaustionReply(
  turn: TurnScope,
  reason: TurnExhaustion,
  rounds: number,
  plan: readonly PlanStep[],
): TurnResult {
  const { issues, ranTools, steps, usage } = turn;
  const told = exhaustionMessage({ reason, steps, plan });
  // The limit's own message comes first. Notices about issues follow after a blank line, and only
  // if there are any.
  const text = issues.length > 0 ? `${told}\n\n${endNotice(issues, { ranTools })}` : told;
  turn.messages.push({ role: "assistant", content: text });
  turn.emit({
    type: "assistant_done",
    text,
    truncated: true,
    ...incompleteOf(issues),
    exhaustion: reason.kind,
    ...takeTiming(turn),
  });
  // Unlike a stopped turn, this one also reports its rounds, as the caller counted them.
  return { text, rounds, truncated: true, usage: usage.snapshot() };
}
