import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import type { UnknownRecord } from "../../../common/records.ts";
import type { StoredSettings } from "../../../common/settings/settings.ts";
import { createUtteranceSegmenter } from "../../../common/voice/utteranceSegmenter.ts";
import type { DictationEvent, VoiceUnavailableReason } from "../../../common/voice/voiceRecords.ts";
import { createConversationJobs } from "../voice/live/conversationJobs.ts";
import { createLive, type Live, type LiveOptions } from "../voice/live/live.ts";
import { createLiveDigest } from "../voice/live/liveDigest.ts";
import type { SpeechItem } from "../voice/live/speechQueue.ts";
import { mp3Length } from "../voice/provider/soundLength.ts";
import type { SpeechSound } from "../voice/provider/speechSynthesis.ts";
import type { DeepgramStream } from "../voice/provider/transcription.ts";
import { frameId, makeFrame, type RelayFrame, senderId } from "./protocol/frames.ts";
import {
  base64Chunks,
  type LiveSessionStart,
  parseLiveAudioUp,
  parseLiveSessionStart,
} from "./protocol/liveFrames.ts";

const sttRetryMs = 1000;
/** How often an ending conversation looks whether its last reply is out, and for how long. */
const endSettleMs = 250;
const endSettleMaxMs = 15_000;
/** Devices send what they hear without a pause. */
const lostAfterMs = 10_000;

/** Devices don't tell when they have played a reply. Where its sound doesn't tell its length, nobody speaks faster. */
const minMsPerCharacter = 50;

/** One that another device holds. */
export interface LiveConversation {
  conversationId: string;
  from?: string;
  /** Asks the user aloud. */
  ask: Live["handleApprovalRequest"];
}

/** The tasks of one conversation. */
export interface LiveTaskRunner {
  startTask: LiveOptions["startTask"];
  stopNewest(): void;
  stopAll(): void;
}

export interface LiveAudioHostOptions {
  send(frame: RelayFrame): void;
  /** Null when the device can hear and speak. */
  unavailableReason(): VoiceUnavailableReason | null;
  makeStt(options: { sampleRate: number; onEvent(event: DictationEvent): void }): DeepgramStream;
  synthesize(text: string): Promise<SpeechSound | null>;
  makeTaskRunner(conversation: LiveConversation): LiveTaskRunner;
  /** Whether others may run tasks here now. */
  allowRemote(): boolean;
  /** A conversation runs at this desktop. */
  hostBusy(): boolean;
  getSettings(): StoredSettings;
  getJobs(): readonly JobRecord[];
  destinationClearsBar(job: JobRecord): boolean;
}

interface Conversation {
  isFinished(): boolean;
  /** Says that it runs. */
  accept(): void;
  sid: string;
  from?: string;
  hear(audio: Buffer): void;
  /** Its device sends nothing more, as after a crash. */
  isLost(): boolean;
  resume(): void;
  /** Says farewell first. */
  end(): void;
  finish(reason: "ended" | "stt_failed" | "shutdown"): void;
  syncJobs(jobs: readonly JobRecord[]): void;
}

