/** A report as the makers' service takes it: of what a page sends, only what the form knows, and without secrets. */
import {
  attachmentType,
  type FeedbackCategory,
  type FeedbackMessage,
  type FeedbackSession,
  fitsAttachment,
  isFeedbackCategory,
  maxAttachments,
  reportPictures,
} from "../../../common/feedback.ts";
import { isRecord, recordOf, textOf, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { textUpTo } from "../../../common/text/text.ts";
import type { CrashRecord } from "../telemetry/crashRecord.ts";
import { maxTrailLines, trailText } from "./transcriptDigest.ts";

/** What is to be reported; only claimed to have its form where a page sends it. */
export interface FeedbackReport {
  category?: unknown;
  description?: unknown;
  source?: "crash";
  diagnostics?: unknown;
  message?: unknown;
  session?: unknown;
  crash?: CrashRecord;
  uploads?: readonly UploadedFile[];
}

export interface UploadedFile {
  name: string;
  contentType: string;
  data: Uint8Array;
}

/**
 * What goes out as JSON; the pictures aren't in it, since they travel as attachments.
 */
export interface FeedbackPayload {
  category: FeedbackCategory;
  description: string;
  source: "crash" | "user";
  origin: "desktop";
  diagnostics: UnknownRecord;
  message?: FeedbackMessage;
  session?: FeedbackSession;
  crash?: CrashRecord;
}

export function feedbackPayload(report: FeedbackReport): FeedbackPayload {
  const { category, description, source, session, crash } = report;
  // The two pictures are taken out here and reach the service through feedbackAttachments. The
  // rest is a new object, so the redaction below doesn't change the caller's report.
  const { mivoShot: _, screenshot: __, ...diagnostics } = recordOf(report.diagnostics);
  for (const key of ["frontApp", "windowTitle"]) {
    // Only for keys that are there, so that none is added to the diagnostics.
    if (key in diagnostics) diagnostics[key] = redacted(diagnostics[key]);
  }
  // Anything but "crash" counts as a user's report. It also picks the category when the given one
  // is unknown: "bug" for a crash, otherwise "other".
  const isCrash = source === "crash";
  const message = feedbackMessage(report.message);
  const { id, trail } = recordOf(session);
  // The newest lines are kept, and empty ones are dropped only after the cut, so fewer than
  // maxTrailLines may remain. If lines remain, the session is sent even with an empty id.
  const lines = (Array.isArray(trail) ? trail : []).slice(-maxTrailLines).map(trailText).filter(Boolean);
  const sessionId = textUpTo(id, 128);
  return {
    category: isFeedbackCategory(category) ? category : isCrash ? "bug" : "other",
    description: redacted(description).trim(),
    source: isCrash ? "crash" : "user",
    origin: "desktop",
    diagnostics,
    ...(message && { message }),
    ...((sessionId || lines.length > 0) && { session: { id: sessionId, trail: lines } }),
    ...(crash && (crash.stack || crash.message) && { crash: cleanCrash(crash) }),
  };
}

/** The message that a report is about, without its secrets; null for one without text. */
export function feedbackMessage(value: unknown): FeedbackMessage | null {
  const { sessionId, role, text, ts } = recordOf(value);
  if (!trimmed(text)) return null;
  return {
    sessionId: textUpTo(sessionId, 128),
    role: role === "user" ? "user" : "assistant",
    // In this order: half a secret can't be told from other text.
    text: redacted(text).slice(0, 12_000),
    ts: textUpTo(ts, 64),
  };
}

/**
 * Redacts each text before cutting it, as feedbackMessage does, so that a secret across the limit
 * is still recognized.
 */
function cleanCrash({ name, message, stack, process }: CrashRecord): CrashRecord {
  return {
    name: redacted(name).slice(0, 200),
    message: redacted(message).slice(0, 6000),
    stack: redacted(stack).slice(0, 16_000),
    process: process.slice(0, 64),
  };
}

function redacted(value: unknown): string {
  return redactSecrets(textOf(value)).clean;
}

/** What goes along, in this order: the program's own pictures, then the user's files. */
export function feedbackAttachments({ diagnostics, uploads = [] }: FeedbackReport): UploadedFile[] {
  // The entries of reportPictures set the order and the file names; a picture that is missing or
  // refused is skipped.
  const pictures = isRecord(diagnostics)
    ? Object.entries(reportPictures).flatMap(([key, name]) => pictureOf(diagnostics[key], name) ?? [])
    : [];
  // The cut comes after the checks, so a refused file takes up no place. When there are too many,
  // the last uploads fall away and the pictures stay.
  return [...pictures, ...uploads.flatMap((file) => checkedUpload(file) ?? [])].slice(0, maxAttachments);
}

/**
 * Gives null for a type that isn't accepted or a size that doesn't fit. The content type in the
 * result is the one attachmentType gives, not the text that came in.
 */
function checkedUpload({ name, contentType, data }: UploadedFile): UploadedFile | null {
  const type = attachmentType(contentType);
  if (!type || !fitsAttachment(type.kind, data.length)) return null;
  // Keeps what follows the last slash or backslash, so "shots/a.png" becomes "a.png". A name that
  // ends in a slash leaves nothing and becomes "attachment" with the type's extension.
  const lastPart = name.split(/[\\/]/).at(-1)?.slice(0, 200);
  return { name: lastPart || `attachment.${type.extension}`, contentType: type.contentType, data };
}

const pngSignature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

/**
 * Turns a base64 data URL into a file that has passed checkedUpload, or gives null.
 */
function pictureOf(dataUrl: unknown, name: string): UploadedFile | null {
  if (typeof dataUrl !== "string") return null;
  const comma = dataUrl.indexOf(",");
  // Without a comma the header is empty and the content type stays empty; Math.max keeps the -1 of
  // indexOf from cutting at the end of the text instead.
  const [, contentType = ""] = /^data:(.*);base64$/i.exec(dataUrl.slice(0, Math.max(0, comma))) ?? [];
  const picture = checkedUpload({
    name,
    contentType,
    data: Buffer.from(dataUrl.slice(comma + 1), "base64"),
  });
  // A refused picture and types other than PNG are returned as they are. A PNG must begin with the
  // signature and have at least one byte after it.
  if (picture?.contentType !== "image/png") return picture;
  const isPng = picture.data.length > 8 && pngSignature.equals(picture.data.subarray(0, 8));
  return isPng ? picture : null;
}
