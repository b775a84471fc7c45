/** Opens the form in which users tell the makers something, with what may go along. */
import {
  type FeedbackContext,
  type FeedbackFormPrefill,
  isFeedbackCategory,
} from "../../../common/feedback.ts";
import { errorText, textOf } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { SessionStore } from "../../core/sessions/sessionStore.ts";
import type { ChatState } from "../../turn/runners/chatSession.ts";
import type { Program } from "../process/programFrame.ts";
import type { ChatWindow } from "../windows/chatWindow.ts";
import { feedbackMessage } from "./feedbackReport.ts";
import { transcriptDigest } from "./transcriptDigest.ts";

export interface FeedbackFormOptions {
  chatWindow: ChatWindow;
  store: SessionStore;
  chat: ChatState;
}

/** Only a message with text stands in the form. */
export interface FeedbackOpening extends FeedbackContext {
  /**
   * Missing or null, the form takes its context from the current chat and reports hasCapture as
   * false.
   */
  capture?: { context: DesktopContext; thumbnail?: string } | null;
  description?: string;
}

export interface FeedbackFormOpener {
  openFeedbackForm(opening?: FeedbackOpening, options?: { quiet?: boolean }): Promise<void>;
  /** The recent activity of a chat; empty when it can't be read. */
  trail(sessionId: string): Promise<string[]>;
}

export function createFeedbackForm(
  { shell, windows, tell, writeLog }: Program,
  { chatWindow: { showChatWindow }, store, chat }: FeedbackFormOptions,
): FeedbackFormOpener {
  // Gives a PNG data URL, or empty text when there is no chat window, the picture is empty or the
  // capture throws. A failed picture is only logged, so it can't keep the form from opening.
  async function photographChatWindow(): Promise<string> {
    try {
      const picture = await windows.get("chat")?.capturePage();
      if (!picture || picture.isEmpty) return "";
      const png = await shell.images.toPng(picture);
      return `data:image/png;base64,${Buffer.from(png).toString("base64")}`;
    } catch (error) {
      writeLog(`feedback: could not photograph the Mivo window: ${errorText(error)}`);
      return "";
    }
  }

  async function trail(sessionId: string): Promise<string[]> {
    if (!sessionId) return [];
    try {
      return transcriptDigest(await store.read(sessionId));
    } catch (error) {
      writeLog(`feedback: could not read session ${sessionId}: ${errorText(error)}`);
      return [];
    }
  }

  // The first id that isn't empty wins: the given one, the current session's, the first in the
  // store's list. With none of them the id is empty, and trail then gives no lines without reading
  // the store.
  const feedbackSessionId = (given: unknown) =>
    textOf(given) || chat.currentSession?.id || store.list()[0]?.id || "";

  async function feedbackFormPrefill(
    opening: FeedbackOpening,
    isWindowDrawn: boolean,
  ): Promise<FeedbackFormPrefill> {
    const { capture, description } = opening;
    const { version: appVersion, platform, arch } = shell.app;
    // The context is taken whole from one source: a capture whose context lacks a window title
    // gives an empty title, not the title of the current chat.
    const { frontApp = "", windowTitle = "" } = capture?.context ?? chat.currentSession?.context ?? {};
    const id = feedbackSessionId(opening.sessionId);
    const message = feedbackMessage(opening);
    // Both run side by side, and each catches its own errors, so a failing picture or transcript
    // leaves its field empty instead of rejecting the prefill.
    const [mivoShot, lines] = await Promise.all([isWindowDrawn ? photographChatWindow() : "", trail(id)]);
    return {
      appVersion,
      platform,
      arch,
      frontApp,
      windowTitle,
      screenshot: capture?.thumbnail ?? "",
      hasCapture: Boolean(capture),
      mivoShot,
      session: { id, trail: lines },
      description: textOf(description).slice(0, 6000),
      ...(message && { message }),
      ...feedbackOptions(opening),
    };
  }

  return {
    trail,
    async openFeedbackForm(opening = {}, { quiet } = {}) {
      // Read before showChatWindow, so it tells what state the window was in before this call.
      // Without a window the comparison gives false, and no picture is taken.
      const isWindowDrawn = windows.get("chat")?.pageLoading === false;
      showChatWindow({ quiet });
      tell("showFeedback", await feedbackFormPrefill(opening, isWindowDrawn));
    },
  };
}

/**
 * Passes on only a known category and an explicit false for attachMivoShot; otherwise the key is
 * left out, not sent as undefined.
 */
function feedbackOptions({ category, attachMivoShot }: FeedbackOpening) {
  return {
    ...(isFeedbackCategory(category) && { category }),
    ...(attachMivoShot === false && { attachMivoShot }),
  };
}
