import { type RefObject, useEffect, useRef, useState } from "react";
import { useStore } from "../../../shared/state/store.ts";
import { type DictatedText, insertDictation } from "../../../shared/voice/dictatedText.ts";
import {
  createDictationSession,
  type DictationSession,
  type DictationState,
  dictationErrorText,
} from "../../../shared/voice/dictationClient.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { draftOf, draftPlace } from "../state/chatState.ts";

const errorMs = 6000;

export interface ComposerDictation {
  state: DictationState;
  error: string;
  toggle(): void;
  /** Whether the text that is being sent was dictated; asked once for each message. */
  takePending(): boolean;
}

/** Writes what the user says into the text that they have, and sends each utterance that is to run at once. */
export function useDictation(
  root: ChatRoot,
  composerRef: RefObject<HTMLTextAreaElement | null>,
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
      const state = root.store.get();
      const isPrepared = draftPlace(state) === state.activePrefillKey;
      const box = composerRef.current;
      // A trigger's text must stay as it is around what is filled in.
      const slot = isPrepared && box ? { start: box.selectionStart, end: box.selectionEnd } : null;
      const next = insertDictation(draftOf(state).text, written ?? slot, said);
      isLeftAlone = next === null;
      if (!next) return;
      written = next;
      root.changeDraft({ text: next.text });
      if (slot) root.store.set({ triggerInputRange: { start: next.caret, end: next.caret } });
    }
    function endUtterance(): void {
      written = null;
      isLeftAlone = false;
    }

    const dictation: DictationSession = createDictationSession(root.api, {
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
  const { state } = useStore(dictation.store, (state) => state);

  useEffect(() => dictation.dispose, [dictation]);
  useEffect(() => {
    if (!error) return;
    const timer = setTimeout(() => setError(""), errorMs);
    return () => clearTimeout(timer);
  }, [error]);

  return {
    state,
    error,
    toggle() {
      setError("");
      if (state === "idle") {
        endUtterance();
        void root.api.warm().catch(() => {});
      }
      dictation.toggle();
    },
    takePending,
  };
}
