/** The settings over the chat window, with a reminder of what waits behind them. */
import { useEffect, useRef } from "react";
import { returnFocus } from "../../../shared/controls/popUps.ts";
import { useStore } from "../../../shared/state/store.ts";
import { PendingDecisionBanner } from "../approvals/PendingDecisionBanner.tsx";
import { useWaitedTimer } from "../approvals/useWaitedTimer.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import type { ChatWindowState } from "../state/chatState.ts";
import styles from "./SettingsOverlay.module.css";
import { SettingsScreen } from "./SettingsScreen.tsx";

export interface SettingsOverlayProps {
  root: ChatRoot;
  /**
   * Never null here, so the overlay can be rendered only while the window state holds an opening.
   */
  opening: NonNullable<ChatWindowState["settingsOpening"]>;
  ask(question: string): Promise<boolean>;
}

export function SettingsOverlay({ root, opening, ask }: SettingsOverlayProps) {
  const { approvals, shownSession } = useStore(root.store, (state) => ({
    approvals: state.approvals,
    shownSession: state.shownSession,
  }));
  // The timer is told to run only while at least one approval is pending.
  const waitedMs = useWaitedTimer(approvals.length > 0);
  const overlay = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Has to be read before the overlay takes the focus, or it would be the overlay itself. The
    // effect runs once, so the element that opened the settings gets the focus back when they go.
    const opener = document.activeElement;
    overlay.current?.focus();
    return () => returnFocus(opener);
  }, []);
  const reveal = () => {
    // Prefers the first approval that names a session. With approvals for none, then "b", then
    // "c", that is "b"; when none of them names one, it is the session already shown.
    const target = approvals.find(({ sessionId }) => sessionId)?.sessionId ?? shownSession;
    root.closeSettings();
    // With neither an approval's session nor a shown one, closing the settings is all that
    // happens.
    if (target) void root.bringUp(target);
  };
  return (
    <div ref={overlay} className={styles.overlay} tabIndex={-1}>
      <SettingsScreen
        opening={opening}
        signIn={root.signIn}
        ask={ask}
        onRunTool={root.runToolNow}
        onTryTool={root.tryCatalogTool}
        onAskAboutConnector={root.askAboutConnector}
        onOpenHookActivity={root.showHookActivity}
        onBack={root.closeSettings}
        onFeedback={root.openFeedback}
        pendingDecision={
          approvals.length > 0 && (
            <PendingDecisionBanner waitedMs={waitedMs} pending={approvals.length} onReveal={reveal} />
          )
        }
      />
    </div>
  );
}
