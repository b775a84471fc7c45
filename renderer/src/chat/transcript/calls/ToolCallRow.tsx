/*
 * Draws the row of one tool call: its label and controls, the command, and what it printed while
 * no result is there. The callId ties the row to the trajectory, the debug panel and the rating.
 * Once a result comes, the row adds only the outcome badge, as the caller draws the result's body
 * below. The label is shared with refused calls, which have a result but no call row.
 */
import type { Rating } from "../../../../../common/feedback.ts";
import { textOf } from "../../../../../common/records.ts";
import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";
import { Wrench } from "../../../../shared/controls/icons.ts";
import { toolTitle } from "../../../../shared/text/toolTitle.ts";
import { useToolRating } from "../../feedback/RatingWidget.tsx";
import { useCallInView, useCallLinks } from "../../trajectory/callLinks.ts";
import { useDebugToggle } from "../debug/DebugPanel.tsx";
import { LatencyBar } from "../debug/LatencyBar.tsx";
import { callDisplay } from "../model/callDisplay.ts";
import { callLatency } from "../model/turnLatency.ts";
import { RemoteBadge } from "../rowParts/RemoteBadge.tsx";
import styles from "../rowParts/Transcript.module.css";
import { useToolPages } from "../rowParts/toolPages.ts";
import { CallBlock } from "./CallBlock.tsx";
import { LiveToolOutput, OutcomeBadge, PrintedSoFar } from "./ToolOutput.tsx";

export interface ToolCallRowProps {
  event: StoredEvent;
  result?: StoredEvent;
  status?: StoredEvent;
  /**
   * An empty string still means that output has begun, unlike undefined.
   */
  output?: string;
  /** Without a result the call was cut off. */
  isOver?: boolean;
  sessionId: string | null;
  /** What the user said of the call before. */
  rating?: Rating;
}

export function ToolCallRow({
  event,
  result,
  status,
  output,
  isOver = false,
  sessionId,
  rating,
}: ToolCallRowProps) {
  const callId = textOf(event.callId);
  // Without a session or an id there is nothing to look up; null says so while the hook still
  // runs.
  const debug = useDebugToggle(sessionId && callId ? { sessionId, kind: "tool", row: callId } : null);
  const feedback = useToolRating({ sessionId: sessionId ?? "", callId, tool: textOf(event.tool) }, rating);
  const links = useCallLinks();
  const row = useCallInView<HTMLDivElement>(callId);
  // Live means no result, a run that goes on, and some sign of life: a status or any output, even
  // an empty one. A call that has only been made shows no live box. If the run ends without a
  // result, the output moves to PrintedSoFar, which is drawn only if there is any.
  const isLive = !result && !isOver && (status !== undefined || output !== undefined);
  return (
    <div ref={row} className={styles.row} data-call-id={callId} tabIndex={-1}>
      <header className={styles.callHead}>
        <ToolStepLabel tool={event.tool} />
        <RemoteBadge remote={event.remote} compact />
        <span className={styles.callEnd}>
          <span className={styles.callTools}>
            <span className={`${styles.onHover} ${styles.times}`}>
              <LatencyBar latency={callLatency(event, result)} />
            </span>
            {callId && (
              <button
                type="button"
                className={`${styles.toolName} ${styles.onHover}`}
                title="Show in trajectory"
                aria-label="Show this call in trajectory"
                onClick={() => links.open(callId)}
              >
                Trajectory
              </button>
            )}
            {debug.button}
            {feedback.thumbs}
          </span>
          {result && <OutcomeBadge result={result} />}
        </span>
      </header>
      {feedback.note}
      <CallBlock call={callDisplay(event)} />
      {isLive && <LiveToolOutput status={status} output={output} />}
      {!result && isOver && output && <PrintedSoFar output={output} />}
      {debug.panel}
    </div>
  );
}

export function ToolStepLabel({ tool }: { tool: unknown }) {
  const title = toolTitle(tool);
  // Asked before the early return, since useToolPages is a hook. Where it yields an opener for
  // this tool the title is a button, otherwise plain text.
  const onOpenToolDetail = useToolPages()(textOf(tool));
  if (!title) return null;
  return (
    <>
      <Wrench size={13} />
      {onOpenToolDetail ? (
        <button
          type="button"
          className={styles.toolName}
          title={`About ${title}`}
          aria-label={`About the ${title} tool`}
          onClick={onOpenToolDetail}
        >
          {title}
        </button>
      ) : (
        <span>{title}</span>
      )}
    </>
  );
}
