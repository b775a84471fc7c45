/** The messages with which a turn begins. */
import { textOf } from "../../../common/records.ts";
import {
  type ChatMessage,
  type ContentPart,
  imagePart,
  isTextPart,
  textPart,
} from "../../../common/sessions/chatMessage.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { cleanText, joinPromptParts } from "../../../common/text/text.ts";
import { refreshDateLine, stripDateLines } from "./dateLine.ts";
import { buildSystemPrompt, type SettledSwitches, type TurnSwitches } from "./systemPrompt.ts";
import { renderToolMentions } from "./toolMentions.ts";

/** What the system message of a conversation is put together from, besides what each turn brings anew. */
export interface SettledPrompt {
  context: DesktopContext;
  switches: SettledSwitches;
  /** What memory, project and connectors have to say. */
  notes: readonly string[];
}

/** They go with their conversation. */
const settledPrompts = new WeakMap<readonly ChatMessage[], SettledPrompt>();

/**
 * The first turn of a conversation settles what the model is told; later ones only bring time, tools and folder up to
 * date. As long as these are the same, so is every byte, and the model service needn't read the conversation again.
 */
export function prepareSystemMessage(
  messages: ChatMessage[],
  given: SettledPrompt,
  turn: TurnSwitches,
): void {
  const place = messages.findIndex(({ role }) => role === "system");
  if (place < 0) settledPrompts.set(messages, given);
  const settled = settledPrompts.get(messages);
  if (!settled) {
    refreshForeignMessages(messages, turn.now ?? Date.now(), textOf(given.context.timeZone));
    return;
  }
  const { context, switches, notes } = settled;
  const main = buildSystemPrompt(context, { ...switches, ...turn });
  const content = joinPromptParts(main, ...notes.map(stripDateLines));
  if (place < 0) messages.unshift({ role: "system", content });
  else if (messages[place]?.content !== content) messages[place] = { role: "system", content };
}

/** In a system message that somebody else wrote, only a date and the count of a past turn's rounds grow old. */
function refreshForeignMessages(messages: ChatMessage[], now: number | Date, timeZone: string): void {
  const refresh = (text: string) => stripRoundNotice(refreshDateLine(text, now, timeZone));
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

const roundNotice = /^You have \d+ rounds of tool use for this message\./;

function stripRoundNotice(text: string): string {
  const lines = text.split("\n");
  return lines.filter((line) => !roundNotice.test(line)).join("\n");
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
