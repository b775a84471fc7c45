/** The messages of the model service's chat-completions format, which are also a conversation's record. */
import { isRecord } from "../records.ts";

export interface ModelToolCall {
  id: string;
  type: "function";
  /** The arguments are JSON text. */
  function: { name: string; arguments: string };
}

export interface TextPart {
  type: "text";
  text: string;
}

export interface ImagePart {
  type: "image_url";
  /** A data URL or a link. */
  image_url: { url: string };
}

export type ContentPart = TextPart | ImagePart;

export interface ChatMessage {
  role: "system" | "user" | "assistant" | "tool";
  /** Null only on an assistant message that calls tools and says nothing. */
  content: string | ContentPart[] | null;
  tool_calls?: ModelToolCall[];
  tool_call_id?: string;
  /** What the model thought, under the name that its service uses. */
  reasoning_content?: string;
  reasoning?: string;
  thinking?: string;
}

/** A tool as the model is told of it. */
export interface FunctionSpec {
  type: "function";
  function: { name: string; description: string; parameters: Record<string, unknown> };
}

export type ToolChoice = string | { type: "function"; function: { name: string } };

export interface UsageRecord {
  promptTokens: number | null;
  completionTokens: number | null;
  totalTokens: number | null;
  /** Whether the service told any of the three. */
  reported: boolean;
}

/** Whole milliseconds of one model call; each only when known. */
export interface TimingRecord {
  networkMs?: number;
  modelProcessingMs?: number;
  /** The whole request, when the service didn't tell its own part. */
  serverMs?: number;
  downloadMs?: number;
  retryMs?: number;
}

export interface ContextWindowInfo {
  model: string;
  /** In tokens. */
  contextWindow: number;
  source: "server" | "fallback";
  /** ISO time, null for the fallback. */
  fetchedAt: string | null;
}

/** The type of a content part, or null for anything else. */
export function contentPartType(part: unknown): ContentPart["type"] | null {
  const type = isRecord(part) ? part.type : null;
  return type === "text" || type === "image_url" ? type : null;
}

export function isTextPart(part: unknown): part is TextPart {
  return contentPartType(part) === "text" && typeof (part as TextPart).text === "string";
}

export function imagePartUrl(part: unknown): string | null {
  if (contentPartType(part) !== "image_url") return null;
  const image = (part as { image_url?: unknown }).image_url;
  return isRecord(image) && typeof image.url === "string" && image.url ? image.url : null;
}

export function textPart(text: string): TextPart {
  return { type: "text", text };
}

export function imagePart(url: string): ImagePart {
  return { type: "image_url", image_url: { url } };
}

/** What stands in a stored trace for an image. */
export function imagePartReference(part: unknown): { type: "image_ref"; ref: string; mediaType: string } {
  const mediaType = /^data:([^;,]+)[;,]/i.exec(imagePartUrl(part) ?? "")?.[1] ?? "image/png";
  return { type: "image_ref", ref: "screenshot.png", mediaType };
}
