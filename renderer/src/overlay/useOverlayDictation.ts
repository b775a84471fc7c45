import { type RefObject, useEffect, useState } from "react";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { useStore } from "../../shared/state/store.ts";
import { createDictation, dictationErrorText } from "../../shared/voice/dictation.ts";

/** Writes what the user says behind what they typed, and sends each sentence that is to run at once. */
export function useOverlayDictation(
  api: PageApi,
  prompt: RefObject<HTMLInputElement | null>,
  submit: (voice: boolean) => void,
) {
  const [error, setError] = useState("");
  const [{ dictation, toggle, isDictated }] = useState(() => {
    let typed = "";
    let isDictated = false;
    const read = () => prompt.current?.value ?? "";
    const write = (heard: string) => {
      if (prompt.current) prompt.current.value = [typed.trimEnd(), heard].filter(Boolean).join(" ");
    };
    const dictation = createDictation(api, {
      onText: write,
      onUtterance(text, { autoSend }) {
        write(text);
        typed = read();
        isDictated = typed.trim() !== "";
        if (autoSend && isDictated) submit(true);
      },
      onError: (reason) =>
        setError(reason === "idle-stop" ? "" : dictationErrorText(reason, "Couldn't start dictation.")),
    });
    return {
      dictation,
      isDictated: () => isDictated,
      toggle() {
        setError("");
        if (dictation.store.get().step !== "listening") {
          typed = read();
          void api.warm().catch(() => {});
        }
        dictation.toggle();
      },
    };
  });
  useEffect(() => dictation.dispose, [dictation]);
  const { step } = useStore(dictation.store, (state) => state);
  return { step, error, toggle, isDictated };
}
