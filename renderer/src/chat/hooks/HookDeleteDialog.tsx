/*
 * Asks in a modal dialog what is to happen to a hook's sessions, and then has the panel delete the
 * hook. The choice comes in as a prop, while the progress, the error and the tick for not asking
 * again come from the panel's store. A click therefore only calls the panel, and the dialog shows
 * the outcome once it returns as a new prop or state.
 */
import { useCallback, useId } from "react";
import { Button, IconButton } from "../../../shared/controls/controls.tsx";
import { X } from "../../../shared/controls/icons.ts";
import { useCloseOnEscape, useModalDialog } from "../../../shared/controls/popUps.ts";
import { useStore } from "../../../shared/state/store.ts";
import { Warning } from "../tools/cards/pieces.tsx";
import forms from "./HookForms.module.css";
import { ErrorLine } from "./HookPieces.tsx";
import styles from "./Hooks.module.css";
import type { Disposition, HooksPanel } from "./model/hooksPanel.ts";

/**
 * The cards stand in this order, and the first entry of each is what the panel receives. The type
 * refuses an unknown disposition, but wouldn't notice if a new one had no card.
 */
const choices: readonly (readonly [Disposition, title: string, note: string])[] = [
  ["keep", "Do nothing", "Keep normal history and mark it as a deleted hook."],
  ["archive", "Archive", "Keep sessions, but remove them from normal history."],
  ["delete", "Delete permanently", "Remove transcripts and artifacts. This cannot be undone."],
];

/** Asks what becomes of the chats that a hook's runs have left. */
export function HookDeleteDialog({ panel, disposition }: { panel: HooksPanel; disposition: Disposition }) {
  const { busy, error, remembers } = useStore(panel.store, (state) => ({
    busy: state.busy,
    error: state.error,
    remembers: state.remembers,
  }));
  const dialog = useModalDialog();
  // Serves twice: it ties the dialog to its heading, and as the shared name it makes the radio
  // buttons one group, apart from those of any other dialog.
  const title = useId();
  // The close button, the footer, Escape and the dialog's own cancel event all leave through this,
  // so that the panel hears of it each time.
  const cancel = useCallback(() => panel.cancelDeletion(), [panel]);
  useCloseOnEscape(true, cancel);
  // Other work of the panel doesn't lock the button; only a running deletion does, so that a
  // second click can't start another.
  const isDeleting = busy === "delete";
  // The hook itself goes with each of the three choices, which differ only in what happens to its
  // sessions. So the button says "Delete hook" for keep and archive, and only the permanent choice
  // brings the warning and the stronger words.
  return (
    <dialog ref={dialog} className={forms.dialog} aria-labelledby={title} onCancel={cancel}>
      <header>
        <h2 id={title}>Delete this hook?</h2>
        <IconButton label="Close" onClick={cancel}>
          <X size={16} />
        </IconButton>
      </header>
      <p>Choose what to do with invocation sessions created by it.</p>
      <fieldset className={forms.cards}>
        {choices.map(([value, text, note]) => (
          <label key={value} data-chosen={value === disposition}>
            <input
              type="radio"
              name={title}
              checked={value === disposition}
              onChange={() => panel.chooseDeletion(value)}
            />
            <span>
              {text}
              <small>{note}</small>
            </span>
          </label>
        ))}
      </fieldset>
      <label className={styles.box}>
        <input
          type="checkbox"
          checked={remembers}
          onChange={({ target }) => panel.setRemembers(target.checked)}
        />
        Don’t ask me again
      </label>
      {disposition === "delete" && (
        <Warning>Permanent deletion removes every invocation transcript and captured artifact.</Warning>
      )}
      <ErrorLine error={error} />
      <footer className={forms.foot}>
        <Button onClick={cancel}>Cancel</Button>
        <Button kind="danger" disabled={isDeleting} onClick={() => void panel.delete()}>
          {isDeleting ? "Deleting…" : disposition === "delete" ? "Delete permanently" : "Delete hook"}
        </Button>
      </footer>
    </dialog>
  );
}
