import { type ReactNode, useCallback, useMemo, useState } from "react";
import { Button } from "../../../shared/controls/controls.tsx";
import { type CallLinks, CallLinksProvider } from "./callLinks.ts";
import styles from "./Trajectory.module.css";
import { TrajectoryInspector } from "./TrajectoryInspector.tsx";

type Tab = "conversation" | "trajectory";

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
  const [tab, setTab] = useState<Tab>("conversation");
  const [target, setTarget] = useState("");
  const onReached = useCallback(() => setTarget(""), []);
  const open = useCallback((callId: string) => {
    setTarget(callId);
    setTab((from) => (from === "conversation" ? "trajectory" : "conversation"));
  }, []);
  const links = useMemo<CallLinks>(() => ({ target, onReached, open }), [target, onReached, open]);
  const choose = (next: Tab) => {
    setTarget("");
    setTab(next);
  };
  return (
    <CallLinksProvider value={links}>
      <div className={styles.tabs} role="tablist" aria-label="Views of this chat">
        {(["conversation", "trajectory"] as const).map((name) => (
          <button
            key={name}
            type="button"
            role="tab"
            aria-selected={tab === name}
            onClick={() => choose(name)}
          >
            {name === "conversation" ? "Conversation" : "Trajectory"}
          </button>
        ))}
      </div>
      {tab === "conversation" ? (
        children
      ) : (
        <>
          <TrajectoryInspector sessionId={sessionId} />
          {waiting > 0 && (
            <p className={styles.notice} role="status">
              Mivo waits for your word. <Button onClick={() => choose("conversation")}>Show me</Button>
            </p>
          )}
        </>
      )}
    </CallLinksProvider>
  );
}
