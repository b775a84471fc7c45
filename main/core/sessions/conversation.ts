/** Rebuilds what the model is to remember of a stored session. */
import { type ChatMessage, isTextPart, textPart } from "../../../common/chatMessage.ts";
import { hookEventFence } from "../../../common/fences.ts";
import { textOf } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessionEvent.ts";

export interface HookOriginRecord {
  hookId: string;
  hookRevision: unknown;
  invocationId: unknown;
}

/** Null when nobody has asked anything in the session. */
export function rebuildConversation(
  rows: readonly SessionEvent[],
  systemPrompt: string,
): { messages: ChatMessage[]; hook: HookOriginRecord | null } | null {
  if (!rows.some(({ type }) => type === "user_prompt")) return null;
  const started = rows.find(({ type, hookId }) => type === "session_started" && hookId);
  const hook = started && {
    hookId: textOf(started.hookId),
    hookRevision: started.hookRevision,
    invocationId: started.hookInvocationId,
  };
  return { messages: conversationFromLog(rows, systemPrompt), hook: hook ?? null };
}

/** Prompts and answers; what tools did is left out. */
export function conversationFromLog(rows: readonly SessionEvent[], systemPrompt: string): ChatMessage[] {
  const messages: ChatMessage[] = systemPrompt ? [{ role: "system", content: systemPrompt }] : [];
  for (const row of rows) {
    if (row.type === "user_prompt" && typeof row.text === "string") {
      messages.push({ role: "user", content: [textPart(row.text)] });
    } else if (row.type === "assistant_done" && typeof row.text === "string") {
      messages.push({ role: "assistant", content: row.text });
    } else if (row.type === "hook_event") addHookEvent(messages.at(-1), row);
  }
  return messages;
}

/** A hook's event belongs to the prompt before it. */
function addHookEvent(message: ChatMessage | undefined, row: SessionEvent): void {
  if (message?.role !== "user" || !Array.isArray(message.content)) return;
  const prompt = message.content.find(isTextPart);
  if (!prompt) return;
  const event = {
    eventId: row.eventId || row.sourceEventId || "",
    type: row.eventType || "",
    summary: row.summary || "",
    payload: row.payload ?? null,
  };
  prompt.text += `\n\n${hookEventFence(event)}`;
}
