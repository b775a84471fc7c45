/** A capture that the chat window itself asks for: it steps aside, so that it isn't in the picture. */

interface Window {
  readonly visible: boolean;
  readonly destroyed: boolean;
  readonly minimized: boolean;
  hide(): void;
  showWithoutFocus(): void;
  restore(): void;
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
    if (!wasVisible || chat.destroyed) return;
    chat.showWithoutFocus();
    // Not every desktop can do that; the user was in this window, so it may take the focus to be back.
    if (chat.minimized) chat.restore();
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
