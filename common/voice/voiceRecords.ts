/** What pages and main process tell each other of dictation, spoken replies and Live. */
import type { JobRecord } from "../jobs/jobRecord.ts";

/** Why nothing can be dictated or spoken. */
export type VoiceUnavailableReason = "voice-off" | "no-key";

/** The message of an error when the speech service doesn't take the user's key. */
export const keyRefused = "key-refused";

/** What a stream of recognised speech reports. */
export type DictationEvent =
  | { type: "open" | "utterance-end" | "close" }
  /** The program speaks, so that nothing is heard; and it has ended. */
  | { type: "held" | "released" }
  | {
      type: "transcript";
      text: string;
      /** Won't change any more. */
      isFinal: boolean;
      /** The speaker paused after it. */
      speechFinal: boolean;
      /** When its first word was said, in milliseconds since the epoch. */
      spokenAt: number;
      /** The program began to speak over it, so that the rest may be missing. */
      isCut?: true;
    }
  | { type: "error"; message: string };

/** How a spoken conversation is doing. */
export interface LiveState {
  active: boolean;
  /** False while paused. */
  listening: boolean;
  pendingApproval: boolean;
  /** What the user is asked for that; empty without one. */
  approvalQuestion: string;
  /** What was said while a task was running and waits for its end. */
  queuedUtterances: number;
  jobsAnnounced: number;
  runningTaskId: string | null;
  /** Milliseconds since the epoch. */
  lastUtteranceAt: number;
}

/** A reply to be played. */
export interface SpokenReply {
  id: string;
  text: string;
  /** Null when none could be made. */
  audio: Uint8Array | null;
  /** Its media type; empty without sound. */
  contentType: string;
  priority: "reply" | "announce";
}

/** Null and empty while no conversation runs. */
export interface LiveStateMessage {
  conversationId: string | null;
  state: LiveState | null;
  /** Those that the conversation began, newest first. */
  jobs: JobRecord[];
}

/** What a request for voice answers. A reason is one of the known words or the message of an error. */
export type VoiceReply<Answer = unknown> = ({ ok: true } & Answer) | { ok: false; reason: string };

export type DictationReply = VoiceReply<{
  /** Stands with each event of this dictation. */
  session: number;
  /** The program speaks already, and nothing is heard until it has ended. */
  isHeld: boolean;
  /** Send what was dictated without a click. */
  autoSend: boolean;
  /** Read the answer to it aloud. */
  voiceReplies: boolean;
}>;

export type SpeakPlanReply = VoiceReply<{
  chunks: string[];
  voices: { id: string; label: string }[];
}>;

export type SpeakChunkReply = VoiceReply<{ audio: Uint8Array; contentType: string }>;

export type LiveReply = VoiceReply<{ conversationId: string; alreadyRunning?: true }>;

export interface LiveEnded {
  ok: true;
  /** Null when none ran. */
  conversationId: string | null;
}
