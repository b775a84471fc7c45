/** Reads what a device sends that speaks through this one. */
import { isRecord, recordOf } from "../../../../common/records.ts";
import { type LiveExtension, parseLiveExtension } from "./requestFrames.ts";

const maxAudioCharacters = 32_768;

export interface LiveSessionStart {
  live: LiveExtension;
  sampleRate: number;
  /** Whose news the user wants to hear there. */
  announcements: { externalJobs: boolean; agents: boolean; watches: boolean };
}

/** Null when any part of it is malformed. */
export function parseLiveSessionStart(frame: unknown): LiveSessionStart | null {
  const { live, audio = {} } = recordOf(frame);
  const conversation = parseLiveExtension(live);
  const { announcements = {} } = recordOf(live);
  if (!conversation || !isRecord(announcements) || !isRecord(audio)) return null;
  const { sampleRate = 16_000 } = audio;
  const isRate = Number.isInteger(sampleRate) && Number(sampleRate) >= 8000 && Number(sampleRate) <= 48_000;
  const { externalJobs = false, agents = true, watches = true } = announcements;
  if (!isRate || [externalJobs, agents, watches].some((flag) => typeof flag !== "boolean")) return null;
  return {
    live: conversation,
    sampleRate: Number(sampleRate),
    announcements: { externalJobs, agents, watches } as LiveSessionStart["announcements"],
  };
}

/** The sound of a frame; null when it isn't well-formed. */
export function parseLiveAudioUp(frame: unknown): Buffer | null {
  const { seq = 0, data } = recordOf(frame);
  const isSound =
    typeof data === "string" && data.length <= maxAudioCharacters && /^[A-Za-z0-9+/]+={0,2}$/.test(data);
  return isSound && Number.isInteger(seq) && Number(seq) >= 0 ? Buffer.from(data, "base64") : null;
}

/** Sound as texts that each fit into a frame. */
export function base64Chunks(audio: Uint8Array, most = maxAudioCharacters): string[] {
  const bytes = Buffer.from(audio);
  // Three bytes are four characters, so that each piece can be read alone.
  const size = Math.max(1, Math.floor(most / 4)) * 3;
  const chunks: string[] = [];
  for (let at = 0; at < bytes.length; at += size) chunks.push(bytes.toString("base64", at, at + size));
  return chunks;
}
