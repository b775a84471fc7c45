/** How a chord is recorded by pressing it, or written as a text. */
import { createStore, type Store } from "../state/store.ts";
import { displayAccelerator, partialChordText, validateAccelerator } from "./chordDisplay.ts";
import { classifyKeyEvent, heldModifiers, type KeyboardLayout, type KeyPress } from "./keyPresses.ts";

export interface RecordingState {
  /** The chord is written, not pressed. */
  isTyping: boolean;
  isRecording: boolean;
  /** What is held or was pressed so far. */
  pressed: string;
  typed: string;
  error: string;
  /** For who can't see the field. */
  announcement: string;
}

export interface ShortcutRecording {
  store: Store<RecordingState>;
  /** The field has the keyboard. */
  begin(): void;
  /** The user wants to try anew. */
  restart(): void;
  /** The field has lost the keyboard. */
  leave(): void;
  /** Whether the key press was for the field. */
  press(press: KeyPress): boolean;
  release(press: KeyPress): void;
  type(text: string): void;
  submit(): void;
  switchMode(): void;
}

export interface ShortcutRecordingOptions {
  platform: string;
  layout(): KeyboardLayout;
  /** The chord that holds now. */
  value(): string;
  /** Gets each other chord that can be bound. */
  onCommit(chord: string): void;
}

const invitation = "Recording. Press a shortcut, or Escape to cancel.";

export function createShortcutRecording(options: ShortcutRecordingOptions): ShortcutRecording {
  const { platform, layout, value, onCommit } = options;
  const begin = () => store.set({ isRecording: true, announcement: invitation });
  const idle = { isRecording: false, pressed: "" };
  const store = createStore<RecordingState>({
    isTyping: false,
    ...idle,
    typed: "",
    error: "",
    announcement: "",
  });

  function commit(chord: string): void {
    store.set({ error: "" });
    if (chord !== value()) onCommit(chord);
  }

  function submit(): void {
    const read = validateAccelerator(store.get().typed, platform);
    if (read.ok) {
      store.set({ typed: read.chord });
      commit(read.chord);
    } else store.set({ error: read.message });
  }

  return {
    store,
    begin,
    restart() {
      store.set({ error: "" });
      begin();
    },
    leave: () => store.set({ ...idle, announcement: "" }),
    press(press) {
      const pressed = classifyKeyEvent(press, platform, layout());
      switch (pressed.kind) {
        case "refused":
          if (pressed.key === "Tab") return false;
          store.set({ ...idle, error: "", announcement: "Recording cancelled." });
          return true;
        case "partial":
          store.set({ pressed: partialChordText(pressed.modifiers, platform), error: "" });
          return true;
        case "unusable":
          store.set({ pressed: "", error: "Mivo can't record that key here — use Type instead." });
          return true;
        case "chord": {
          const shown = displayAccelerator(pressed.chord, platform);
          const read = validateAccelerator(pressed.chord, platform);
          if (read.ok) {
            store.set({ ...idle, announcement: `Recorded ${shown}.` });
            commit(read.chord);
          } else store.set({ pressed: shown, error: read.message });
          return true;
        }
      }
    },
    release(press) {
      if (heldModifiers(press, platform).length === 0) store.set({ pressed: "" });
    },
    type: (typed) => store.set({ typed, error: "" }),
    submit,
    switchMode() {
      const { isTyping } = store.get();
      if (isTyping) submit();
      store.set({ ...idle, isTyping: !isTyping, error: "", ...(!isTyping && { typed: value() }) });
    },
  };
}
