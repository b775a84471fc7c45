/** How much the current model can read, as the service told it last; until then a safe guess. */
import type { ContextWindowInfo } from "../../../common/sessions/chatMessage.ts";

export const fallbackContextWindow = 131_072;

let current: ContextWindowInfo = {
  model: "",
  contextWindow: fallbackContextWindow,
  source: "fallback",
  fetchedAt: null,
};

/** In tokens. */
export function contextWindow(): number {
  return current.contextWindow;
}

export function setContextWindow(info: ContextWindowInfo): void {
  current = info;
}
