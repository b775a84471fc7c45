/** Stores what the model is sent, but only what is new since the conversation's last request. */
import { createHash } from "node:crypto";
import type { ChatMessage, FunctionSpec, ToolChoice } from "../../../common/sessions/chatMessage.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { traceModelRequestRow } from "../../core/sessions/trace/traceRows.ts";

interface LastRequest {
  tools: string;
  messages: string[];
}

/** Both go with what they belong to. Messages are replaced, never changed, so that their hashes hold. */
const lastRequests = new WeakMap<object, LastRequest>();
const messageHashes = new WeakMap<ChatMessage, string>();

export function traceModelRequest(
  conversation: object,
  {
    round,
    messages,
    tools,
    toolChoice,
  }: {
    round: number;
    messages: readonly ChatMessage[];
    tools: readonly FunctionSpec[];
    toolChoice?: ToolChoice;
  },
): SessionEvent {
  const last = lastRequests.get(conversation) ?? { tools: "", messages: [] };
  const sent = { tools: hashOf(tools), messages: messages.map(hashOfMessage) };
  lastRequests.set(conversation, sent);
  const changed = sent.messages.findIndex((hash, index) => hash !== last.messages[index]);
  const fromIndex = changed < 0 ? sent.messages.length : changed;
  return traceModelRequestRow({
    round,
    fromIndex,
    messages: messages.slice(fromIndex),
    ...(sent.tools !== last.tools && { tools }),
    toolChoice,
  });
}

function hashOfMessage(message: ChatMessage): string {
  const known = messageHashes.get(message) ?? hashOf(message);
  messageHashes.set(message, known);
  return known;
}

function hashOf(value: unknown): string {
  return createHash("sha256").update(JSON.stringify(value)).digest("base64");
}
