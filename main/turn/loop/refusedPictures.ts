/** A service that can't take a message's pictures refuses the whole message: the text is then sent alone. */
import { errorText } from "../../../common/records.ts";
import { type ChatMessage, isTextPart, textPart } from "../../../common/sessions/chatMessage.ts";
import { NoOutputBudgetError, RequestBodyTooLargeError } from "../../core/model/requestBudget.ts";

export const refusedPicturesText =
  "Mivo sent your message without its pictures, since the model service didn't take them.";

/** Whether leaving pictures out may help. */
export function isPictureRefusal(error: unknown): boolean {
  return (
    error instanceof RequestBodyTooLargeError ||
    error instanceof NoOutputBudgetError ||
    /^morvane: (?:400|413|415|422)\b/.test(errorText(error))
  );
}

/** Takes the pictures out of the last message of the user; false when it has none. */
export function dropPictures(messages: ChatMessage[]): boolean {
  const at = messages.findLastIndex(({ role }) => role === "user");
  const message = messages[at];
  if (!message || !Array.isArray(message.content) || message.content.every(isTextPart)) return false;
  const note = textPart("(The pictures of this message could not be sent, so you don't see them.)");
  messages[at] = { ...message, content: [...message.content.filter(isTextPart), note] };
  return true;
}
