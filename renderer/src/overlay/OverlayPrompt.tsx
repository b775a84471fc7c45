import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { CaptureView } from "../../../common/pages/pageRecords.ts";
import { TriangleAlert } from "../../shared/controls/icons.ts";
import { pageApi } from "../../shared/state/pageApi.ts";
import { frontAppLabel } from "../../shared/text/frontAppLabel.ts";
import { captureMode } from "./captureModes.ts";
import styles from "./OverlayPrompt.module.css";

/** Asks what is to be done with a capture. */
export function OverlayPrompt() {
  const api = pageApi();
  const prompt = useRef<HTMLInputElement>(null);
  const [capture, setCapture] = useState<CaptureView | null>(null);
  useEffect(() => {
    const show = (view: CaptureView) => {
      setCapture(view);
      if (prompt.current && view.prefill) prompt.current.value = view.prefill;
      prompt.current?.focus();
    };
    api.bootstrapOverlay().then(show, () => {});
  }, [api]);

  const { thumbnail = "", context = {}, configured = true, windowMiss = "", intentTool = "" } = capture ?? {};
  const mode = captureMode(capture?.mode ?? "");
  const caption = frontAppLabel(context);
  const isNamed = capture !== null && (!thumbnail || mode.alwaysNamed);

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    // The keys of an input method belong to it until it has composed its text.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") void api.cancel();
    if (event.key !== "Enter") return;
    const text = event.currentTarget.value.trim();
    if (text || mode.mayBeEmpty) void api.submit(text, { voice: false });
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
      <input
        ref={prompt}
        type="text"
        autoComplete="off"
        dir="auto"
        aria-label="What to do"
        placeholder={mode.placeholder}
        onFocus={() => void api.warm().catch(() => {})}
        onKeyDown={onKeyDown}
      />
    </main>
  );
}

function Warning({ text }: { text: string }) {
  return (
    <p className={styles.warning} role="alert">
      <TriangleAlert size={15} />
      {text}
    </p>
  );
}
