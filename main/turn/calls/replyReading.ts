/** What a reply of the model means for its turn. What the model did wrong it is told, so that it can try again. */
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import {
  type CallIssue,
  detectUnparsedCallSyntax,
  findUnusableCalls,
  parseToolCalls,
  replyText,
  type UsableCall,
} from "../state/toolCallParsing.ts";
import type { TurnScope } from "../state/turnScope.ts";

const advice: Record<CallIssue["reason"], string> = {
  cut_off:
    "your reply was cut off at its limit before this call was complete. Write a long file in pieces: create it with its first part, then add one more part with each call.",
  unreadable_arguments: "its arguments are not valid JSON. Send it again with valid JSON.",
  unnamed: "it has no tool name. Send it again with the name of a tool that you were given.",
  unknown_tool: "there is no tool of this name. Use the tools that you were given.",
  invalid_arguments: "its arguments do not fit the tool. Send it again as the tool's parameters say.",
  unparsed_call_syntax:
    "it was written out as text. Call the tool itself, or answer in words; the user does not see your last reply.",
};

export interface ReplyReading {
  calls: UsableCall[];
  /** For the user; empty when the reply is no text for people. */
  text: string;
  /** Something in it can't be used, for the first time in a row. */
  mayTryAgain: boolean;
  /** The reply as the conversation keeps it, with an answer to each call that can't run. */
  messages: ChatMessage[];
}

export function readReply(
  { message, finishReason }: { message: ChatMessage; finishReason: string | null },
  names: ReadonlySet<string>,
  turn: Pick<TurnScope, "issues">,
): ReplyReading {
  const calls = parseToolCalls(message, names);
  const unusable = findUnusableCalls(message, names, finishReason);
  const content = replyText(message);
  const unparsed = calls.length === 0 ? detectUnparsedCallSyntax(content ?? "") : null;
  const issues = unusable.map(({ tool, reason }): CallIssue => ({ tool, reason }));
  if (unparsed) issues.push(unparsed);

  const mayTryAgain = issues.length > 0 && turn.issues.length === 0;
  turn.issues = issues.length > 0 ? [...turn.issues, ...issues] : [];
  const wires = [...calls, ...unusable].map(({ wire }) => wire);
  const answers = unusable.map(({ wire, reason }): ChatMessage => {
    return { role: "tool", tool_call_id: wire.id, content: notRun(reason) };
  });
  return {
    calls,
    text: unparsed ? "" : (content ?? ""),
    mayTryAgain,
    messages: [
      { role: "assistant", content, ...(wires.length > 0 && { tool_calls: wires }) },
      ...answers,
      ...(unparsed ? [{ role: "user" as const, content: notRun(unparsed.reason) }] : []),
    ],
  };
}

function notRun(reason: CallIssue["reason"]): string {
  return `[not run] This call was not run: ${advice[reason]}`;
}
