/** Checks what other devices ask of this one. What doesn't pass is never acted on. */
import { normalizeQuestionAnswers, type QuestionAnswers } from "../../../../common/jobs/agentQuestion.ts";
import { isOneOf, isRecord, recordOf, type UnknownRecord } from "../../../../common/records.ts";
import type { ChatMessage } from "../../../../common/sessions/chatMessage.ts";
import { frameId, isThreadId, neutralizeFrameText, requestFrameTypes, senderId } from "./frames.ts";

/**
 * Both the check and the type come from this list, so a verdict added here is accepted from other
 * devices at once.
 */
const remoteVerdicts = ["run", "deny", "report"] as const;
export type RemoteVerdict = (typeof remoteVerdicts)[number];

/** A request to the model service as another device puts it. */
export interface InferenceRequest extends UnknownRecord {
  model: string;
  messages: ChatMessage[];
}

export interface LiveExtension {
  conversationId: string;
}

export type RequestFrame =
  | {
      t: "session.start";
      sid: string;
      from?: string;
      request: InferenceRequest;
      /**
       * From extensions.mivo; an empty record when the device sent none.
       */
      context: UnknownRecord;
      live: LiveExtension | null;
      /** The session here that it goes on with. */
      thread: string | null;
      /**
       * The text of the last message in request, which still contains it; not trimmed.
       */
      prompt: string;
      screenshotDataUrl: string | null;
    }
  | { t: "session.stop"; sid: string; from?: string }
  | {
      t: "session.approve";
      sid: string;
      from?: string;
      callId: string;
      verdict: RemoteVerdict;
      always: boolean;
    }
  | { t: "jobs.answer"; from?: string; jobId: string; requestId: string; answer: QuestionAnswers };

export interface FrameRejection {
  ok: false;
  t: string;
  /**
   * Cleaned for showing but not validated: when the sid itself is at fault, the bad one stands
   * here. Null if it was no string.
   */
  sid: string | null;
  /** The first one that failed. */
  field: string;
}

/** `clamped` names the fields that were repaired. */
export type CheckedFrame<Frame> = { ok: true; frame: Frame; clamped: string[] } | FrameRejection;

/**
 * Takes the raw values, because it has to describe frames that failed. Both texts are cut to 128
 * characters and their hidden characters replaced.
 */
export function frameRejection(t: unknown, sid: unknown, field: string): FrameRejection {
  return { ok: false, t: neutralizeFrameText(t) ?? "", sid: neutralizeFrameText(sid), field };
}

/** The type and the session of a frame, or the field by which it fails. */
export function checkEnvelope<Type extends string>(
  value: unknown,
  types: readonly Type[],
): { fields: UnknownRecord; t: Type; from?: string } | FrameRejection {
  if (!isRecord(value)) return frameRejection("", null, "frame");
  const { t, v, sid, from } = value;
  if (!isOneOf(t, types)) return frameRejection(t, sid, "t");
  // A frame without a version passes here, while parseFrame insists on one.
  if (v !== undefined && v !== 2) return frameRejection(t, sid, "v");
  return { fields: value, t, from: senderId(from) };
}

/**
 * Works from the envelope inward and stops at the first fault, whose field it names. Most wrong
 * parts lead to a refusal; only the verdict and always of an approval are repaired, and then
 * towards the answer that allows less.
 */
