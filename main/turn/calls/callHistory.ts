import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";

const cancelledCallText = "[cancelled by user]";

/**
 * The conversation as it is sent. A stopped turn leaves calls without an answer, and strict services refuse such a
 * history.
 */
export function withAnsweredCalls(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const missing = new Map<number, ChatMessage[]>();
  messages.forEach(({ tool_calls = [] }, index) => {
    if (tool_calls.length === 0) return;
    let end = index + 1;
    const answered = new Set<string | undefined>();
    for (; messages[end]?.role === "tool"; end++) answered.add(messages[end]?.tool_call_id);
    const lost = tool_calls.filter(({ id }) => !answered.has(id)).map(({ id }) => cancelledCall(id));
    if (lost.length > 0) missing.set(end, lost);
  });
  if (missing.size === 0) return messages;
  const end = missing.get(messages.length) ?? [];
  return [...messages.flatMap((message, index) => [...(missing.get(index) ?? []), message]), ...end];
}

export function cancelledCall(id: string): ChatMessage {
  return { role: "tool", tool_call_id: id, content: cancelledCallText };
}
