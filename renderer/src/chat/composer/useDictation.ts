import { useEffect, useRef, useState } from "react";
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

/** Writes what the user says behind the text that they have, and sends each utterance that is to run at once. */
export function useDictation(root: ChatRoot, sendDictated: () => void): ComposerDictation {
  const send = useRef(sendDictated);
  send.current = sendDictated;
  const isPending = useRef(false);
  const [error, setError] = useState("");
  const [dictation] = useState<Dictation>(() => {
    /** The text before the present utterance; null between two. */
    let before: string | null = null;
    const write = (said: string) => {
      before ??= root.store.get().draftText;
      root.changeDraft(before && !/\s$/.test(before) ? `${before} ${said}` : before + said);
    };
    return createDictation(root.api, {
      onText: write,
      onUtterance(text, { autoSend }) {
        write(text);
        before = null;
        isPending.current = true;
        if (autoSend) send.current();
      },
      onError: (reason) =>
        setError(dictationErrorText(reason, "Dictation dropped — click the mic to reconnect.")),
    });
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
      if (step === "idle") void root.api.warm().catch(() => {});
      dictation.toggle();
    },
    takePending() {
      const was = isPending.current;
      isPending.current = false;
      return was;
    },
  };
}
