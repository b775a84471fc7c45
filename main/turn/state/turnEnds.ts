/** The ends of a turn: it has an answer, the user stopped it, or it ran into a limit. */

import type { UnknownRecord } from "../../../common/records.ts";
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import { type PlanStep, unfinishedPlanNotice } from "../../../common/sessions/planBoard.ts";
import { fenceThirdPartyText, modelAuthor } from "../../../common/text/fences.ts";
import { joinPromptParts } from "../../../common/text/text.ts";
import { traceInterruptionRow } from "../../core/sessions/trace/traceRows.ts";
import { type CallIssue, replyReasoning } from "./toolCallParsing.ts";
import type { TurnExhaustion } from "./turnBudget.ts";
import { endNotice, exhaustionMessage } from "./turnNotices.ts";
import type { TurnResult } from "./turnRequest.ts";
import { type TurnScope, takeTiming } from "./turnScope.ts";

export const stoppedText = "Stopped at your request.";

interface AnswerEnd {
  round: number;
  /** The steps of the plan that are not done. */
  open: readonly PlanStep[];
  /**
   * Joined to the answer outside the fence that marks the model's words.
   */
  offerNotes: string;
  /** The reply's text, as far as it is one for people. */
  said: string;
}

export function answerReply(
  turn: TurnScope,
  { message, finishReason }: { message: ChatMessage; finishReason: string | null },
  { round, open, offerNotes, said }: AnswerEnd,
): TurnResult {
  const { issues, ranTools, messages, emit, usage, heldAnswer } = turn;
  // The reply may repeat what was held back earlier, and then it is used alone so that nothing
  // appears twice: held "A" with reply "A B" gives "A B", while reply "B" gets "A" put before it.
  // An empty held answer is contained in every string, so the reply stands as it is.
  const own = said.includes(heldAnswer) ? said : joinPromptParts(heldAnswer, said);
  const incomplete = incompleteAnswer(issues, finishReason, own);
  const notices = [
    incomplete && endNotice(issues, { ranTools, finishReason }),
    open.length > 0 && unfinishedPlanNotice(open),
  ].filter(Boolean);
  // As soon as there is a notice, the model's words are fenced under its name, so that they can't
  // be mistaken for what the program says about them. Without one, the answer stays plain.
  const text =
    notices.length > 0
      ? fenceThirdPartyText(joinPromptParts(...notices, offerNotes), {
          author: modelAuthor,
          text: own,
          separator: "\n\n",
        })
      : joinPromptParts(own, offerNotes);
  const reasoning = replyReasoning(message);
  // The conversation, the event and the result all get the same text, so notices are also part of
  // what later messages build on. The reasoning goes into the event only.
  messages.push({ role: "assistant", content: text });
  emit({
    type: "assistant_done",
    text,
    ...(reasoning && { reasoning }),
    ...(incomplete && { incomplete }),
    ...takeTiming(turn),
  });
  // The result says only that the answer is incomplete; the reason and the tool are in the event.
  return { text, rounds: round, usage: usage.snapshot(), ...(incomplete && { incomplete: true }) };
}

function incompleteAnswer(
  [issue]: readonly CallIssue[],
  finishReason: string | null,
  text: string,
): { reason: string; tool: string | null } | null {
  // The first unusable call outranks the finish reason, and a cut outranks an empty text: an empty
  // reply that stopped at "length" is "cut_off", not "no_answer".
  if (issue) return issue;
  if (finishReason === "length") return { reason: "cut_off", tool: null };
  return text.trim() ? null : { reason: "no_answer", tool: null };
}

/** A turn that fails has no last message, but what it had answered by then is the user's. */
export function tellHeldAnswer({ heldAnswer, emit }: TurnScope): void {
  // Only the event is sent; the conversation gets no message here. A blank held answer sends
  // nothing.
  if (heldAnswer.trim()) emit({ type: "assistant_done", text: heldAnswer });
}

export function stopReply(turn: TurnScope): TurnResult {
  // The interruption is put on the trace before `endTurn` sends the closing message, so the record
  // shows the cause ahead of its effect.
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
  // The kind of limit goes out with the event only. The caller gets `truncated` and `rounds`, the
  // two fields that `effortEscalation` reads to decide on another try.
  const text = endTurn(turn, told, { truncated: true, exhaustion: reason.kind });
  return { text, rounds, truncated: true, usage: turn.usage.snapshot() };
}

/** The turn's last message: what is told, and which call couldn't run. */
function endTurn(turn: TurnScope, told: string, fields: UnknownRecord): string {
  const { issues, ranTools, messages, emit, heldAnswer } = turn;
  // Undefined when there were no issues, which leaves out both the notice and the event's
  // `incomplete` field.
  const [incomplete] = issues;
  // What the model had already answered comes first, then why the turn ended, then the call that
  // couldn't run.
  const text = joinPromptParts(heldAnswer, told, incomplete && endNotice(issues, { ranTools }));
  messages.push({ role: "assistant", content: text });
  emit({ type: "assistant_done", text, ...fields, ...(incomplete && { incomplete }), ...takeTiming(turn) });
  return text;
}
