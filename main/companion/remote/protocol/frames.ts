/** What the user's devices send each other through the relay: one JSON object each. */
import { isOneOf, isRecord, parseJson, textOf, type UnknownRecord } from "../../../../common/records.ts";

const protocolVersion = 2;

/** What a device receives when it works for another one. */
export const requestFrameTypes = ["session.start", "session.stop", "session.approve", "jobs.answer"] as const;
/** What a device receives when another one works for it. */
export const replyFrameTypes = [
  "session.accepted",
  "session.rejected",
  "session.event",
  "session.approval",
  "session.done",
] as const;
export const liveFrameTypes = ["live.session", "live.audio.up", "live.audio.down"] as const;

const frameTypes = [
  ...requestFrameTypes,
  ...replyFrameTypes,
  ...liveFrameTypes,
  "hello",
  "welcome",
  "presence",
  "ping",
  "pong",
  "jobs.update",
  "jobs.answer.result",
  "brief.update",
  "error",
] as const;
export type FrameType = (typeof frameTypes)[number];

/** The relay adds `from`, the device that sent it; a device never writes that. */
export interface RelayFrame extends UnknownRecord {
  v: typeof protocolVersion;
  t: FrameType;
}

export function makeFrame(t: FrameType, fields: UnknownRecord = {}): RelayFrame {
  return { v: protocolVersion, t, ...fields };
}

/** Throws for what is no frame of this version; its fields are still unchecked. */
export function parseFrame(given: unknown): RelayFrame {
  const frame = typeof given === "string" ? parseJson(given) : given;
  if (frame === undefined) throw new Error("protocol: frame is not valid JSON");
  if (!isRecord(frame)) throw new Error("protocol: frame is not an object");
  if (!isOneOf(frame.t, frameTypes)) throw new Error(`protocol: unknown frame type "${textOf(frame.t)}"`);
  if (frame.v !== protocolVersion) {
    throw new Error(`protocol: unsupported version ${textOf(frame.v)} (want ${protocolVersion})`);
  }
  return frame as RelayFrame;
}

let ids = 0;

export const newSessionId = (random = Math.random) => newId("rs", random);
export const newCallId = (random = Math.random) => newId("rc", random);

function newId(prefix: string, random: () => number): string {
  const digits = random().toString(36).slice(2, 8).padEnd(6, "0");
  return `${prefix}_${digits}${(++ids).toString(36)}`;
}

/** An id as frames carry it; null for anything else. */
export function frameId(value: unknown): string | null {
  return typeof value === "string" && /^[A-Za-z0-9_.:-]{1,128}$/.test(value) ? value : null;
}

/** Whether a text can name a stored session, and never a file elsewhere. */
export function isThreadId(value: unknown): value is string {
  return (
    typeof value === "string" && /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/.test(value) && !value.includes("..")
  );
}

const hidden = /[\0-\x1f\x7f-\xa0\u1680\u2000-\u200f\u2028-\u202f\u205f-\u2064\u2066-\u206f\u3000\ufeff]/g;

/** The beginning of a text in which nothing hides; null when it is none. */
export function neutralizeFrameText(value: unknown, limit = 128): string | null {
  return typeof value === "string" ? value.slice(0, limit).replace(hidden, "\ufffd") : null;
}

/** The device that a frame came from, as the relay says. */
export function senderId(value: unknown): string | undefined {
  const isId = typeof value === "string" && value.length <= 128;
  return (isId && neutralizeFrameText(value)?.trim()) || undefined;
}

/** A text from another device, cut with a note of how much is missing. */
export function clipRemoteText(value: unknown, limit = 100_000): string {
  if (typeof value !== "string") return "";
  if (value.length <= limit) return value;
  const removed = value.length - limit;
  return `${value.slice(0, limit)}\n[${removed} chars elided: the device sent more than ${limit} characters]`;
}
