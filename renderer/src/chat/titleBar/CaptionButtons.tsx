/** Minimise, maximise and close, for windows without a title bar of the system. macOS keeps its own buttons. */
import { type ReactNode, useEffect, useState } from "react";
import { Copy, Minus, Square, X } from "../../../shared/controls/icons.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import styles from "./CaptionButtons.module.css";

/** Whether the host has taken the system's title bar away. */
export function hasOwnTitleBar(): boolean {
  // Only a missing attribute reads as undefined: one that is there with an empty value still says
  // that the system draws the bar.
  return document.documentElement.dataset.systemTitleBar === undefined;
}

export function CaptionButtons() {
  const { platform } = usePageApi();
  // The buttons are a component of their own, so where they aren't shown no effect runs and the
  // window is neither asked nor listened to.
  return hasOwnTitleBar() && platform !== "darwin" ? <Buttons /> : null;
}

function Buttons() {
  const api = usePageApi();
  const [isMaximized, setMaximized] = useState(false);
  useEffect(() => {
    // The question covers a window that was maximised before this mounted, the listener what comes
    // after. A failed answer leaves the state at false, and so the label at "Maximize".
    api.windowIsMaximized().then(setMaximized, () => {});
    // What the subscription returns is handed to React as the cleanup.
    return api.onWindowMaximized(setMaximized);
  }, [api]);
  return (
    <div className={styles.buttons}>
      <CaptionButton label="Minimize" onClick={api.windowMinimize}>
        <Minus size={15} />
      </CaptionButton>
      <CaptionButton label={isMaximized ? "Restore" : "Maximize"} onClick={api.windowMaximizeToggle}>
        {isMaximized ? <Copy size={13} /> : <Square size={13} />}
      </CaptionButton>
      <CaptionButton label="Close" onClick={api.windowClose}>
        <X size={16} />
      </CaptionButton>
    </div>
  );
}

function CaptionButton({
  label,
  onClick,
  children,
}: {
  label: string;
  onClick: () => void;
  children: ReactNode;
}) {
  // The extra arrow keeps the click event from being passed on as an argument to the window
  // functions.
  return (
    <button type="button" aria-label={label} title={label} onClick={() => onClick()}>
      {children}
    </button>
  );
}
