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
    /** The text before the present utterance, and the place for it; null between two. */
    let base: { text: string; place: TextRange | null } | null = null;
    let isPending = false;
    /** The words of the present utterance went with a message that the user sent meanwhile. */
    let isSent = false;

    function write(said: string): void {
      if (isSent) return;
      const { draftText, triggerDraft } = root.store.get();
      const box = textbox.current;
      base ??= {
        text: draftText,
        // A trigger's text must stay as it is around what is filled in.
        place: triggerDraft && box && { start: box.selectionStart, end: box.selectionEnd },
      };
      const { text, caret } = insertDictation(base.text, base.place, said);
      root.changeDraft(text);
      if (base.place) root.store.set({ selection: { start: caret, end: caret } });
    }
    function endUtterance(): void {
      base = null;
      isSent = false;
    }

    const dictation: Dictation = createDictation(root.api, {
      onText(text) {
        write(text);
        if (!text) endUtterance();
      },
      onUtterance(text, { autoSend }) {
        const wasSent = isSent;
        write(text);
        endUtterance();
        if (wasSent) return;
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
        isSent = base !== null;
        return wasPending || isSent;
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

/** Puts what was said in a place of a text, or behind it, with blanks where words would touch. */
export function insertDictation(text: string, place: TextRange | null, said: string) {
  if (!said) return { text, caret: place?.start ?? text.length };
  const before = place ? text.slice(0, place.start) : text.trimEnd();
  const after = place ? text.slice(place.end) : "";
  const head = before + (/\S$/.test(before) && /^\S/.test(said) ? " " : "") + said;
  const gap = /^\S/.test(after) && /\S$/.test(said) ? " " : "";
  return { text: head + gap + after, caret: head.length };
}
