/** How full the model's context window is. */
import { type ChatMessage, contentPartType, imagePartUrl } from "../../../common/sessions/chatMessage.ts";
import { contextWindow } from "../../core/model/contextWindow.ts";
import { defaultMaxTokens, estimateTokens, tokensPerImage } from "../../core/model/requestBudget.ts";

const warningShare = 0.7;
const compactionShare = 0.8;

export interface ContextThresholds {
  contextWindow: number;
  warningThreshold: number;
  compactionThreshold: number;
  blockingLimit: number;
}

export interface ContextSnapshot extends ContextThresholds {
  estimatedTokens: number;
  state: "normal" | "warning" | "at-threshold" | "blocking";
}

export function contextThresholds(window = contextWindow()): ContextThresholds {
  const given = Number.isFinite(window) && window > 0 ? Math.max(1, Math.floor(window)) : contextWindow();
  const warningThreshold = Math.max(1, Math.floor(given * warningShare));
  const compactionThreshold = Math.max(warningThreshold + 1, Math.floor(given * compactionShare));
  const blockingLimit = Math.max(compactionThreshold + 1, given - defaultMaxTokens);
  return { contextWindow: given, warningThreshold, compactionThreshold, blockingLimit };
}

export function contextSnapshot(messages: readonly ChatMessage[], window?: number): ContextSnapshot {
  const thresholds = contextThresholds(window);
  const estimatedTokens = estimateConversation(messages);
  const state =
    (estimatedTokens >= thresholds.blockingLimit && "blocking") ||
    (estimatedTokens >= thresholds.compactionThreshold && "at-threshold") ||
    (estimatedTokens >= thresholds.warningThreshold && "warning") ||
    "normal";
  return { ...thresholds, estimatedTokens, state };
}

export function estimateConversation(messages: readonly ChatMessage[]): number {
  let images = 0;
  const texts = messages.map(({ content, tool_calls, tool_call_id }) => {
    const own = messageTextForCompaction(content);
    images += own.images;
    return [own.text, tool_calls ? JSON.stringify(tool_calls) : "", tool_call_id ?? ""].join("");
  });
  return estimateTokens(texts) + images * tokensPerImage;
}

/** A message as one text, and how many images stand in it. */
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
