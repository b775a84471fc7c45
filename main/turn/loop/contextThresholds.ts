/** How full the model's context window is. */
import type { ChatMessage, FunctionSpec } from "../../../common/sessions/chatMessage.ts";
import { contextWindow } from "../../core/model/contextWindow.ts";
import { defaultMaxTokens } from "../../core/model/requestBudget.ts";
import { estimateRequest } from "../../core/model/requestSize.ts";

/**
 * Both are shares of the whole window, in tokens: a window of 100,000 gives a warning at 70,000
 * and compaction at 80,000.
 */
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
  // A zero, negative, infinite or NaN window falls back to contextWindow(). A fraction is rounded
  // down, but not below 1, so 0.5 becomes 1.
  const given = Number.isFinite(window) && window > 0 ? Math.max(1, Math.floor(window)) : contextWindow();
  const warningThreshold = Math.max(1, Math.floor(given * warningShare));
  // The + 1 here and in the next line keeps the limits in rising order when rounding would make
  // them meet: a window of 1 gives a warning at 1 and compaction at 2.
  const compactionThreshold = Math.max(warningThreshold + 1, Math.floor(given * compactionShare));
  // Leaves defaultMaxTokens of the window for the answer. In a window too small for that, the
  // limit sits just above compaction, which may be beyond the window itself.
  const blockingLimit = Math.max(compactionThreshold + 1, given - defaultMaxTokens);
  return { contextWindow: given, warningThreshold, compactionThreshold, blockingLimit };
}

export function contextSnapshot(
  messages: readonly ChatMessage[],
  window?: number,
  tools: readonly FunctionSpec[] = [],
): ContextSnapshot {
  const thresholds = contextThresholds(window);
  const estimatedTokens = estimateRequest(messages, tools);
  // Checked from the highest limit down, because an estimate over the blocking limit is over the
  // lower ones too. Reaching a limit exactly already counts.
  const state =
    (estimatedTokens >= thresholds.blockingLimit && "blocking") ||
    (estimatedTokens >= thresholds.compactionThreshold && "at-threshold") ||
    (estimatedTokens >= thresholds.warningThreshold && "warning") ||
    "normal";
  return { ...thresholds, estimatedTokens, state };
}
