/** A capture that the chat window itself asks for: it steps aside, so that it isn't in the picture. */

interface Window {
  readonly visible: boolean;
  readonly destroyed: boolean;
  hide(): void;
  showWithoutFocus(): void;
  on(event: "closed", listener: () => void): unknown;
}

export interface CaptureAndChatOptions {
  prefill: string;
  chat: Window | null;
  /** Captures the screen and opens the overlay with the text. */
  capture(prefill: string): Promise<unknown>;
  getOverlay(): Window | null;
  onError(error: unknown): void;
}

/** Whether there was something to ask, and a picture. */
export async function captureAndChat({
  prefill,
  chat,
  capture,
  getOverlay,
  onError,
}: CaptureAndChatOptions): Promise<boolean> {
  const text = prefill.trim();
  if (!text) return false;
  const wasVisible = chat?.visible === true;
  if (wasVisible) chat.hide();
  const restore = () => {
    if (wasVisible && !chat.destroyed) chat.showWithoutFocus();
  };
  try {
    await capture(text);
  } catch (error) {
    restore();
    try {
      onError(error);
    } catch {
      // The user has the chat window back, which is what matters.
    }
    return false;
  }
  const overlay = getOverlay();
  if (overlay) overlay.on("closed", restore);
  else restore();
  return true;
}
