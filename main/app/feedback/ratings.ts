/** Takes in the thumbs that the user gives to tool calls and answers. */
import { isRating, type Rating, type ResponseFeedback, type ToolFeedback } from "../../../common/feedback.ts";
import { recordOf, trimmed, type UnknownRecord } from "../../../common/records.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { textUpTo } from "../../../common/text/text.ts";
import type { SessionStore } from "../../core/sessions/sessionStore.ts";

const maxNoteCharacters = 1000;
/**
 * Also bounds the events that one rated answer can record, since each tool gets its own.
 */
const maxTools = 20;

export interface RatingsOptions {
  store: Pick<SessionStore, "read" | "append">;
  record(name: string, props: object): void;
  /** What may be told of the ask that a chat began with. */
  askFields(sessionId: string): UnknownRecord;
  /** Sends a rating with a note to the makers, in the background. */
  forwardRatingAsFeedback(rating: { rating: Rating; note: string; sessionId: string; subject: string }): void;
}

/**
 * Both methods check the input first and answer ok: false before anything is read, stored or
 * recorded. After that they store the rating, record it and forward it.
 */
export function createRatings({ store, record, askFields, forwardRatingAsFeedback }: RatingsOptions) {
  return {
    async rateTool(given: unknown): Promise<{ ok: boolean }> {
      const feedback = normalizeToolRating(given);
      if (!feedback) return { ok: false };
      const { sessionId, callId, tool, rating, note } = feedback;
      // If the read fails, the promise rejects with nothing stored or recorded.
      const rows = await store.read(sessionId);
      // Must be worked out before the append: a store that hands out its live rows would otherwise
      // show this very rating as an earlier one, and no call would ever count as reported.
      const isFirstDown = rating === "down" && !hasPriorDownRating(rows, callId);
      store.append(sessionId, { type: "tool_feedback", callId, tool, rating, note });
      const about = askFields(sessionId);
      record("tool_feedback", { tool, rating, hasNote: note !== "", ...about });
      forwardRatingAsFeedback({ rating, note, sessionId, subject: `on the ${tool} tool call` });
      // Down, up and down again on one call records three ratings but only one "report" verdict.
      if (isFirstDown) record("command_decided", { tool, verdict: "report", ...about });
      return { ok: true };
    },

    async rateResponse(given: unknown): Promise<{ ok: boolean }> {
      const feedback = normalizeResponseRating(given);
      if (!feedback) return { ok: false };
      const { sessionId, responseId, tools, rating, note } = feedback;
      store.append(sessionId, { type: "response_feedback", responseId, tools, rating, note });
      // Here tools is the number of tools, not their names.
      const props = { rating, hasNote: note !== "", tools: tools.length, ...askFields(sessionId) };
      if (tools.length === 0) record("response_feedback", props);
      // One event for each tool, so events don't count answers: an answer with three tools gives
      // three, each with tools: 3. An answer without tools gets a single event that names none.
      for (const tool of tools) record("response_feedback", { tool, ...props });
      const ran = tools.length > 0 ? ` that ran ${tools.join(", ")}` : "";
      forwardRatingAsFeedback({ rating, note, sessionId, subject: `on a response${ran}` });
      return { ok: true };
    },
  };
}

/**
 * An earlier thumb down counts even when a thumb up followed it.
 */
function hasPriorDownRating(rows: readonly StoredEvent[], callId: string): boolean {
  return rows.some((row) => row.type === "tool_feedback" && row.callId === callId && row.rating === "down");
}

/**
 * A blank id or an unknown rating refuses the whole input; a note that can't be used doesn't.
 */
function normalizeToolRating(value: unknown): ToolFeedback | null {
  const { rating, note, ...ids } = recordOf(value);
  const [sessionId, callId, tool] = [trimmed(ids.sessionId), trimmed(ids.callId), trimmed(ids.tool)];
  if (!isRating(rating) || !sessionId || !callId || !tool) return null;
  return { sessionId, callId, tool, rating, note: noteOf(note) };
}

function normalizeResponseRating(value: unknown): ResponseFeedback | null {
  const { rating, note, tools, ...ids } = recordOf(value);
  const [sessionId, responseId] = [trimmed(ids.sessionId), trimmed(ids.responseId)];
  if (!isRating(rating) || !sessionId || !responseId) return null;
  // Names are trimmed before the Set sees them, so "grep" and " grep" are one tool, and the limit
  // applies after duplicates are gone. Anything but an array counts as no tools, which is still a
  // valid rating.
  const names = (Array.isArray(tools) ? tools : []).map(trimmed).filter(Boolean);
  return {
    sessionId,
    responseId,
    tools: [...new Set(names)].slice(0, maxTools),
    rating,
    note: noteOf(note),
  };
}

/**
 * A note that isn't text becomes an empty one, which the callers record as hasNote: false.
 */
function noteOf(value: unknown): string {
  return textUpTo(typeof value === "string" ? value : "", maxNoteCharacters);
}
