/** What a chat request may take: of the model's context window, and of the service's body limit. */
import { clipToBytes } from "./clipToBytes.ts";
import { contextWindow } from "./contextWindow.ts";
import { bytesPerToken, sum, tokensPerMessage, tokensPerRequest } from "./requestSize.ts";

const requestBodyCap = 2_097_152;
export const defaultMaxTokens = 2048;
const outputReserveCap = 4096;
const maxTurnTokens = 16_384;
/** A larger window is of no use, as the body limit comes first; a quarter of that is for pictures and JSON. */
export const maxUsedWindow = (requestBodyCap * 3) / 4 / bytesPerToken;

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

/** The answer that a turn asks room for, so that the agent can write whole files. */
export function turnMaxTokens(window: number): number {
  return Math.max(defaultMaxTokens, Math.min(maxTurnTokens, Math.floor(window / 8)));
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

/** Throws when the service would refuse a body of this size unread. */
export function checkBodySize(bytes: number, imageBytes: number, imageCount: number): void {
  if (bytes > requestBodyCap)
    throw new RequestBodyTooLargeError(bytes, requestBodyCap, imageBytes, imageCount);
}

/** The largest length to which all that is longer can be cut, so that the sum fits. */
export function largestCap(sizes: readonly number[], budget: number): number {
  let low = 0;
  let high = Math.max(0, ...sizes);
  while (low < high) {
    const middle = Math.floor((low + high + 1) / 2);
    if (sum(sizes.map((size) => Math.min(size, middle))) <= budget) low = middle;
    else high = middle - 1;
  }
  return low;
}

function mebibytes(bytes: number): string {
  return `${(bytes / 1_048_576).toFixed(2)} MiB`;
}
