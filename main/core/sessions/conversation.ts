/** Rebuilds what the model is to remember of a stored session. */

import { textOf } from "../../../common/records.ts";
import { type ChatMessage, isTextPart, textPart } from "../../../common/sessions/chatMessage.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { fenceThirdPartyText, hookEventFence } from "../../../common/text/fences.ts";

export interface HookOriginRecord {
  hookId: string;
  hookRevision: unknown;
  invocationId: unknown;
}

/** Null when nobody has asked anything in the session. */
export function rebuildConversation(
  rows: readonly StoredEvent[],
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

/** Prompts, answers and what the user took back; what tools did is left out. */
export function conversationFromLog(rows: readonly StoredEvent[], systemPrompt: string): ChatMessage[] {
  const messages: ChatMessage[] = systemPrompt ? [{ role: "system", content: systemPrompt }] : [];
  for (const row of rows) {
    if (row.type === "user_prompt" && typeof row.text === "string") {
      messages.push({ role: "user", content: [textPart(row.text)] });
    } else if (row.type === "assistant_done" && typeof row.text === "string") {
      const { text, quoted } = row;
      const content = quoted ? fenceThirdPartyText("", { fallbackAuthor: "other people", text }) : text;
      messages.push({ role: "assistant", content });
    } else if (row.type === "file_rewind") messages.push(...rewindNews(row));
    else if (row.type === "hook_event") addHookEvent(messages.at(-1), row);
  }
  return messages;
}

/** What the model hears when the user put files back: it still takes its changes for made. */
function rewindNews({ restored }: StoredEvent): ChatMessage[] {
  const paths = Array.isArray(restored) ? restored.filter((path) => typeof path === "string") : [];
  if (paths.length === 0) return [];
  const text = `The user undid the changes that you made to these files; they are as they were before that turn:\n${paths.join("\n")}`;
  return [{ role: "user", content: [textPart(text)] }];
}

/** A hook's event belongs to the prompt before it. */
function addHookEvent(message: ChatMessage | undefined, row: StoredEvent): void {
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
