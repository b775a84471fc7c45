import { type RefObject, useEffect, useRef, useState } from "react";
import { useStore } from "../../../shared/state/store.ts";
import { createDictation, type Dictation, dictationErrorText } from "../../../shared/voice/dictation.ts";
import type { ChatRoot } from "../state/chatRoot.ts";

const errorMs = 6000;

export interface ComposerDictation {
  step: "idle" | "starting" | "listening";
  error: string;
  toggle(): void;
  /** Whether the text that is being sent was dictated; asked once for each message. */
  takePending(): boolean;
}

/** Writes what the user says into the text that they have, and sends each utterance that is to run at once. */
export function useDictation(
  root: ChatRoot,
  textbox: RefObject<HTMLTextAreaElement | null>,
  sendDictated: () => void,
): ComposerDictation {
  const send = useRef(sendDictated);
  send.current = sendDictated;
  const [error, setError] = useState("");
  const [{ dictation, endUtterance, takePending }] = useState(() => {
    /** The text as the present utterance was last written into it; null between two. */
    let written: DictatedText | null = null;
    let isPending = false;
    /** The words of the present utterance went with a message, or the user has changed them. */
    let isLeftAlone = false;

    function write(said: string): void {
      if (isLeftAlone || (!written && !said)) return;
      const { draftText, triggerDraft } = root.store.get();
      const box = textbox.current;
      // A trigger's text must stay as it is around what is filled in.
      const slot = triggerDraft && box && { start: box.selectionStart, end: box.selectionEnd };
      const place = written ? movedPlace(written, draftText) : slot;
      isLeftAlone = written !== null && place === null;
      if (isLeftAlone) return;
      written = insertDictation(draftText, place, said);
      root.changeDraft(written.text);
      if (slot) root.store.set({ selection: { start: written.caret, end: written.caret } });
    }
    function endUtterance(): void {
      written = null;
      isLeftAlone = false;
    }

    const dictation: Dictation = createDictation(root.api, {
      onText(text) {
        write(text);
        if (!text) endUtterance();
      },
      onUtterance(text, { autoSend }) {
        write(text);
        const isWritten = !isLeftAlone;
        endUtterance();
        if (!isWritten) return;
        isPending = true;
        if (autoSend) send.current();
      },
      onError: (reason) =>
        setError(dictationErrorText(reason, "Dictation dropped — click the mic to reconnect.")),
    });
    return {
      dictation,
      endUtterance,
      takePending() {
        const wasPending = isPending;
        isPending = false;
        isLeftAlone = written !== null;
        return wasPending || isLeftAlone;
      },
    };
  });
  const { step } = useStore(dictation.store, (state) => state);

  useEffect(() => dictation.dispose, [dictation]);
  useEffect(() => {
    if (!error) return;
    const timer = setTimeout(() => setError(""), errorMs);
    return () => clearTimeout(timer);
  }, [error]);

  return {
    step,
    error,
    toggle() {
      setError("");
      if (step === "idle") {
        endUtterance();
        void root.api.warm().catch(() => {});
      }
      dictation.toggle();
    },
    takePending,
  };
}

interface TextRange {
  start: number;
  end: number;
}

interface DictatedText extends TextRange {
  text: string;
  /** Right behind the words. */
  caret: number;
}

/** Puts what was said in a place of a text, or behind it, with blanks where words would touch. */
export function insertDictation(text: string, place: TextRange | null, said: string): DictatedText {
  const before = place ? text.slice(0, place.start) : text.trimEnd();
  const after = place ? text.slice(place.end) : "";
  const head = before + (/\S$/.test(before) && /^\S/.test(said) ? " " : "") + said;
  const gap = /^\S/.test(after) && /\S$/.test(said) ? " " : "";
  return {
    text: head + gap + after,
    start: before.length,
    end: head.length + gap.length,
    caret: head.length,
  };
}

/** Where the words stand now that the text around them may have changed; null when they have changed themselves. */
function movedPlace({ text, start, end }: DictatedText, now: string): TextRange | null {
  if (now.startsWith(text.slice(0, end))) return { start, end };
  const moved = now.length - text.length;
  return now.endsWith(text.slice(start)) ? { start: start + moved, end: end + moved } : null;
}
