/** What users tell the makers: the form that they fill in, and their ratings of what the agent did. */

export const feedbackCategories = {
  bug: "Bug",
  feature_request: "Feature request",
  bad_result: "Bad result",
  good_result: "Good result",
  safety: "Safety",
  performance: "Performance",
  other: "Other",
} as const;

export type FeedbackCategory = keyof typeof feedbackCategories;

export function isFeedbackCategory(value: unknown): value is FeedbackCategory {
  return typeof value === "string" && Object.hasOwn(feedbackCategories, value);
}

export type AttachmentKind = "image" | "audio" | "video" | "file";

export interface AttachmentType {
  contentType: string;
  kind: AttachmentKind;
  extension: string;
}

const attachmentTypes: Readonly<Record<string, readonly [AttachmentKind, extension: string]>> = {
  "image/png": ["image", "png"],
  "image/jpeg": ["image", "jpg"],
  "image/webp": ["image", "webp"],
  "audio/webm": ["audio", "weba"],
  "audio/mpeg": ["audio", "mp3"],
  "audio/wav": ["audio", "wav"],
  "audio/mp4": ["audio", "m4a"],
  "video/webm": ["video", "webm"],
  "video/mp4": ["video", "mp4"],
  "application/pdf": ["file", "pdf"],
  "text/plain": ["file", "txt"],
  "application/json": ["file", "json"],
  "application/zip": ["file", "zip"],
};

export const attachmentTypeNames = Object.keys(attachmentTypes);

/** Null for what isn't taken. */
export function attachmentType(contentType: string): AttachmentType | null {
  const name = (contentType.split(";")[0] ?? "").trim().toLowerCase();
  const type = Object.hasOwn(attachmentTypes, name) ? attachmentTypes[name] : undefined;
  return type ? { contentType: name, kind: type[0], extension: type[1] } : null;
}

export const maxAttachments = 8;
const mebibyte = 1_048_576;
const attachmentCaps: Readonly<Record<AttachmentKind, number>> = {
  image: 12 * mebibyte,
  audio: 48 * mebibyte,
  video: 192 * mebibyte,
  file: 24 * mebibyte,
};

export function fitsAttachment(kind: AttachmentKind, bytes: number): boolean {
  return bytes > 0 && bytes <= attachmentCaps[kind];
}

/** The pictures that the program itself adds to a report. */
export const reportPictures = { mivoShot: "mivo-window.png", screenshot: "screen-capture.png" } as const;

/** What a report is about when it is about one message. */
export interface FeedbackMessage {
  sessionId: string;
  role: "user" | "assistant";
  text: string;
  ts: string;
}

/** What a page knows when it asks for the form. */
export interface FeedbackContext extends Partial<FeedbackMessage> {
  category?: FeedbackCategory;
  /** False: the picture of the window isn't sent unless the user wants it. */
  attachMivoShot?: boolean;
}

export interface FeedbackSession {
  id: string;
  /** Its recent activity, line by line. */
  trail: string[];
}

/** What the form opens with. */
export interface FeedbackFormPrefill {
  appVersion: string;
  platform: string;
  arch: string;
  frontApp: string;
  windowTitle: string;
  /** Pictures are data URLs, empty where there is none. */
  screenshot: string;
  hasCapture: boolean;
  mivoShot: string;
  session: FeedbackSession;
  description: string;
  message?: FeedbackMessage;
  category?: FeedbackCategory;
  attachMivoShot?: false;
}

export type FeedbackDiagnostics = Partial<
  Pick<
    FeedbackFormPrefill,
    "appVersion" | "platform" | "arch" | "frontApp" | "windowTitle" | "screenshot" | "mivoShot"
  >
>;

/** A file that the main process holds for the report. */
export interface FeedbackUpload {
  id: string;
  name: string;
  contentType: string;
}

export interface FeedbackForm {
  category: FeedbackCategory;
  description: string;
  diagnostics: FeedbackDiagnostics;
  message?: FeedbackMessage;
  session?: FeedbackSession;
  uploads?: FeedbackUpload[];
}

/** A part of a file on its way to the main process: as one message, a long recording would end the program. */
export interface FeedbackFilePiece {
  id: string;
  /** Of the whole file, in bytes. */
  size: number;
  /** Where the piece begins. */
  at: number;
  data: Uint8Array;
}

export interface FeedbackResult {
  ok: boolean;
  channel: "endpoint";
  /** Told to the user. */
  message: string;
  /** How many were sent. */
  attachments: number;
  /** Of the report, where the service gave one. */
  id?: string;
}

export type Rating = "up" | "down";

export function isRating(value: unknown): value is Rating {
  return value === "up" || value === "down";
}

export interface ToolFeedback {
  sessionId: string;
  callId: string;
  tool: string;
  rating: Rating;
  note: string;
}

export interface ResponseFeedback {
  sessionId: string;
  responseId: string;
  /** Those that ran for the answer. */
  tools: string[];
  rating: Rating;
  note: string;
}
