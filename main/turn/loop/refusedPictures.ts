/** A service that can't take a conversation's pictures refuses all of it: the text is then sent without them. */
import { type ChatMessage, isTextPart, textPart } from "../../../common/sessions/chatMessage.ts";
import { hasStatus } from "../../core/model/modelServiceError.ts";
import { NoOutputBudgetError, RequestBodyTooLargeError } from "../../core/model/requestBudget.ts";

const ownPicturesText =
  "Mivo sent your message without its pictures, since the model service didn't take them.";
const earlierPicturesText =
  "Mivo left out earlier pictures of this chat, since the model service didn't take them any more.";

/**
 * Takes pictures out of a conversation that was refused: those of a turn's own message, then the oldest. Answers what the
 * user is to know; null when there are none, or when they aren't to blame.
 */
export function leaveOutPictures(
  messages: ChatMessage[],
  error: unknown,
  isFirstRequest: boolean,
): string | null {
  const isTooLarge =
    error instanceof RequestBodyTooLargeError ||
    error instanceof NoOutputBudgetError ||
    hasStatus(error, 413);
  // Later requests of a turn hold no new pictures, but may have grown.
  const mayBeRefused = isFirstRequest && hasStatus(error, 400, 415, 422);
  if (!isTooLarge && !mayBeRefused) return null;
  const own = messages.findLastIndex(({ role }) => role === "user");
  const isOwn = isFirstRequest && hasPictures(messages[own]);
  const at = isOwn ? own : messages.findIndex(hasPictures);
  const message = messages[at];
  if (!message || !Array.isArray(message.content)) return null;
  const note = textPart("(The pictures of this message could not be sent, so you don't see them.)");
  messages[at] = { ...message, content: [...message.content.filter(isTextPart), note] };
  return isOwn ? ownPicturesText : earlierPicturesText;
}

function hasPictures(message: ChatMessage | undefined): boolean {
  return Array.isArray(message?.content) && !message.content.every(isTextPart);
}
