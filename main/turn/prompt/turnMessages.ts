/** The messages with which a turn begins. */
import {
  type ChatMessage,
  type ContentPart,
  imagePart,
  isTextPart,
  textPart,
} from "../../../common/sessions/chatMessage.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { cleanText } from "../../../common/text/text.ts";
import { stripDateLines } from "./dateLine.ts";
import { buildSystemPrompt, type PromptSwitches, refreshSystemText } from "./systemPrompt.ts";
import { renderToolMentions } from "./toolMentions.ts";

/** Only the first turn of a conversation says what the model is told; later ones bring its date and abilities up to date. */
export function prepareSystemMessage(
  messages: ChatMessage[],
  context: DesktopContext,
  switches: PromptSwitches,
  notes: readonly string[],
): void {
  const isFirst = !messages.some(({ role }) => role === "system");
  if (isFirst) {
    const parts = [buildSystemPrompt(context, switches), ...notes.map(stripDateLines)];
    messages.unshift({ role: "system", content: parts.filter((part) => part.trim()).join("\n\n") });
    return;
  }
  const refresh = (text: string) => refreshSystemText(text, context, switches);
  messages.forEach((message, index) => {
    if (message.role !== "system" || message.content === null) return;
    const { content } = message;
    if (typeof content === "string") {
      const fresh = refresh(content);
      if (fresh !== content) messages[index] = { ...message, content: fresh };
    } else if (content.some(isTextPart)) {
      const parts = content.map((part) => (isTextPart(part) ? textPart(refresh(part.text)) : part));
      messages[index] = { ...message, content: parts };
    }
  });
}

export function userMessage(
  messages: readonly ChatMessage[],
  {
    prompt,
    context,
    screenshotDataUrl,
    imageDataUrls = [],
  }: {
    prompt: string;
    context: DesktopContext;
    screenshotDataUrl?: string;
    imageDataUrls?: readonly string[];
  },
): ChatMessage {
  const isFirst = !messages.some(({ role }) => role === "user");
  const label = [context.frontApp, context.windowTitle]
    .map((part) => cleanText(part))
    .filter(Boolean)
    .join(" — ");
  const where =
    isFirst && label ? `\n\n(${screenshotDataUrl ? "Captured over" : "Active window"}: ${label})` : "";
  const images = [screenshotDataUrl ?? "", ...imageDataUrls].filter(Boolean);
  const text = textPart(renderToolMentions(prompt) + where);
  const content: ContentPart[] = [text, ...images.map((url) => imagePart(url))];
  return { role: "user", content };
}
