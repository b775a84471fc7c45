export type SpeechPriority = "reply" | "announce";

export interface SpeechItem {
  text: string;
  priority: SpeechPriority;
}

/**
 * Settles once the text was spoken or given up: with the time at which its listener knows it, in milliseconds since the
 * epoch, or null when nobody does.
 */
export type Speak = (item: SpeechItem) => Promise<number | null>;

interface WaitingItem extends SpeechItem {
  /** Runs once the text was spoken or given up. */
  after?(knownAt: number | null): void;
}

/** Speaks one text at a time, replies before announcements. */
export function createSpeechQueue(speak: Speak) {
  let waiting: WaitingItem[] = [];
  let isSpeaking = false;

  async function drain(): Promise<void> {
    if (isSpeaking) return;
    isSpeaking = true;
    for (let item = takeNext(); item; item = takeNext()) {
      const { after, ...spoken } = item;
      // The next text is spoken whatever became of this one.
      await Promise.resolve(spoken)
        .then(speak)
        .catch(() => null)
        .then(after)
        .catch(() => {});
    }
    isSpeaking = false;
  }

  function takeNext(): WaitingItem | undefined {
    const next = waiting.find(({ priority }) => priority === "reply") ?? waiting[0];
    waiting = waiting.filter((item) => item !== next);
    return next;
  }

  return {
    say(text: string, item: Partial<Omit<WaitingItem, "text">> = {}): void {
      if (!text.trim()) return;
      waiting.push({ priority: "reply", ...item, text: text.trim() });
      void drain();
    },
    /** What is being spoken goes on. */
    clear(dropped?: SpeechPriority): void {
      waiting = dropped ? waiting.filter(({ priority }) => priority !== dropped) : [];
    },
  };
}

export type SpeechQueue = ReturnType<typeof createSpeechQueue>;
