/*
 * Shows a capture with a one-line prompt and sends what the user types or says about it to the
 * main process. The capture arrives once, after mounting, and decides the picture, the heading,
 * the warnings and the placeholder. The prompt's text lives in the input element rather than in
 * React state, so prefill, typing and dictation all work on the same value through one ref. Enter
 * and finished spoken sentences both end in the same submit step.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { CaptureView } from "../../../common/pages/pageRecords.ts";
import { IconButton, keepFocus } from "../../shared/controls/controls.tsx";
import { Mic, TriangleAlert } from "../../shared/controls/icons.ts";
import { pageApi } from "../../shared/state/pageApi.ts";
import { frontAppLabel } from "../../shared/text/frontAppLabel.ts";
import { captureMode } from "./captureModes.ts";
import styles from "./OverlayPrompt.module.css";
import { useOverlayDictation } from "./useOverlayDictation.ts";

/** Asks what is to be done with a capture. */
export function OverlayPrompt() {
  const api = pageApi();
  const prompt = useRef<HTMLInputElement>(null);
  const [capture, setCapture] = useState<CaptureView | null>(null);
  useEffect(() => {
    const show = (view: CaptureView) => {
      setCapture(view);
      // The prefill goes before whatever was typed while the capture was on its way: "Fix: " and a
      // typed "this" become "Fix: this".
      if (prompt.current && view.prefill) prompt.current.value = view.prefill + prompt.current.value;
    };
    // First, since the main process shows the window once it is asked.
    prompt.current?.focus();
    api.bootstrapOverlay().then(show, () => {});
  }, [api]);

  // These defaults hold until the capture arrives, and also if the request fails; configured
  // starts as true so that the connection warning doesn't flash up meanwhile.
  const { thumbnail = "", context = {}, configured = true, windowMiss = "", intentTool = "" } = capture ?? {};
  const mode = captureMode(capture?.mode ?? "");
  const caption = frontAppLabel(context);
  // Without a picture the heading tells what was captured; it waits for the capture, as the
  // fallback mode would name the wrong kind.
  const isNamed = capture !== null && (!thumbnail || mode.alwaysNamed);

  function submit(voice: boolean) {
    const text = prompt.current?.value.trim() ?? "";
    // Blank text counts as empty and goes out only in a mode that allows it, such as
    // "investigate".
    if (text || mode.mayBeEmpty) void api.submit(text, { voice });
  }
  // The hook keeps the submit function of the first render, so the text has to be read through the
  // ref at the time of sending.
  const dictation = useOverlayDictation(api, prompt, submit);
  const isListening = dictation.state === "listening";

  function onKeyDown(event: KeyboardEvent) {
    // The keys of an input method belong to it until it has composed its text.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") void api.cancel();
    // Typed Enter still counts as voice when the prompt held text as the last utterance ended.
    if (event.key === "Enter") submit(dictation.isDictated());
  }

  return (
    <main className={styles.overlay}>
      {thumbnail && (
        <figure className={styles.picture}>
          <img src={thumbnail} alt="Screenshot captured for this prompt" />
          {caption && <figcaption>Captured over: {caption}</figcaption>}
        </figure>
      )}
      {isNamed && (
        <header className={styles.mode}>
          <b>{[mode.label, intentTool].filter(Boolean).join(" ")}</b>
          <span>{caption}</span>
        </header>
      )}
      {windowMiss && <Warning text={windowMiss} />}
      {!configured && <Warning text="Not connected — open Morvane Mivo and connect your Morvane account." />}
      {dictation.error && <Warning text={dictation.error} />}
      <div className={styles.field}>
        <input
          ref={prompt}
          type="text"
          autoComplete="off"
          dir="auto"
          aria-label="What to do"
          placeholder={
            isListening
              ? "Listening — speak your task, it runs when you finish the sentence"
              : mode.placeholder
          }
          onFocus={() => void api.warm().catch(() => {})}
          onKeyDown={onKeyDown}
        />
        <IconButton
          className={styles.microphone}
          label={isListening ? "Stop dictation" : "Start dictation"}
          title={isListening ? "Stop dictation" : "Speak the task instead of typing it"}
          aria-pressed={isListening}
          disabled={dictation.state === "starting"}
          onMouseDown={keepFocus}
          onClick={dictation.toggle}
        >
          <Mic size={18} />
        </IconButton>
      </div>
    </main>
  );
}

/**
 * The alert role lets screen readers announce the text when it appears.
 */
function Warning({ text }: { text: string }) {
  return (
    <p className={styles.warning} role="alert">
      <TriangleAlert size={15} />
      {text}
    </p>
  );
}
