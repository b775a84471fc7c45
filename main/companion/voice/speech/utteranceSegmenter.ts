import { isRecord, textOf } from "../../../../common/records.ts";
import type { DictationEvent } from "../../../../common/voice/voiceRecords.ts";

export interface UtteranceSegmenterOptions {
  /** `flush` marks what was left when the stream closed; it may be cut off. */
  onUtterance(text: string, how: { flush: boolean }): void;
  /** Everything heard of the present utterance, guesses included. */
  onText?(visible: string): void;
}

export interface UtteranceSegmenter {
  handle(event: unknown): void;
  reset(): void;
  visible(): string;
}

/** Puts finished utterances together from the pieces that the speech service recognises. */
export function createUtteranceSegmenter({
  onUtterance,
  onText,
}: UtteranceSegmenterOptions): UtteranceSegmenter {
  let committed = "";
  let interim = "";

  const visible = () => `${committed} ${interim}`.trim();

  function reset(): void {
    committed = "";
    interim = "";
  }

  function finish(text: string, flush: boolean): void {
    reset();
    if (text) onUtterance(text, { flush });
  }

  function handle(event: unknown): void {
    if (!isRecord(event)) return;
    const { type } = event as Partial<DictationEvent>;
    if (type === "close") finish(visible(), true);
    else if (type === "utterance-end" && committed) finish(committed.trim(), false);
    else if (type === "transcript") {
      const text = textOf(event.text);
      interim = event.isFinal ? "" : text;
      if (event.isFinal && text) committed = committed ? `${committed} ${text}` : text;
      onText?.(visible());
      if (event.speechFinal && committed) finish(committed.trim(), false);
    }
  }

  return { handle, reset, visible };
}
