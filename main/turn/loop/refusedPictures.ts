/** A service that can't take a conversation's pictures refuses all of it: it is then asked with fewer of them. */
import { type ChatMessage, isTextPart, textPart } from "../../../common/sessions/chatMessage.ts";
import { hasStatus } from "../../core/model/modelServiceError.ts";
import { NoOutputBudgetError, RequestBodyTooLargeError } from "../../core/model/requestBudget.ts";

const ownPicturesText =
  "Mivo sent your message without its pictures, since the model service didn't take them.";
const earlierPicturesText =
  "Mivo left out earlier pictures of this chat, since the model service didn't take them any more.";
const leftOutText = "(The pictures of this message could not be sent, so you don't see them.)";

/**
 * Asks until the conversation is taken; `own` is the place of the turn's message in it. What had to go for that stays
 * away, and `tell` is given what the user is to know. When pictures weren't to blame, all of them come back.
 */
export async function askWithFewerPictures<Reply>(
  ask: () => Promise<Reply>,
  { messages, own, tell }: { messages: ChatMessage[]; own: number; tell(note: string): void },
): Promise<Reply> {
  try {
    return await ask();
  } catch (error) {
    const whole = [...messages];
    let reason = error;
    for (const leftOut of choicesOf(messages, own, error)) {
      for (const at of leftOut) messages[at] = withoutPictures(whole[at] as ChatMessage);
      try {
        const reply = await ask();
        if (leftOut.includes(own)) tell(ownPicturesText);
        if (leftOut.some((at) => at !== own)) tell(earlierPicturesText);
        return reply;
      } catch (again) {
        if (isTooLarge(again) || isRefused(again)) continue;
        reason = again;
        break;
      }
    }
    messages.splice(0, whole.length, ...whole);
    throw reason;
  }
}

/** Which messages to try without their pictures, each choice with more of them than the one before. */
function choicesOf(messages: readonly ChatMessage[], own: number, error: unknown): number[][] {
  const pictured = messages.flatMap((message, at) => (hasPictures(message) ? [at] : []));
  if (isTooLarge(error)) return pictured.map((_, index) => pictured.slice(0, index + 1));
  if (!isRefused(error) || pictured.length === 0) return [];
  return pictured.length > 1 && pictured.includes(own) ? [[own], pictured] : [pictured];
}

function isTooLarge(error: unknown): boolean {
  return (
    error instanceof RequestBodyTooLargeError || error instanceof NoOutputBudgetError || hasStatus(error, 413)
  );
}

function isRefused(error: unknown): boolean {
  return hasStatus(error, 400, 415, 422);
}

function hasPictures({ content }: ChatMessage): boolean {
  return Array.isArray(content) && !content.every(isTextPart);
}

function withoutPictures(message: ChatMessage): ChatMessage {
  const texts = Array.isArray(message.content) ? message.content.filter(isTextPart) : [];
  const text = [...texts.map((part) => part.text), leftOutText].join("\n\n");
  return { ...message, content: [textPart(text)] };
}
