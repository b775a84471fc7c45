/** Fits a chat request into the model's context window and the service's body limit, without a tokenizer. */
import {
  type ChatMessage,
  type ContentPart,
  imagePartUrl,
  isTextPart,
  textPart,
} from "../../../common/sessions/chatMessage.ts";
import { clipToBytes } from "./clipToBytes.ts";
import { contextWindow } from "./contextWindow.ts";

const requestBodyCap = 2_097_152;
export const defaultMaxTokens = 2048;
export const tokensPerImage = 300;
const bytesPerToken = 4;
const tokensPerMessage = 4;
const tokensPerRequest = 8;
const outputReserveCap = 4096;

export class NoOutputBudgetError extends Error {
  override readonly name = "NoOutputBudgetError";
  readonly committedInputTokens: number;

  constructor(committedInputTokens: number, window: number) {
    super(
      `committed input (${committedInputTokens} tokens) leaves no room for output within the ${window}-token context window. Start a new chat, or remove attached images — they are charged in full and cannot be shortened. Lowering max_tokens does not help: the input alone already fills the window.`,
    );
    this.committedInputTokens = committedInputTokens;
  }
}

export class RequestBodyTooLargeError extends Error {
  override readonly name = "RequestBodyTooLargeError";
  readonly bytes: number;
  readonly cap: number;
  readonly imageBytes: number;
  readonly imageCount: number;

  constructor(bytes: number, cap: number, imageBytes: number, imageCount: number) {
    const images = imageCount === 1 ? "attached image accounts" : "attached images account";
    const remedy = imageCount
      ? ` ${imageCount} ${images} for ${mebibytes(imageBytes)} of that. Send this turn without the image, or start a new conversation so earlier screenshots are not sent again.`
      : " Start a new conversation, or ask for less at once.";
    super(
      `this request is ${mebibytes(bytes)}, over the ${mebibytes(cap)} the service accepts (it refuses a larger body outright, without reading it).${remedy}`,
    );
    this.bytes = bytes;
    this.cap = cap;
    this.imageBytes = imageBytes;
    this.imageCount = imageCount;
  }
}

/** Tokens of a whole request with these texts. */
export function estimateTokens(texts: readonly string[]): number {
  return tokensPerRequest + estimateMessageTokens(texts);
}

export function estimateMessageTokens(texts: readonly string[]): number {
  const bytes = texts.reduce((sum, text) => sum + Buffer.byteLength(text), 0);
  return tokensPerMessage * texts.length + Math.ceil(bytes / bytesPerToken);
}

/** What is kept free of output, so that the input has room. */
export function outputReserve(window = contextWindow()): number {
  return Math.min(outputReserveCap, Math.max(0, Math.floor(window / 2)));
}

/** The `max_tokens` to send beside input that can't be shortened. */
export function maxTokensFor(requested: unknown, committedTokens = 0, window = contextWindow()): number {
  const committed = outputReserve(window) + Math.max(0, Math.ceil(committedTokens));
  const room = window - committed;
  if (room < 1) throw new NoOutputBudgetError(committed, window);
  if (typeof requested !== "number" || !Number.isFinite(requested)) return Math.min(defaultMaxTokens, room);
  return Math.max(1, Math.min(Math.floor(requested), room));
}

/** Clips the longest texts to one common length, so that all together fit the budget. */
export function apportionTextBudget(texts: readonly string[], tokenBudget: number): string[] {
  const budget =
    Math.max(0, tokenBudget - tokensPerRequest - tokensPerMessage * texts.length) * bytesPerToken;
  const sizes = texts.map((text) => Buffer.byteLength(text));
  if (sum(sizes) <= budget) return [...texts];

  const cap = largestCap(sizes, budget);
  const shares = sizes.map((size) => Math.min(size, cap));
  let unused = budget - sum(shares);
  return texts.map((text, index) => {
    const size = sizes[index] ?? 0;
    const share = shares[index] ?? 0;
    const extra = Math.min(unused, size - share);
    unused -= extra;
    return clipToBytes(text, share + extra);
  });
}

/** The messages with their texts fitted beside an answer of `maxTokens`. */
export function fitMessages(
  messages: readonly ChatMessage[],
  maxTokens: unknown,
  window = contextWindow(),
): ChatMessage[] {
  const texts = messages.map(fittableText);
  const others = messages
    .filter((_, index) => texts[index] === null)
    .map((message) => (message.tool_calls ? JSON.stringify(message.tool_calls) : ""));
  const images = messages.reduce((count, message) => count + imagesOf(message).length, 0);
  const committed = images * tokensPerImage + estimateMessageTokens(others);
  const budget = window - maxTokensFor(maxTokens, committed, window) - committed;

  const fitted = apportionTextBudget(
    texts.filter((text) => text !== null),
    budget,
  )[Symbol.iterator]();
  return messages.map((message, index) =>
    texts[index] === null ? message : withText(message, fitted.next().value as string),
  );
}

/** Throws when the service would refuse a body of this size unread. */
export function checkBodySize(bytes: number, imageBytes: number, imageCount: number): void {
  if (bytes > requestBodyCap)
    throw new RequestBodyTooLargeError(bytes, requestBodyCap, imageBytes, imageCount);
}

/** The parts of a message that are images. */
export function imagesOf({ content }: ChatMessage): ContentPart[] {
  return Array.isArray(content) ? content.filter((part) => imagePartUrl(part) !== null) : [];
}

function largestCap(sizes: readonly number[], budget: number): number {
  let low = 0;
  let high = Math.max(0, ...sizes);
  while (low < high) {
    const middle = Math.floor((low + high + 1) / 2);
    if (sum(sizes.map((size) => Math.min(size, middle))) <= budget) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** The text that may be clipped, or null when a message has none. */
function fittableText({ content }: ChatMessage): string | null {
  if (typeof content === "string") return content;
  const parts = Array.isArray(content) ? content.filter(isTextPart) : [];
  return parts.length > 0 ? parts.map((part) => part.text).join("\n") : null;
}

/**
 * The first text part takes all the text; images keep their places. A message that needn't change stays the same
 * record, by which tracing knows it again.
 */
function withText(message: ChatMessage, text: string): ChatMessage {
  const isMerged = !Array.isArray(message.content) || message.content.filter(isTextPart).length === 1;
  if (isMerged && fittableText(message) === text) return message;
  if (!Array.isArray(message.content)) return { ...message, content: text };
  const first = message.content.findIndex(isTextPart);
  const content = message.content.flatMap((part, index): ContentPart[] => {
    if (index === first) return [textPart(text)];
    return isTextPart(part) ? [] : [part];
  });
  return { ...message, content };
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

function mebibytes(bytes: number): string {
  return `${(bytes / 1_048_576).toFixed(2)} MiB`;
}
