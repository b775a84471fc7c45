import type { DictationEvent } from "./voiceRecords.ts";

export interface UtteranceSegmenterOptions {
  /** `flush` marks what was left when the stream closed or the program spoke; it may be cut off. */
  onUtterance(text: string, how: { flush: boolean; spokenAt: number }): void;
  /** Everything heard of the present utterance, guesses included. */
  onText?(visible: string): void;
}

/** Puts finished utterances together from the pieces that the speech service recognises. */
export function createUtteranceSegmenter({ onUtterance, onText }: UtteranceSegmenterOptions) {
  let committed = "";
  let interim = "";
  let spokenAt = Number.POSITIVE_INFINITY;

  const visible = () => `${committed} ${interim}`.trim();

  function reset(): void {
    committed = "";
    interim = "";
    spokenAt = Number.POSITIVE_INFINITY;
  }

  function finish(text: string, flush: boolean): void {
    const how = { flush, spokenAt };
    reset();
    if (text) onUtterance(text, how);
  }

  return {
    handle(event: DictationEvent): void {
      if (event.type === "close") finish(visible(), true);
      else if (event.type === "utterance-end" && committed) finish(committed, false);
      else if (event.type === "transcript") {
        const { text, isFinal, speechFinal, isCut } = event;
        if (text) spokenAt = Math.min(spokenAt, event.spokenAt);
        interim = isFinal ? "" : text;
        if (isFinal) committed = `${committed} ${text}`.trim();
        onText?.(visible());
        if (isCut && isFinal) finish(committed, true);
        else if (speechFinal && committed) finish(committed, false);
      }
    },
    reset,
    visible,
  };
}
