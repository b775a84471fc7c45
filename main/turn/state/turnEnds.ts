/** The two ends of a turn that has no answer: the user stopped it, or it ran into a limit. */

import type { UnknownRecord } from "../../../common/records.ts";
import type { PlanStep } from "../../../common/sessions/planBoard.ts";
import { traceInterruptionRow } from "../../core/sessions/trace/traceRows.ts";
import type { TurnExhaustion } from "./turnBudget.ts";
import { endNotice, exhaustionMessage } from "./turnNotices.ts";
import type { TurnResult } from "./turnRequest.ts";
import { type TurnScope, takeTiming } from "./turnScope.ts";

export const stoppedText = "Stopped at your request.";

export function stopReply(turn: TurnScope): TurnResult {
  turn.emit(traceInterruptionRow({ reason: "user", scope: "turn" }));
  const text = endTurn(turn, stoppedText, { stopped: true });
  return { text, stopped: true, usage: turn.usage.snapshot() };
}

export function exhaustionReply(
  turn: TurnScope,
  reason: TurnExhaustion,
  rounds: number,
  plan: readonly PlanStep[],
): TurnResult {
  const told = exhaustionMessage({ reason, steps: turn.steps, plan });
  const text = endTurn(turn, told, { truncated: true, exhaustion: reason.kind });
  return { text, rounds, truncated: true, usage: turn.usage.snapshot() };
}

/** The turn's last message: what is told, and which call couldn't run. */
function endTurn(turn: TurnScope, told: string, fields: UnknownRecord): string {
  const { issues, ranTools, messages, emit } = turn;
  const [incomplete] = issues;
  const text = incomplete ? `${told}\n\n${endNotice(issues, { ranTools })}` : told;
  messages.push({ role: "assistant", content: text });
  emit({ type: "assistant_done", text, ...fields, ...(incomplete && { incomplete }), ...takeTiming(turn) });
  return text;
}
