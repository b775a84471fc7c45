import { useSyncExternalStore } from "react";
import type { FeedbackContext } from "../../../../common/feedback.ts";
import { CopyButton, IconButton } from "../../../shared/controls/controls.tsx";
import { MessageSquareWarning } from "../../../shared/controls/icons.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { nowTicker, relativeTime } from "../../../shared/text/relativeTime.ts";
import { LatencyBar } from "./debug/LatencyBar.tsx";
import type { TurnLatency } from "./model/turnLatency.ts";
import styles from "./rowParts/Transcript.module.css";

/** What stands under a message while its row is looked at. */
export function MessageMeta({
  text,
  ts,
  align = "start",
  latency,
  about,
}: {
  text?: string;
  ts?: string;
  align?: "start" | "end";
  latency?: TurnLatency;
  /** What the makers can be told something about. */
  about?: FeedbackContext | null;
}) {
  const api = usePageApi();
  // Only the few whose words change are drawn again, of thousands in a long chat.
  const when = useSyncExternalStore(nowTicker.subscribe, () => ts && relativeTime(ts, nowTicker.now()));
  const hasLatency = latency !== undefined && latency.slices.length > 0;
  if (!text && !ts && !hasLatency) return null;
  return (
    <span className={styles.meta} data-align={align}>
      {text && <CopyButton text={text} label="Copy message" copiedLabel="Copied to clipboard" size={14} />}
      {about && (
        <IconButton label="Send feedback about this message" onClick={() => void api.openFeedback(about)}>
          <MessageSquareWarning size={14} />
        </IconButton>
      )}
      {ts && <time title={new Date(ts).toLocaleString()}>{when}</time>}
      {hasLatency && <LatencyBar latency={latency} />}
    </span>
  );
}
