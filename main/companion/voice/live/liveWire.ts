import type { JobRecord } from "../../../../common/jobs/jobRecord.ts";
import { createUtteranceSegmenter } from "../../../../common/voice/utteranceSegmenter.ts";
import type { DictationEvent } from "../../../../common/voice/voiceRecords.ts";
import type { TurnServices } from "../../../turn/runners/turnServices.ts";
import { type ConversationJobsOptions, createConversationJobs } from "./conversationJobs.ts";
import { createLive, type LiveOptions } from "./live.ts";
import { createLiveDigest } from "./liveDigest.ts";
import { createSpokenReplies, type SpokenRepliesOptions } from "./spokenReplies.ts";
import { createSpokenTasks } from "./spokenTasks.ts";

export interface LiveWireOptions
  extends Pick<LiveOptions, "controls" | "onEnd" | "idleTimeoutMs">,
    Pick<SpokenRepliesOptions, "conversationId" | "synthesize" | "deliverSpeech">,
    Pick<ConversationJobsOptions, "destinationClearsBar"> {
  services: TurnServices;
  /** Has windows stop playing at once. */
  cutSpeech(): void;
  /** Something changed that is shown. */
  onStateChange(): void;
}

export type LiveWire = ReturnType<typeof createLiveWire>;

/** A spoken conversation at this desktop: heard by dictation, worked on by agent turns, answered through a window. */
export function createLiveWire({
  services,
  conversationId,
  synthesize,
  deliverSpeech,
  cutSpeech,
  destinationClearsBar,
  onStateChange,
  ...options
}: LiveWireOptions) {
  const log = (text: string) => services.log(`morvane-mivo: ${text}`);
  const digest = createLiveDigest();
  const replies = createSpokenReplies({ conversationId, synthesize, deliverSpeech, log });
  const tasks = createSpokenTasks({
    services,
    conversationId,
    ask: (summary, signal) => live.handleApprovalRequest(summary, signal),
    onChange: onStateChange,
  });
  const live = createLive({
    ...options,
    digest,
    startTask: tasks.startTask,
    speak: replies.speak,
    requestStop() {
      tasks.stopNewest();
      replies.cut();
      cutSpeech();
    },
  });
  const jobs = createConversationJobs({
    conversationId,
    settings: services.settings,
    destinationClearsBar,
    announce: live.announceJob,
  });
  const segmenter = createUtteranceSegmenter({
    onUtterance(text, { flush, spokenAt }) {
      if (flush) live.handleRemnant(text);
      else live.handleUtterance(text, spokenAt);
      onStateChange();
    },
  });
  let dictation: number | null = null;

  return {
    conversationId,
    live,
    /** A window has played a reply; false when nobody waited for it. */
    ackSpoken: replies.ackSpoken,
    /** Only what this dictation hears counts. */
    adoptDictationSession(session: number | null): void {
      // What an earlier dictation left unfinished doesn't belong to what is said now.
      segmenter.reset();
      dictation = session;
    },
    onDictationEvent(event: DictationEvent, session: number): void {
      if (session !== dictation) return;
      // Nobody waits for the end of what a lost stream left unfinished.
      if (event.type === "close") segmenter.reset();
      else segmenter.handle(event);
    },
    injectUtterance: (text: string) =>
      segmenter.handle({ type: "transcript", text, isFinal: true, speechFinal: true, spokenAt: Date.now() }),
    syncJobs(all: readonly JobRecord[]): void {
      digest.setJobs(jobs.sync(all));
      onStateChange();
    },
    dispose(): void {
      tasks.stopAll();
      replies.stopWaiting();
    },
  };
}
