/*
 * Draws a field that takes a shortcut in two ways: a button that records pressed keys, and a text
 * input for typing them. A recording object holds the state and decides what the keys and the text
 * mean; the component passes events to it and draws what its store says. A valid new chord goes to
 * the owner through `onCommit` and comes back as `value`. While keys are being recorded, the main
 * process is kept informed.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef } from "react";
import { Button } from "../controls/controls.tsx";
import { Keyboard, TextCursorInput } from "../controls/icons.ts";
import { usePageApi } from "../state/pageApi.ts";
import { useStore } from "../state/store.ts";
import { displayAccelerator } from "./chordDisplay.ts";
import { keyboardLayoutMap } from "./keyPresses.ts";
import styles from "./ShortcutRecorder.module.css";
import { createShortcutRecording } from "./shortcutRecording.ts";

export interface ShortcutRecorderProps {
  id: string;
  /** The stored chord; empty for none. */
  value: string;
  /**
   * Shown while there is no chord. If it is empty as well, the button says "Not set" and the input
   * shows an example chord.
   */
  placeholder?: string;
  platform: string;
  /** What the shortcut does, in a word or two. */
  label: string;
  /** Why the stored chord doesn't work. */
  failure?: string | null;
  /** Gets a valid chord that differs from the stored one, never an empty one. */
  onCommit(chord: string): void;
}

/** A field for one shortcut, which is pressed or, where that can't be, typed. */
export function ShortcutRecorder({
  id,
  value,
  placeholder = "",
  platform,
  label,
  failure,
  onCommit,
}: ShortcutRecorderProps) {
  // The recording outlives many drawings, while `value` and `onCommit` may differ at each. It
  // reads both through this ref, so a new callback from the owner neither goes stale nor throws
  // away a recording under way.
  const latest = useRef({ value, onCommit });
  latest.current = { value, onCommit };
  // Made once for the life of the field; a new one at each drawing would also make a new
  // recording.
  const layout = useMemo(() => keyboardLayoutMap(), []);
  // Returns `end` as the cleanup, so it runs when the field goes away.
  useEffect(() => layout.end, [layout]);
  // Another platform makes a new recording, and what was pressed or typed in the old one is lost.
  const recording = useMemo(
    () =>
      createShortcutRecording({
        platform,
        layout: layout.current,
        value: () => latest.current.value,
        onCommit: (chord) => latest.current.onCommit(chord),
      }),
    [platform, layout],
  );
  const { isTyping, isRecording, pressed, typed, error, announcement } = useStore(
    recording.store,
    (state) => state,
  );
  const api = usePageApi();
  // The cleanup says false when recording stops and also when the field is removed in the middle
  // of it, so the main process isn't left believing that keys are still being recorded.
  useEffect(() => {
    if (!isRecording) return;
    api.recordShortcut(true);
    return () => api.recordShortcut(false);
  }, [api, isRecording]);
  const text = useRef<HTMLInputElement>(null);
  // The input doesn't exist until the drawing with `isTyping` is done, so the focus is set
  // afterwards.
  useEffect(() => {
    if (isTyping) text.current?.focus();
  }, [isTyping]);
  // Written the way this platform shows chords; it serves as the input's placeholder and in the
  // note below.
  const example = displayAccelerator("Alt+Shift+D", platform);
  const shown = displayAccelerator(value, platform);

  function onKeyDown(event: KeyboardEvent) {
    // A key that the recording doesn't take keeps its usual effect. One that it takes must neither
    // act on the button nor reach handlers further up.
    if (!isRecording || !recording.press(event.nativeEvent)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame and a legend
    <div className={styles.recorder} role="group" aria-label={`${label} shortcut recorder`}>
      <div className={styles.line}>
        {isTyping ? (
          <input
            id={id}
            ref={text}
            className={styles.text}
            spellCheck={false}
            autoComplete="off"
            aria-label={`${label} shortcut`}
            placeholder={placeholder || example}
            value={typed}
            onChange={({ target }) => recording.type(target.value)}
            onBlur={recording.submit}
            onKeyDown={(event) => {
              // While text is being composed, Enter confirms the composition and must not submit
              // the field.
              if (event.key === "Enter" && !event.nativeEvent.isComposing) recording.submit();
            }}
          />
        ) : (
          <button
            id={id}
            type="button"
            className={styles.keys}
            data-recording={isRecording}
            data-empty={!value}
            aria-label={
              isRecording
                ? `${label}: recording — press a shortcut, or Escape to cancel`
                : `${label}: ${shown || "not set"}. Press Enter, then press a shortcut.`
            }
            onClick={recording.restart}
            onFocus={recording.begin}
            onBlur={recording.leave}
            onKeyDown={onKeyDown}
            onKeyUp={(event) => isRecording && recording.release(event.nativeEvent)}
          >
            <Keyboard size={14} />
            {isRecording ? pressed || "Press a shortcut…" : shown || placeholder || "Not set"}
          </button>
        )}
        <Button
          aria-pressed={isTyping}
          title={isTyping ? "Record the shortcut by pressing it" : "Type the shortcut as text"}
          aria-label={isTyping ? `Record ${label} by pressing it` : `Type ${label} as text`}
          // The text is submitted once, by this button.
          onMouseDown={(event) => event.preventDefault()}
          onClick={recording.switchMode}
        >
          {isTyping ? <Keyboard size={14} /> : <TextCursorInput size={14} />}
          {isTyping ? "Press" : "Type"}
        </Button>
      </div>
      <p className={styles.note}>
        {isTyping ? (
          <>
            Type an accelerator like <code>{example}</code>, then press Enter.
          </>
        ) : (
          "Click, then press the keys. Escape cancels; Tab moves on."
        )}
      </p>
      <p className={styles.announcement} aria-live="polite">
        {announcement}
      </p>
      {error ? (
        <p className={styles.error} role="alert">
          {error}
        </p>
      ) : (
        failure && (
          <p className={styles.failure} role="status">
            {failure}
          </p>
        )
      )}
    </div>
  );
}