export function validateExecutorFrame(value: unknown): CheckedFrame<RequestFrame> {
  const envelope = checkEnvelope(value, requestFrameTypes);
  if ("ok" in envelope) return envelope;
  const { fields, t, from } = envelope;
  const refuse = (field: string) => frameRejection(t, fields.sid, field);
  const accept = (frame: RequestFrame, clamped: string[] = []) => ({ ok: true as const, frame, clamped });
  // Handled before the sid is read, since this type belongs to a job and needs no session.
  if (t === "jobs.answer") {
    const jobId = frameId(fields.jobId);
    const requestId = frameId(fields.requestId);
    // Worked out before the ids are checked, but a bad id is still the one reported first.
    const answer = normalizeQuestionAnswers(fields);
    if (!jobId || !requestId) return refuse(jobId ? "requestId" : "jobId");
    return answer ? accept({ t, from, jobId, requestId, answer }) : refuse("answers");
  }
  const sid = frameId(fields.sid);
  if (!sid) return refuse("sid");
  if (t === "session.stop") return accept({ t, sid, from });
  if (t === "session.approve") {
    const callId = frameId(fields.callId);
    if (!callId) return refuse("callId");
    // An unknown or missing verdict becomes "deny" and is listed as repaired. A missing always
    // also turns into false, but without being listed.
    const verdict = isOneOf(fields.verdict, remoteVerdicts) ? fields.verdict : "deny";
    const always = fields.always === true;
    return accept({ t, sid, from, callId, verdict, always }, [
      ...(verdict === fields.verdict ? [] : ["verdict"]),
      ...(fields.always === undefined || typeof fields.always === "boolean" ? [] : ["always"]),
    ]);
  }
  const request = parseInferenceRequest(fields.request);
  if (!request) return refuse("request");
  const extensions = parseExtensions(fields.extensions);
  if (!extensions) return refuse("extensions");
  const prompt = requestPromptParts(request);
  // The spreads supply context, live and thread from the extensions, and prompt and
  // screenshotDataUrl from the last message, which completes the frame.
  return prompt ? accept({ t, sid, from, request, ...extensions, ...prompt }) : refuse("request.messages");
}

function parseInferenceRequest(value: unknown): InferenceRequest | null {
  if (!isRecord(value) || typeof value.model !== "string" || !value.model.trim()) return null;
  const { messages } = value;
  const roles = ["system", "user", "assistant", "tool"];
  const isMessage = (message: unknown) => isRecord(message) && isOneOf(message.role, roles);
  // every() is true for an empty list, so the length needs its own test; after it,
  // requestPromptParts can count on a last message.
  if (!Array.isArray(messages) || messages.length === 0 || !messages.every(isMessage)) return null;
  // Returned as it came, with additional fields kept. Of the messages only the role has been
  // checked; requestPromptParts looks at the content of the last one.
  return value as InferenceRequest;
}

/** The last message is what is asked: a text, and an image at most. */
function requestPromptParts({
  messages,
}: InferenceRequest): { prompt: string; screenshotDataUrl: string | null } | null {
  const last: UnknownRecord = recordOf(messages.at(-1));
  if (last.role !== "user") return null;
  const { content } = last;
  // A plain string is wrapped as a single text part, so that "Hi" and a list with one text take
  // the same path.
  const parts = typeof content === "string" ? [{ type: "text", text: content }] : content;
  if (!Array.isArray(parts) || parts.length < 1 || parts.length > 2) return null;
  // The order counts: the text comes first and the image second, so a lone image or an image
  // before its text is refused.
  const [text, image] = parts.map(recordOf);
  if (text?.type !== "text" || typeof text.text !== "string" || !text.text.trim()) return null;
  if (!image) return { prompt: text.text, screenshotDataUrl: null };
  const { url } = recordOf(image.image_url);
  const isImage = image.type === "image_url" && typeof url === "string" && url !== "";
  return isImage ? { prompt: text.text, screenshotDataUrl: url } : null;
}

/** What this program's own devices add to a request; null when it can't be read. */
function parseExtensions(
  value: unknown,
): { context: UnknownRecord; live: LiveExtension | null; thread: string | null } | null {
  // No extensions at all is valid and gives an empty context with null for live and thread. Under
  // a record, keys other than mivo are ignored.
  if (value !== undefined && !isRecord(value)) return null;
  const own = value?.mivo;
  if (own !== undefined && !isRecord(own)) return null;
  const { context = {}, live, thread } = own ?? {};
  if (!isRecord(context) || (thread !== undefined && !isThreadId(thread))) return null;
  const conversation = live === undefined ? null : parseLiveExtension(live);
  // Null would otherwise mean two things: a malformed live must fail here, or it would pass as a
  // request without one.
  if (live !== undefined && !conversation) return null;
  return { context, live: conversation, thread: thread ?? null };
}

/**
 * Accepts an id of 1 to 64 characters as it stands, without trimming. parseLiveSessionStart relies
 * on the same rule for its frames, so a change here affects both.
 */
export function parseLiveExtension(value: unknown): LiveExtension | null {
  const { conversationId: id } = recordOf(value);
  return typeof id === "string" && id.length >= 1 && id.length <= 64 ? { conversationId: id } : null;
}
