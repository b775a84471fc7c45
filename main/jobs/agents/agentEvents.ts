/** What a coding agent that runs within the program tells while it works. */
import type { QuestionRequest } from "../../../common/jobs/agentQuestion.ts";
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import { textUpTo } from "../../../common/text/text.ts";

/**
 * Within one run, a question and its question-resolved are paired by requestId. Only finished
 * carries a status, while an error carries just its message.
 */
export type AgentJobEvent =
  | { type: "started"; sessionId: string }
  | { type: "message"; text: string }
  | { type: "tool-call"; name: string; input: UnknownRecord }
  | { type: "question"; request: QuestionRequest }
  | { type: "question-resolved"; requestId: string }
  | { type: "finished"; status: "done" | "failed"; resultText: string }
  | { type: "error"; message: string };

const maxTextCharacters = 4000;

/** One message of the agent's library as events; none for what isn't known. */
export function agentStreamEvents(message: unknown): AgentJobEvent[] {
  // Messages come in unchecked, so each level is tested before its fields are read, and an
  // unexpected shape gives no events instead of throwing.
  if (!isRecord(message)) return [];
  const { type, subtype } = message;
  if (type === "system" && subtype === "init") {
    return [{ type: "started", sessionId: textUpTo(message.session_id, 256) }];
  }
  if (type === "assistant") return assistantMessageEvents(message);
  if (type === "stream_event") return textEvents(deltaText(message.event));
  if (type === "result") {
    const { errors, result } = message;
    // Entries that aren't strings are dropped: ["a", 3, "b"] becomes "a; b". Without an array this
    // is false, and without strings it is empty, so the failure text falls back to result and then
    // to subtype.
    const told = Array.isArray(errors) && errors.filter((error) => typeof error === "string").join("; ");
    // Any subtype other than "success" counts as failed, including one that is absent.
    return subtype === "success"
      ? [{ type: "finished", status: "done", resultText: textUpTo(result, maxTextCharacters) }]
      : [
          {
            type: "finished",
            status: "failed",
            resultText: textUpTo(told || result || subtype, maxTextCharacters),
          },
        ];
  }
  if (type === "error") {
    const text = textUpTo(message.message || message.error, maxTextCharacters);
    return text ? [{ type: "error", message: text }] : [];
  }
  return [];
}

function assistantMessageEvents({ message }: UnknownRecord): AgentJobEvent[] {
  const parts = isRecord(message) && Array.isArray(message.content) ? message.content : [];
  // One message can hold several parts; they become events in the same order, and parts of other
  // types vanish.
  return parts.filter(isRecord).flatMap((part): AgentJobEvent[] => {
    if (part.type === "text") return textEvents(part.text);
    const name = part.type === "tool_use" ? textUpTo(part.name, 128) : "";
    // A tool call without a name is dropped, but one without a usable input is kept with an empty
    // one.
    return name ? [{ type: "tool-call", name, input: isRecord(part.input) ? part.input : {} }] : [];
  });
}

/**
 * Only text deltas pass; other stream events give an empty string, which textEvents turns into no
 * event.
 */
function deltaText(event: unknown): unknown {
  const delta = isRecord(event) && event.type === "content_block_delta" ? event.delta : null;
  return isRecord(delta) && delta.type === "text_delta" ? delta.text : "";
}

function textEvents(value: unknown): AgentJobEvent[] {
  const text = textUpTo(value, maxTextCharacters);
  return text ? [{ type: "message", text }] : [];
}