/** Hears, thinks and speaks for another of the user's devices, such as a phone; one conversation at a time. */
export function createLiveAudioHost(options: LiveAudioHostOptions) {
  const { send, allowRemote, unavailableReason, hostBusy } = options;
  let active: Conversation | null = null;

  function refusal(frame: RelayFrame): [reason: string, message: string] | null {
    if (!parseLiveSessionStart(frame)) return ["bad_request", "Malformed live.session start."];
    if (!allowRemote()) return ["not_sharing", "This device isn't accepting remote tasks."];
    const reason = unavailableReason();
    if (reason === "voice-off") {
      const message = "Voice is turned off on this computer. Turn it on in Settings → Voice.";
      return ["voice_off", message];
    }
    if (reason) return ["no_voice_key", "This computer has no voice key configured."];
    return active || hostBusy()
      ? ["busy", "A voice conversation is already running on this computer."]
      : null;
  }

  function start(sid: string, frame: RelayFrame): void {
    const wanted = parseLiveSessionStart(frame);
    const from = senderId(frame.from);
    // The device that begins anew no longer knows how to end what it lost.
    if (wanted && from && active?.from === from && active.isLost()) active.finish("ended");
    const refused = refusal(frame);
    if (refused || !wanted) {
      const [reason, message] = refused ?? [];
      send(makeFrame("live.session", { sid, action: "rejected", reason, message }));
      return;
    }
    const started = startConversation(sid, from, wanted, options, () => {
      active = null;
    });
    active = started.isFinished() ? null : started;
  }

  return {
    handle(frame: RelayFrame): void {
      const sid = frameId(frame.sid);
      if (!sid) return;
      const isActive = active?.sid === sid;
      // Only the device that holds the conversation is heard; anybody of the user's may end it.
      const isHolder = isActive && active?.from === senderId(frame.from);
      if (frame.t === "session.stop" || (frame.t === "live.session" && frame.action === "stop")) {
        if (isActive) active?.end();
      } else if (frame.t === "live.audio.up") {
        const audio = isHolder ? parseLiveAudioUp(frame) : null;
        if (audio) active?.hear(audio);
      } else if (frame.action === "resume") {
        if (isHolder) active?.resume();
      } else if (frame.action !== "start") return;
      else if (isActive) active?.accept();
      else start(sid, frame);
    },
    syncJobs: (jobs: readonly JobRecord[]) => active?.syncJobs(jobs),
    stopAll(): void {
      const ending = active;
      ending?.finish("shutdown");
    },
    /** Whether a device holds a conversation. One that was lost ends with the question. */
    isActive(): boolean {
      if (active?.isLost()) active.finish("ended");
      return active !== null;
    },
  };
}

