/** How much of a context window a request takes, without a tokenizer. All who make room in one count with this. */
import { parseJson } from "../../../common/records.ts";
import {
  type ChatMessage,
  type ContentPart,
  contentPartType,
  type FunctionSpec,
  imagePartUrl,
  isTextPart,
  type ModelToolCall,
} from "../../../common/sessions/chatMessage.ts";

export const tokensPerImage = 300;
export const bytesPerToken = 4;
export const tokensPerMessage = 4;
export const tokensPerRequest = 8;

/** Tokens of a whole request with these texts. */
export function estimateTokens(texts: readonly string[]): number {
  return tokensPerRequest + estimateMessageTokens(texts);
}

export function estimateMessageTokens(texts: readonly string[]): number {
  const bytes = sum(texts.map((text) => Buffer.byteLength(text)));
  return tokensPerMessage * texts.length + Math.ceil(bytes / bytesPerToken);
}

/** Tokens of messages with their calls and pictures, and of the tools beside them. */
export function estimateRequest(
  messages: readonly ChatMessage[],
  tools: readonly FunctionSpec[] = [],
): number {
  const sizes = messages.map(sizeOf);
  const bytes = sum(sizes.map((size) => size.bytes));
  const images = sum(sizes.map((size) => size.images));
  const texts = tokensPerRequest + tokensPerMessage * messages.length + Math.ceil(bytes / bytesPerToken);
  return texts + images * tokensPerImage + estimateTools(tools);
}

/** Each request has a list of its own, which several ask about. */
const toolTokens = new WeakMap<readonly FunctionSpec[], number>();

export function estimateTools(tools: readonly FunctionSpec[]): number {
  if (tools.length === 0) return 0;
  const tokens = toolTokens.get(tools) ?? estimateMessageTokens([JSON.stringify(tools)]);
  toolTokens.set(tools, tokens);
  return tokens;
}

/** The parts of a message that are images. */
export function imagesOf({ content }: ChatMessage): ContentPart[] {
  return Array.isArray(content) ? content.filter((part) => imagePartUrl(part) !== null) : [];
}

/** A message's content as one text, and how many images stand in it. */
export function messageTextForCompaction(content: unknown): { text: string; images: number } {
  if (typeof content === "string") return { text: content, images: 0 };
  if (!Array.isArray(content)) return { text: content ? JSON.stringify(content) : "", images: 0 };
  let images = 0;
  const texts = content.map((part) => {
    if (imagePartUrl(part) !== null) {
      images++;
      return "[image attachment]";
    }
    return contentPartType(part) === "text" && typeof part.text === "string"
      ? part.text
      : JSON.stringify(part);
  });
  return { text: texts.join(""), images };
}

/** The text of a message that may be clipped, or null when it has none. */
export function fittableText({ content }: ChatMessage): string | null {
  if (typeof content === "string") return content;
  const parts = Array.isArray(content) ? content.filter(isTextPart) : [];
  return parts.length > 0 ? parts.map((part) => part.text).join("\n") : null;
}

/** Shorter texts in the arguments of a call are worth more than their room. */
const minLongText = 400;

/** A call with each long text in its arguments changed; the call itself when it has none. */
export function changeLongTexts(call: ModelToolCall, change: (text: string) => string): ModelToolCall {
  const { arguments: given } = call.function;
  if (typeof given !== "string" || given.length < minLongText) return call;
  let isChanged = false;
  const text = JSON.stringify(parseJson(given), (_, value) => {
    if (typeof value !== "string" || value.length < minLongText) return value;
    const changed = change(value);
    isChanged ||= changed !== value;
    return changed;
  });
  return isChanged ? { ...call, function: { ...call.function, arguments: text } } : call;
}

/** The bytes that a text takes within the arguments of a call, which are JSON in JSON. */
export function bytesInCall(text: string): number {
  return Buffer.byteLength(JSON.stringify(JSON.stringify(text)));
}

export interface MessageSize {
  bytes: number;
  images: number;
  /** The bytes of each text in it that can be shortened. */
  texts: readonly number[];
}

/** Messages are replaced, never changed, so that each is measured once. */
const sizes = new WeakMap<ChatMessage, MessageSize>();

export function sizeOf(message: ChatMessage): MessageSize {
  const known = sizes.get(message);
  if (known) return known;
  const { content, tool_calls, tool_call_id = "" } = message;
  const { text, images } = messageTextForCompaction(content);
  const calls = tool_calls ? JSON.stringify(tool_calls) : "";
  const texts = [Buffer.byteLength(fittableText(message) ?? "")];
  for (const call of tool_calls ?? []) {
    changeLongTexts(call, (long) => {
      texts.push(bytesInCall(long));
      return long;
    });
  }
  const size = { bytes: Buffer.byteLength(text) + Buffer.byteLength(calls + tool_call_id), images, texts };
  sizes.set(message, size);
  return size;
}

export function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
