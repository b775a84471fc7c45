/** What is read aloud in the shown chat, and where the reading is. */
import { clampSpeakRate, formatSpeakRate } from "../../../../common/settings/speakRate.ts";

/** One answer, cut into the pieces that are spoken one after the other. */
export interface SpokenReplyTrack {
  sessionId: string;
  id: string;
  chunks: readonly string[];
}

export interface SpokenReplyState {
  sessionId: string | null;
  /** The last ones, oldest first. */
  tracks: readonly SpokenReplyTrack[];
  /** Of the present one; -1 without one. */
  index: number;
  chunk: number;
  playing: boolean;
  /** The bar was closed; what is spoken goes on. */
  dismissed: boolean;
  rate: number;
  /** Empty for the usual one. */
  voice: string;
  /** Grows whenever the present piece begins anew. */
  seek: number;
  note: { text: string } | null;
}

export type SpokenReplyAction =
  | { type: "session"; sessionId: string | null }
  | { type: "reply"; track: SpokenReplyTrack }
  | { type: "dismiss" | "toggle" | "stop" | "prev" | "next" | "advance" | "clear-note" }
  | { type: "rate"; rate: number; saved?: boolean }
  | { type: "voice"; voice: string; label?: string; saved?: boolean };

const maxTracks = 20;

export function initialReplies(
  sessionId: string | null,
  { rate, voice }: Pick<SpokenReplyState, "rate" | "voice">,
): SpokenReplyState {
  return {
    sessionId,
    tracks: [],
    index: -1,
    chunk: 0,
    playing: false,
    dismissed: false,
    rate,
    voice,
    seek: 0,
    note: null,
  };
}

export function currentTrack({ tracks, index }: SpokenReplyState): SpokenReplyTrack | undefined {
  return tracks[index];
}

export function spokenReplyReducer(state: SpokenReplyState, action: SpokenReplyAction): SpokenReplyState {
  const { tracks, index, chunk, seek } = state;
  const track = currentTrack(state);
  const from = (next: number) => ({ ...state, index: next, chunk: 0, playing: true, seek: seek + 1 });
  const stopped = { ...state, playing: false, chunk: 0, seek: seek + 1 };
  switch (action.type) {
    case "session":
      return action.sessionId === state.sessionId ? state : initialReplies(action.sessionId, state);
    case "reply": {
      if (!state.sessionId || action.track.sessionId !== state.sessionId) return state;
      const kept = [...tracks, action.track].slice(-maxTracks);
      return { ...from(kept.length - 1), tracks: kept, dismissed: false };
    }
    case "dismiss":
      return track ? { ...state, dismissed: true } : state;
    case "toggle":
      return track ? { ...state, playing: !state.playing } : state;
    case "stop":
      return stopped;
    case "prev":
      return index > 0 ? from(index - 1) : state;
    case "next":
      return track && index < tracks.length - 1 ? from(index + 1) : state;
    case "advance":
      if (!track) return state;
      return chunk + 1 < track.chunks.length ? { ...state, chunk: chunk + 1 } : stopped;
    case "rate": {
      const rate = clampSpeakRate(action.rate);
      const text = `Speed ${formatSpeakRate(rate)} saved as your default.`;
      return { ...state, rate, note: action.saved ? { text } : state.note };
    }
    case "voice": {
      const { voice, label, saved } = action;
      if (voice === state.voice) return state;
      const text = `${label} saved as your default — it starts with the next sentence.`;
      return { ...state, voice, note: saved ? { text } : state.note };
    }
    case "clear-note":
      return { ...state, note: null };
  }
}
