import { type RefObject, useEffect, useState } from "react";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { useStore } from "../../shared/state/store.ts";
import { type DictatedText, insertDictation } from "../../shared/voice/dictatedText.ts";
import { createDictationSession, dictationErrorText } from "../../shared/voice/dictationClient.ts";

/** Writes what the user says behind what they typed, and sends each sentence that is to run at once. */
export function useOverlayDictation(
  api: PageApi,
  prompt: RefObject<HTMLInputElement | null>,
  submit: (voice: boolean) => void,
) {
  const [error, setError] = useState("");
  const [{ dictation, toggle, isDictated }] = useState(() => {
    /** The prompt as the present utterance was last written into it. */
    let written: DictatedText | null = null;
    let isDictated = false;
    /** False when the words aren't there as they were said, since the user has changed them. */
    function write(heard: string): boolean {
      if (!written && !heard) return true;
      const next = prompt.current && insertDictation(prompt.current.value, written, heard);
      if (!next || !prompt.current) return false;
      written = next;
      prompt.current.value = next.text;
      return true;
    }
    const dictation = createDictationSession(api, {
      onText: write,
      onUtterance(text, { autoSend }) {
        const isWritten = write(text);
        written = null;
        isDictated = prompt.current?.value.trim() !== "";
        if (autoSend && isWritten) submit(true);
      },
      onError: (reason) =>
        setError(reason === "idle-stop" ? "" : dictationErrorText(reason, "Couldn't start dictation.")),
    });
    return {
      dictation,
      isDictated: () => isDictated,
      toggle() {
        setError("");
        if (dictation.store.get().state !== "listening") {
          written = null;
          void api.warm().catch(() => {});
        }
        dictation.toggle();
      },
    };
  });
  useEffect(() => dictation.dispose, [dictation]);
  const { state } = useStore(dictation.store, (state) => state);
  return { state, error, toggle, isDictated };
}
