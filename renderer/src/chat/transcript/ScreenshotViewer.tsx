/*
 * Shows a small picture that opens into a modal dialog. The thumbnail fills the dialog at once and
 * is replaced when the full picture has been read. Closing goes through the dialog element, whose
 * close event then resets the open state, so state and element agree however it was closed.
 */
import { useCallback, useRef, useState } from "react";
import { IconButton } from "../../../shared/controls/controls.tsx";
import { X } from "../../../shared/controls/icons.ts";
import { useCloseOnEscape } from "../../../shared/controls/popUps.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import styles from "./ScreenshotViewer.module.css";

/** The picture that a session began with; the whole of it is read when it is wanted. */
export function ScreenshotViewer({
  thumbnail,
  label,
  sessionId,
}: {
  thumbnail: string;
  label: string;
  sessionId: string | null;
}) {
  const api = usePageApi();
  const dialog = useRef<HTMLDialogElement>(null);
  const [isOpen, setOpen] = useState(false);
  // It doesn't touch the state itself; onClose does. The stable function suits useCloseOnEscape,
  // which is given it on each render.
  const close = useCallback(() => dialog.current?.close(), []);
  useCloseOnEscape(isOpen, close);
  const [full, setFull] = useState("");
  const title = label ? `Captured screenshot of ${label}` : "Captured screenshot";

  function open() {
    dialog.current?.showModal();
    setOpen(true);
    // A picture that has been read is used again. After a failure or an empty answer, full is
    // still empty, so the next opening tries once more.
    if (full || !sessionId) return;
    api.sessionScreenshot(sessionId).then(
      ({ dataUrl }) => setFull(dataUrl ?? ""),
      () => {},
    );
  }

  return (
    <>
      <button
        type="button"
        className={styles.thumbnail}
        aria-label={`Expand ${title.charAt(0).toLowerCase()}${title.slice(1)}`}
        onClick={open}
      >
        <img src={thumbnail} alt="" />
      </button>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: Escape closes it as well */}
      <dialog
        ref={dialog}
        className={styles.viewer}
        aria-label={title}
        onClick={({ target }) => {
          // A click on the backdrop has the dialog itself as its target, while a click on the
          // picture or the button has that element.
          if (target === dialog.current) close();
        }}
        onClose={() => setOpen(false)}
      >
        <IconButton label="Close screenshot" onClick={close}>
          <X size={18} />
        </IconButton>
        <img src={full || thumbnail} alt={title} />
      </dialog>
    </>
  );
}
