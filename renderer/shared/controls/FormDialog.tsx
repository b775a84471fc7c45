/** A form over the page: its head and its buttons stay in view while what stands between them scrolls. */
import { type ReactNode, useEffect, useId } from "react";
import { IconButton } from "./controls.tsx";
import styles from "./FormDialog.module.css";
import { X } from "./icons.ts";
import { useCloseOnEscape, useModalDialog } from "./popUps.ts";

export interface FormDialogProps {
  title: string;
  about: string;
  closeLabel: string;
  /** Something above it takes the keys. */
  isCovered?: boolean;
  /** Stands at the end, with the button that submits. */
  buttons: ReactNode;
  /** Keeps the same identity, as the page's keys are followed with it. */
  onClose: () => void;
  onSubmit: () => void;
  /** The one with `data-first` gets the keyboard. */
  children: ReactNode;
}

/** Closes by its button, by Escape and by a press beside it. */
export function FormDialog({
  title,
  about,
  closeLabel,
  isCovered = false,
  buttons,
  onClose,
  onSubmit,
  children,
}: FormDialogProps) {
  const dialog = useModalDialog();
  const heading = useId();
  useCloseOnEscape(!isCovered, onClose);
  useEffect(() => dialog.current?.querySelector<HTMLElement>("[data-first]")?.focus(), [dialog]);
  return (
    <dialog
      ref={dialog}
      className={styles.dialog}
      aria-labelledby={heading}
      onCancel={(event) => event.preventDefault()}
      onMouseDown={({ target }) => target === dialog.current && onClose()}
    >
      <form
        onSubmit={(event) => {
          event.preventDefault();
          onSubmit();
        }}
      >
        <header>
          <h2 id={heading}>{title}</h2>
          <IconButton label={closeLabel} onClick={onClose}>
            <X size={16} />
          </IconButton>
          <p>{about}</p>
        </header>
        <div className={styles.fields}>{children}</div>
        <footer>{buttons}</footer>
      </form>
    </dialog>
  );
}
