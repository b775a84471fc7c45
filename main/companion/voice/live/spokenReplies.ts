import { errorText } from "../../../../common/records.ts";
import type { SpokenReply } from "../../../../common/voice/voiceRecords.ts";
import type { SpeechSound } from "../provider/speechSynthesis.ts";
import type { SpeechItem } from "./speechQueue.ts";
import type { Timers } from "./spokenApprovals.ts";

const ackTimeoutMs = 60_000;

export interface SpokenRepliesOptions {
  conversationId: string;
  /** Null without a voice. */
  synthesize(text: string): Promise<SpeechSound | null>;
  /** Hands a reply to where it is played; false when nobody plays it. */
  deliverSpeech(reply: SpokenReply): boolean;
  log(text: string): void;
  timers?: Timers;
}

/** Has texts read aloud and played, and waits until each was heard. */
export function createSpokenReplies({
  conversationId,
  synthesize,
  deliverSpeech,
  log,
  timers = globalThis,
}: SpokenRepliesOptions) {
  const playing = new Map<string, () => void>();
  let count = 0;
  let cuts = 0;

  function stopWaiting(): void {
    for (const end of playing.values()) end();
  }

  async function soundOf(text: string): Promise<SpeechSound | null> {
    try {
      const sound = await synthesize(text);
      if (sound) return sound;
      log("live speak: no audio synthesized (missing voice key?) — delivering text only");
    } catch (error) {
      log(`live speak: synthesis failed — ${errorText(error)}`);
    }
    return null;
  }

  return {
    async speak({ text, priority }: SpeechItem): Promise<number | null> {
      const id = `${conversationId}_${++count}`;
      const cutsBefore = cuts;
      const sound = await soundOf(text);
      if (cuts > cutsBefore) return null;
      const audio = sound?.audio ?? null;
      const contentType = sound?.contentType ?? "";
      try {
        if (!deliverSpeech({ id, text, audio, contentType, priority })) return null;
        // The window shows what it can't play.
        if (!audio) return Date.now();
      } catch (error) {
        log(`live speak: delivery failed — ${errorText(error)}`);
        return null;
      }
      await new Promise<void>((resolve) => {
        const timer = timers.setTimeout(end, ackTimeoutMs);
        function end(): void {
          timers.clearTimeout(timer);
          playing.delete(id);
          resolve();
        }
        playing.set(id, end);
      });
      return Date.now();
    },
    /** False when nobody waits for that reply. */
    ackSpoken(id: string): boolean {
      const end = playing.get(id);
      end?.();
      return end !== undefined;
    },
    /** Nobody wants to hear what is being spoken or about to be. */
    cut(): void {
      cuts++;
      stopWaiting();
    },
    stopWaiting,
  };
}