function startConversation(
  sid: string,
  from: string | undefined,
  { live: { conversationId }, sampleRate, announcements }: LiveSessionStart,
  {
    send,
    makeStt,
    synthesize,
    makeTaskRunner,
    getSettings,
    getJobs,
    destinationClearsBar,
  }: LiveAudioHostOptions,
  onFinished: () => void,
): Conversation {
  const tell = (action: string, fields: UnknownRecord = {}) =>
    send(makeFrame("live.session", { sid, action, ...fields }));
  const timers = trackedTimers();
  const digest = createLiveDigest();
  let stt: DeepgramStream | null = null;
  let isPaused = false;
  let isEnding = false;
  let isFinished = false;
  let seq = 0;
  let utteranceSeq = 0;
  let cuts = 0;
  let speechBusy = 0;
  /** Until then at least, the device plays what it got. */
  let playsUntil = 0;
  let hasHeard = false;
  let heardAt = Date.now();

  const tasks = makeTaskRunner({
    conversationId,
    from,
    ask: (summary, signal) => live.handleApprovalRequest(summary, signal),
  });
  const live = createLive({
    startTask: tasks.startTask,
    requestStop() {
      tasks.stopNewest();
      cuts++;
    },
    speak,
    digest,
    timers,
    onEnd: settle,
    controls: {
      pause() {
        isPaused = true;
        stopListening();
        tell("paused");
      },
      resume() {
        isPaused = false;
        if (listen()) tell("resumed");
      },
    },
  });
  const news = createConversationJobs({
    conversationId,
    surface: "remote",
    settings: () => narrowed(getSettings(), announcements),
    destinationClearsBar,
    announce: live.announceJob,
  });
  const segmenter = createUtteranceSegmenter({
    onUtterance(text, { flush, spokenAt }) {
      if (!flush && !isFinished) live.handleUtterance(text, spokenAt);
    },
  });

  async function speak({ text, priority }: SpeechItem): Promise<number | null> {
    if (isFinished) return null;
    const cutsBefore = cuts;
    speechBusy++;
    try {
      const sound = await synthesize(text);
      // Somebody said "stop" meanwhile.
      if (!sound || isFinished || cuts > cutsBefore) return null;
      const utteranceRef = `u${++utteranceSeq}`;
      const chunks = base64Chunks(sound.audio);
      chunks.forEach((data, index) => {
        const isFirst = index === 0;
        send(
          makeFrame("live.audio.down", {
            sid,
            seq: seq++,
            utteranceRef,
            data,
            ...(isFirst && { contentType: sound.contentType, text, priority }),
            ...(index === chunks.length - 1 && { last: true }),
          }),
        );
      });
      const lengthMs = mp3Length(sound.audio) || text.length * minMsPerCharacter;
      playsUntil = Math.max(playsUntil, Date.now()) + lengthMs;
      return playsUntil;
    } finally {
      speechBusy--;
    }
  }

  /** False when nothing can be heard. */
  function listen(): boolean {
    if (isFinished || isEnding || isPaused || stt) return false;
    try {
      const stream = makeStt({
        sampleRate,
        onEvent(event) {
          if (stream !== stt || isFinished) return;
          if (event.type === "open") hasHeard = true;
          segmenter.handle(event);
          if (event.type !== "close") return;
          stt = null;
          // A service that refuses the first stream refuses all; one that was lost comes back.
          if (!hasHeard) finish("stt_failed");
          else timers.setTimeout(listen, sttRetryMs);
        },
      });
      stt = stream;
      return true;
    } catch {
      finish("stt_failed");
      return false;
    }
  }

  function stopListening(): void {
    const stream = stt;
    stt = null;
    stream?.stop();
  }

  /** Ends once the last reply is out. */
  function settle(): void {
    if (isEnding) return;
    isEnding = true;
    stopListening();
    let waited = 0;
    const look = () => {
      waited += endSettleMs;
      if (speechBusy === 0 || waited >= endSettleMaxMs) finish("ended");
      else timers.setTimeout(look, endSettleMs);
    };
    timers.setTimeout(look, endSettleMs);
  }

  function finish(reason: "ended" | "stt_failed" | "shutdown"): void {
    if (isFinished) return;
    isFinished = true;
    isEnding = true;
    live.end();
    stopListening();
    tasks.stopAll();
    tell("ended", { reason });
    timers.clearAll();
    onFinished();
  }

  const accept = () => tell("accepted", { caps: { stt: true, tts: true }, sampleRate });
  const conversation: Conversation = {
    isFinished: () => isFinished,
    accept,
    sid,
    from,
    hear(audio) {
      heardAt = Date.now();
      stt?.sendAudio(audio);
    },
    isLost: () => Date.now() - heardAt >= lostAfterMs,
    resume: () => void live.resume(),
    end: live.end,
    finish,
    syncJobs: (all) => digest.setJobs(news.sync(all)),
  };
  accept();
  if (listen()) {
    live.start();
    conversation.syncJobs(getJobs());
  }
  return conversation;
}

/** News are told only when the user wants them here and there. */
function narrowed(
  settings: StoredSettings,
  { externalJobs, agents, watches }: LiveSessionStart["announcements"],
): StoredSettings {
  return {
    ...settings,
    liveAnnounceExternalJobs: externalJobs && settings.liveAnnounceExternalJobs,
    liveAnnounceExternalAgents: agents && settings.liveAnnounceExternalAgents,
    liveAnnounceExternalWatches: watches && settings.liveAnnounceExternalWatches,
  };
}

/** Timers that all end together. */
function trackedTimers() {
  const running = new Set<NodeJS.Timeout>();
  return {
    setTimeout: ((action: () => void, ms: number) => {
      const timer = setTimeout(() => {
        running.delete(timer);
        action();
      }, ms);
      running.add(timer);
      return timer;
    }) as typeof setTimeout,
    clearTimeout: ((timer: NodeJS.Timeout | undefined) => {
      clearTimeout(timer);
      if (timer) running.delete(timer);
    }) as typeof clearTimeout,
    clearAll(): void {
      for (const timer of running) clearTimeout(timer);
    },
  };
}
