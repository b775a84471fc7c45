/*
 * Switches one chat between its conversation and its trajectory, and carries the wanted call from
 * one side to the other. Opening a call stores its id and flips the view; the side that is then
 * mounted finds the matching element, scrolls to it, focuses it and reports back, which empties
 * the id again. Rows and cards reach this through the context, not through props. Just one side is
 * mounted at a time.
 */
import { type ReactNode, useCallback, useMemo, useState } from "react";
import { Button } from "../../../shared/controls/controls.tsx";
import { type CallLinks, CallLinksProvider } from "./callLinks.ts";
import styles from "./Trajectory.module.css";
import { TrajectoryInspector } from "./TrajectoryInspector.tsx";

/** A chat as what was said, or as what was done. */
export function SessionTabs({
  sessionId,
  waiting,
  children,
}: {
  sessionId: string;
  /** How many calls wait for the user's word in the conversation. */
  waiting: number;
  children: ReactNode;
}) {
  const [showTrajectory, setShowTrajectory] = useState(false);
  const [trajectoryTargetCallId, setTarget] = useState("");
  // It must keep its identity, because the effect that focuses a call depends on it and would run
  // again with a new function.
  const onFocusedCall = useCallback(() => setTarget(""), []);
  const open = useCallback((callId: string) => {
    setTarget(callId);
    // A call is opened from the side that is shown, so flipping leads to the other one, whichever
    // that is.
    setShowTrajectory((isShown) => !isShown);
  }, []);
  const links = useMemo<CallLinks>(
    () => ({ trajectoryTargetCallId, onFocusedCall, open }),
    [trajectoryTargetCallId, onFocusedCall, open],
  );
  const choose = (tab: "conversation" | "trajectory") => {
    // Choosing a tab by hand drops a call that wasn't found, so the view doesn't jump to it later.
    setTarget("");
    setShowTrajectory(tab === "trajectory");
  };
  return (
    <CallLinksProvider value={links}>
      <div className={styles.tabs} role="tablist" aria-label="Views of this chat">
        <button
          type="button"
          role="tab"
          aria-selected={!showTrajectory}
          onClick={() => choose("conversation")}
        >
          Conversation
        </button>
        <button type="button" role="tab" aria-selected={showTrajectory} onClick={() => choose("trajectory")}>
          Trajectory
        </button>
      </div>
      {showTrajectory ? (
        <>
          <TrajectoryInspector sessionId={sessionId} />
          {waiting > 0 && (
            <p className={styles.notice} role="status">
              Mivo waits for your word. <Button onClick={() => choose("conversation")}>Show me</Button>
            </p>
          )}
        </>
      ) : (
        children
      )}
    </CallLinksProvider>
  );
}
