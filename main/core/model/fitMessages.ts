/** Shortens the texts of a chat request until it fits the model's context window. */
import {
  type ChatMessage,
  type ContentPart,
  type FunctionSpec,
  isTextPart,
  textPart,
} from "../../../common/sessions/chatMessage.ts";
import { clipMiddleToBytes } from "./clipToBytes.ts";
import { contextWindow } from "./contextWindow.ts";
import { largestCap, maxTokensFor } from "./requestBudget.ts";
import {
  bytesInCall,
  bytesPerToken,
  changeLongTexts,
  estimateRequest,
  estimateTools,
  fittableText,
  sizeOf,
  sum,
  tokensPerImage,
} from "./requestSize.ts";

/** The messages with their texts fitted beside an answer of `maxTokens` and the tools; `asked` is what the user said last. */
export function fitMessages(
  messages: readonly ChatMessage[],
  maxTokens: unknown,
  window = contextWindow(),
  tools: readonly FunctionSpec[] = [],
  asked = lastOfUser(messages),
): ChatMessage[] {
  const output = maxTokensFor(maxTokens, committedTokens(messages, tools), window);
  const whole = messages.map(withOneText);
  const last = asked && whole[messages.indexOf(asked)];
  return shortenMessages(whole, window - output - estimateTools(tools), last);
}

function lastOfUser(messages: readonly ChatMessage[]): ChatMessage | undefined {
  return messages.findLast(({ role }) => role === "user");
}

/** What a request takes that can't be shortened. */
export function committedTokens(messages: readonly ChatMessage[], tools: readonly FunctionSpec[]): number {
  const sizes = messages.map(sizeOf);
  const bytes = sum(sizes.map((size) => size.bytes - sum(size.texts)));
  const images = sum(sizes.map((size) => size.images));
  return Math.ceil(Math.max(0, bytes) / bytesPerToken) + images * tokensPerImage + estimateTools(tools);
}

/**
 * The messages within so many tokens, as far as their texts can give way: the longest first, those of the system only when
 * the others are down to half of the room, and what the user said last only when it takes more than half of theirs.
 */
export function shortenMessages(
  messages: readonly ChatMessage[],
  tokens: number,
  last = lastOfUser(messages),
): ChatMessage[] {
  const excess = estimateRequest(messages) - tokens;
  if (excess <= 0) return [...messages];
  const textsOf = (matches: (message: ChatMessage) => boolean) =>
    messages.flatMap((message) => (matches(message) ? sizeOf(message).texts : []));
  const asked = textsOf((message) => message === last);
  const system = textsOf(({ role }) => role === "system");
  const others = textsOf((message) => message !== last && message.role !== "system");
  const room = Math.max(0, sum(system) + sum(asked) + sum(others) - excess * bytesPerToken);
  const othersRoom = Math.min(sum(asked) + sum(others), Math.max(room - sum(system), Math.floor(room / 2)));
  const isSpared = sum(asked) <= othersRoom / 2;
  const othersCap = isSpared
    ? largestCap(others, othersRoom - sum(asked))
    : largestCap([...asked, ...others], othersRoom);
  const systemCap = largestCap(system, room - othersRoom);
  return messages.map((message) => {
    if (isSpared && message === last) return message;
    return shortened(message, message.role === "system" ? systemCap : othersCap);
  });
}

/** A message that needn't change stays the same record, by which it is known again. */
function shortened(message: ChatMessage, maxBytes: number): ChatMessage {
  if (sizeOf(message).texts.every((bytes) => bytes <= maxBytes)) return message;
  const text = fittableText(message);
  const calls = message.tool_calls?.map((call) =>
    changeLongTexts(call, (long) => {
      const share = maxBytes / bytesInCall(long);
      return share < 1 ? clipMiddleToBytes(long, Math.floor(Buffer.byteLength(long) * share)) : long;
    }),
  );
  return {
    ...(text === null ? message : withText(message, clipMiddleToBytes(text, maxBytes))),
    ...(calls && { tool_calls: calls }),
  };
}

function withOneText(message: ChatMessage): ChatMessage {
  const { content } = message;
  const isOne = !Array.isArray(content) || content.filter(isTextPart).length <= 1;
  return isOne ? message : withText(message, fittableText(message) ?? "");
}

/** The first text part takes all the text; images keep their places. */
function withText(message: ChatMessage, text: string): ChatMessage {
  if (!Array.isArray(message.content)) return { ...message, content: text };
  const first = message.content.findIndex(isTextPart);
  const content = message.content.flatMap((part, index): ContentPart[] => {
    if (index === first) return [textPart(text)];
    return isTextPart(part) ? [] : [part];
  });
  return { ...message, content };
}
