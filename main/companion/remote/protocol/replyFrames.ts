/** Checks what a device answers that works for this one. */
import { isRecord, type UnknownRecord } from "../../../../common/records.ts";
import { clipRemoteText, frameId, isThreadId, replyFrameTypes } from "./frames.ts";
import { type CheckedFrame, checkEnvelope, frameRejection } from "./requestFrames.ts";

/**
 * A field is present only if the device sent it, except that a result that is no record becomes an
 * empty text.
 */
export interface SessionResult {
  text?: string;
  outcome?: string;
  stopped?: boolean;
  rejected?: boolean;
  truncated?: boolean;
  error?: boolean;
}

export type ReplyFrame = { sid: string; from?: string } & (
  | { t: "session.accepted" }
  | { t: "session.rejected"; reason: string; message: string }
  | { t: "session.event"; event: unknown }
  | { t: "session.approval"; callId: string; request: UnknownRecord }
  | { t: "session.done"; result: SessionResult; thread?: string }
);

const maxMessageLength = 2000;

/**
 * Refuses a frame whose ids can't be used, but repairs a bad reason, message, result or thread and
 * names it in clamped, so that an answer isn't lost over a detail.
 */
export function validateControllerFrame(value: unknown): CheckedFrame<ReplyFrame> {
  const envelope = checkEnvelope(value, replyFrameTypes);
  // Only a rejection has an ok key, so its presence tells the two outcomes apart.
  if ("ok" in envelope) return envelope;
  const { fields, t, from } = envelope;
  const sid = frameId(fields.sid);
  if (!sid) return frameRejection(t, fields.sid, "sid");
  const head = { sid, from };
  const accept = (frame: ReplyFrame, clamped: string[] = []) => ({ ok: true as const, frame, clamped });
  switch (t) {
    case "session.accepted":
      return accept({ t, ...head });
    case "session.event":
      // Handed on as unknown: whoever reads the event has to narrow it first.
      return accept({ t, ...head, event: fields.event });
    case "session.rejected": {
      // A reason must look like an id: "not now" has a space, so it becomes "rejected" and is
      // listed as changed.
      const reason = frameId(fields.reason) ?? "rejected";
      const message = clipRemoteText(fields.message, maxMessageLength);
      return accept({ t, ...head, reason, message }, changed(fields, { reason, message }));
    }
    case "session.approval": {
      const callId = frameId(fields.callId);
      const { request = {} } = fields;
      // A missing request has become {} by now, so only one that was given and is no record fails
      // here.
      if (!callId || !isRecord(request)) return frameRejection(t, sid, callId ? "request" : "callId");
      return accept({ t, ...head, callId, request });
    }
    case "session.done": {
      const { result, clamped } = clampSessionResult(fields.result);
      const thread = isThreadId(fields.thread) ? fields.thread : undefined;
      return accept({ t, ...head, result, thread }, [...clamped, ...changed(fields, { thread })]);
    }
  }
}

const flags = ["stopped", "rejected", "truncated", "error"] as const;

function clampSessionResult(value: unknown): { result: SessionResult; clamped: string[] } {
  // A missing result isn't listed as repaired; anything else that is no record is.
  if (!isRecord(value)) return { result: { text: "" }, clamped: value === undefined ? [] : ["result"] };
  const result: SessionResult = {};
  if (value.text !== undefined) result.text = clipRemoteText(value.text);
  if (value.outcome !== undefined) result.outcome = clipRemoteText(value.outcome, maxMessageLength);
  // Only true itself counts, so "yes" becomes false and "result.stopped" is listed.
  for (const flag of flags) if (value[flag] !== undefined) result[flag] = value[flag] === true;
  return { result, clamped: changed(value, result).map((name) => `result.${name}`) };
}

/** The given fields that aren't as they came. */
function changed(given: UnknownRecord, kept: object): string[] {
  // Goes by the keys of what was kept, even those whose value is undefined. That is how a dropped
  // thread is noticed: ".x" was given, undefined was kept. A field that the device never sent
  // isn't reported, even when a default took its place.
  return Object.entries(kept).flatMap(([name, value]) =>
    given[name] === undefined || given[name] === value ? [] : [name],
  );
}
