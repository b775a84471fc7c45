/** Suggestions, the personal agent, usage and feedback. */

import type { DevDataReport, GlobalDevDataReport } from "../../devData.ts";
import type {
  FeedbackContext,
  FeedbackFilePiece,
  FeedbackForm,
  FeedbackFormPrefill,
  FeedbackResult,
  ResponseFeedback,
  ToolFeedback,
} from "../../feedback.ts";
import type { JobRecord } from "../../jobs/jobRecord.ts";
import type { EventAnswer, PersonalAgentView } from "../../personalAgent.ts";
import type { CommunitySignal, ToolUsage } from "../../tools/toolRow.ts";
import type { UsageSummary } from "../../usageSummary.ts";
import type {
  AmbientView,
  RenderErrorReport,
  SuggestionFeedItem,
  SuggestionsMessage,
} from "../pageRecords.ts";
import { event, eventOnceLoaded, type PageOperation, request } from "./pageOperation.ts";

/**
 * The two rows for developer data are written as objects because `request` can set a channel but
 * not `nullOnFailure`. The cast gives them the types that `request` would have given, and their
 * reply includes null because a failed call completes with it: a page has to expect null there
 * instead of a rejected promise. Their channels still come from their keys, as "mivo:dev-data"
 * does from `devData`. The ratings and `listJobs` state theirs, since `sendToolFeedback` alone
 * would give "mivo:send-tool-feedback". Answering an event and adopting or removing a rule reply
 * with the same view that `personalAgent` reads.
 */
export const insightRequests = {
  // Feedback and ratings
  openFeedback: request<[context?: FeedbackContext], true>(),
  submitFeedback: request<[form: FeedbackForm], FeedbackResult>(),
  /** Hands over a file of the form; false when it can't be kept. */
  keepFeedbackFile: request<[piece: FeedbackFilePiece], boolean>(),
  /** Lets go of one file, or of all. */
  dropFeedbackFiles: request<[id?: string], true>(),
  reportRenderError: request<[report: RenderErrorReport], boolean>(),
  sendToolFeedback: request<[rating: ToolFeedback], { ok: boolean }>("mivo:tool-feedback"),
  sendResponseFeedback: request<[rating: ResponseFeedback], { ok: boolean }>("mivo:response-feedback"),

  // Jobs, home, usage and developer data
  listJobs: request<[], JobRecord[]>("mivo:jobs-list"),
  suggestionFeed: request<[], SuggestionFeedItem[]>(),
  suggestionOutcome: request<[id: string, accepted: boolean], boolean>(),
  trending: request<[], CommunitySignal[]>(),
  toolUsage: request<[], ToolUsage[]>(),
  usageSummary: request<[range: { days: number }], UsageSummary>(),
  devData: { nullOnFailure: true } as PageOperation<[], [], DevDataReport | null>,
  devGlobalData: { nullOnFailure: true } as PageOperation<[], [], GlobalDevDataReport | null>,

  // Personal agent
  personalAgent: request<[], PersonalAgentView>(),
  answerPersonalEvent: request<[eventId: string, answer: EventAnswer], PersonalAgentView>(),
  adoptPersonalRule: request<[id: string], PersonalAgentView>(),
  removePersonalRule: request<[id: string], PersonalAgentView>(),

  // Ambient overlay
  ambientRun: request<[prompt: string, destination?: unknown], boolean>(),
  ambientSuggestions: request<[], Pick<AmbientView, "suggestions">>(),
  setAmbient: request<[enabled: boolean], boolean>(),
  ambientInteractive: request<[interactive: boolean], boolean>(),
};

/**
 * `showFeedback` waits for a chat window whose page still loads, so its prefill isn't lost when
 * the window has only just opened. The others lack `onceLoaded` and make no such promise.
 * `ambient` names the overlay's own window; the rest go to the chat window.
 */
export const insightEvents = {
  suggestions: event<SuggestionsMessage>("chat"),
  ambient: event<AmbientView>("ambient"),
  personalBrief: event<PersonalAgentView>("chat"),
  showFeedback: eventOnceLoaded<FeedbackFormPrefill>("chat"),
};
