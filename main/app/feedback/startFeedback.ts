/*
 * Joins the feedback form, the ratings and the routing of chat messages, and gives the pages their
 * handlers for them. A submitted form and a rating with a note both end in send, which posts the
 * report and then records the outcome in telemetry. Files for a form arrive beforehand in pieces,
 * are held in one store shared by all windows, and are looked up by name when the form is
 * submitted. What the chat and other areas need is returned as routing and openFeedbackForm.
 */
import { isFeedbackCategory } from "../../../common/feedback.ts";
import { recordOf } from "../../../common/records.ts";
import { pooledFetch } from "../../core/http/httpPool.ts";
import type { ShellWindow } from "../../platform/desktopShell.ts";
import { whenPageEnds } from "../../platform/whenPageEnds.ts";
import type { FeedbackRouting } from "../../turn/runners/chatTurnPreparation.ts";
import type { OverlayCaptures } from "../captures/overlayCaptures.ts";
import type { SessionsArea } from "../chats/startSessions.ts";
import type { ContextArea } from "../context/startContext.ts";
import type { Program } from "../process/programFrame.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import type { ChatWindow } from "../windows/chatWindow.ts";
import { createFeedbackFiles } from "./feedbackFiles.ts";
import { createFeedbackForm } from "./feedbackForm.ts";
import { feedbackOfferNotice, isFeedbackMisfiling, routeFeedbackIntent } from "./feedbackIntent.ts";
import type { FeedbackReport } from "./feedbackReport.ts";
import { feedbackUrl } from "./feedbackUrl.ts";
import { createRatings } from "./ratings.ts";
import { sendFeedback } from "./sendFeedback.ts";

export interface FeedbackOptions {
  telemetry: TelemetryArea;
  sessions: SessionsArea;
  captures: OverlayCaptures;
  chatWindow: ChatWindow;
  context: ContextArea;
}

export interface FeedbackArea {
  /** What the chat does with messages about the program itself. */
  routing: FeedbackRouting;
  openFeedbackForm(): void;
}

/** What users tell the makers: by the form, by a message, and by rating what the agent did. */
export function startFeedback(program: Program, options: FeedbackOptions): FeedbackArea {
  const { shell, env, pages } = program;
  const { telemetry, captures, context } = options;
  const { sessionStore, chat } = options.sessions;
  const form = createFeedbackForm(program, { ...options, store: sessionStore, chat });
  const files = createFeedbackFiles();

  async function send(report: FeedbackReport) {
    const result = await sendFeedback(report, pooledFetch, feedbackUrl(env));
    const { channel, ok, attachments } = result;
    // Telemetry gets the channel, the outcome and the attachments field of the result, but not the
    // description or the session of the report.
    telemetry.record("feedback_submitted", { channel, ok, attachments });
    return result;
  }

  const ratings = createRatings({
    store: sessionStore,
    record: telemetry.record,
    // The extra fields come from the memory of the current chat, so they are asked for only when
    // the rated session is that chat. A rating of an older session gets an empty object, as does
    // one without memory.
    askFields: (id) =>
      (chat.currentSession?.id === id &&
        context.forTurns.memory?.askFields?.(chat.currentSession.signature, chat.currentSession.context)) ||
      {},
    forwardRatingAsFeedback({ rating, note, sessionId, subject }) {
      // A bare thumb stays a rating; only one with a note is also sent as a report.
      if (!note) return;
      const { version: appVersion, platform, arch } = shell.app;
      const thumb = rating === "up" ? "👍" : "👎";
      // The trail has to be there before the report is built. The rating itself doesn't wait for
      // either, as the promise is dropped.
      void form.trail(sessionId).then((trail) =>
        send({
          category: rating === "up" ? "good_result" : "bad_result",
          description: `${thumb} ${subject}\n\n${note}`,
          diagnostics: { appVersion, platform, arch },
          session: { id: sessionId, trail },
        }),
      );
    },
  });

  pages.handle("openFeedback", (_, given) => {
    const about = recordOf(given);
    // The order of the spread matters: capture and description come last, so values of the same
    // name from the page are overridden.
    void form.openFeedbackForm({ ...about, capture: captures.pendingCapture(), description: "" });
    // A valid category wins over text: a page that gives both is counted as "rating", one with
    // text alone as "message", and one with neither as "account".
    const source = isFeedbackCategory(about.category) ? "rating" : about.text ? "message" : "account";
    telemetry.record("feedback_opened", { source });
    return true as const;
  });
  pages.handle("submitFeedback", (_, given) => {
    const { category, description, diagnostics, message, session, uploads } = recordOf(given);
    return send({ category, description, diagnostics, message, session, uploads: files.named(uploads) });
  });
  // Windows whose page end is already watched. A file comes in many calls, and without this each
  // call would add another watcher. The set is weak, so it doesn't keep a closed window in memory.
  const holders = new WeakSet<ShellWindow>();
  pages.handle("keepFeedbackFile", (sender, piece) => {
    // A sender that belongs to no known window can still keep files, but nothing is set up to drop
    // them when its page ends.
    const window = shell.windows.ofSender(sender);
    if (window && !holders.has(window)) {
      holders.add(window);
      // A form that goes with its page doesn't say that it was closed.
      whenPageEnds(window, () => files.drop());
    }
    return files.keep(piece);
  });
  pages.handle("dropFeedbackFiles", (_, id) => {
    // The page names what to drop, whereas the end of a page calls drop without an id.
    files.drop(id);
    return true as const;
  });
  pages.handle("sendToolFeedback", (_, rating) => ratings.rateTool(rating));
  pages.handle("sendResponseFeedback", (_, rating) => ratings.rateResponse(rating));

  return {
    routing: {
      route: routeFeedbackIntent,
      openForm: (capture, description, { quiet }) =>
        void form.openFeedbackForm({ capture, description }, { quiet }),
      offerNote: feedbackOfferNotice,
      isMisfiling: isFeedbackMisfiling,
    },
    openFeedbackForm: () => void form.openFeedbackForm({ capture: captures.pendingCapture() }),
  };
}
