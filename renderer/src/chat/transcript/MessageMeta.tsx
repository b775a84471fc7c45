import { useSyncExternalStore } from "react";
import { CopyButton } from "../../../shared/controls/controls.tsx";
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
}: {
  text?: string;
  ts?: string;
  align?: "start" | "end";
  latency?: TurnLatency;
}) {
  const now = useSyncExternalStore(nowTicker.subscribe, nowTicker.now);
  const hasLatency = latency !== undefined && latency.slices.length > 0;
  if (!text && !ts && !hasLatency) return null;
  return (
    <span className={styles.meta} data-align={align}>
      {text && <CopyButton text={text} label="Copy message" copiedLabel="Copied to clipboard" size={14} />}
      {ts && <time title={new Date(ts).toLocaleString()}>{relativeTime(ts, now)}</time>}
      {hasLatency && <LatencyBar latency={latency} />}
    </span>
  );
}
