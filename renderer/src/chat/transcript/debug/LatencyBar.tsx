/*
 * Draws the measured slices of a turn as a bar, with their total beside it and a legend in a
 * tooltip. The slices give the bar and the total, while latencyLegend gives one list that serves
 * both the tooltip and the spoken label.
 */
import {
  formatMs,
  latencyKinds,
  latencyLegend,
  sliceWidths,
  type TurnLatency,
} from "../model/turnLatency.ts";
import styles from "./Latency.module.css";

/** The measured parts of a turn or call, to scale. */
export function LatencyBar({ latency }: { latency: TurnLatency }) {
  const { slices, approvalMs } = latency;
  // Also leaves out a wait for approval when nothing else was measured.
  if (slices.length === 0) return null;
  // The wait for approval isn't in this sum but is written after it: slices of 10, 100, 7 and 30
  // ms with an approval of 50 read "147 ms + 50 ms on you".
  const total = formatMs(slices.reduce((sum, { ms }) => sum + ms, 0));
  // Runs parallel to slices: the width at an index belongs to the slice at that index, so neither
  // may be sorted or filtered alone.
  const widths = sliceWidths(slices);
  const legend = latencyLegend(latency);
  // The track has the role of an image, so its label has to say in words what the coloured parts
  // show.
  const spoken = legend.map(({ kind, ms }) => `${latencyKinds[kind].label} ${formatMs(ms)}`);
  return (
    <span className={styles.latency}>
      <span
        className={styles.track}
        role="img"
        aria-label={[`Turn latency, ${total} of measured work`, ...spoken].join(". ")}
      >
        {slices.map(({ kind }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: slices have no identity but their place
          <i key={index} data-kind={kind} style={{ width: `${widths[index]}%` }} />
        ))}
      </span>
      {total}
      {approvalMs !== null && ` + ${formatMs(approvalMs)} on you`}
      <span className={styles.tip} role="tooltip">
        <strong>This turn's measured spans</strong>
        {legend.map(({ kind, ms }) => (
          <span key={kind} className={styles.entry}>
            <i data-kind={kind} />
            {latencyKinds[kind].label}
            <b>{formatMs(ms)}</b>
          </span>
        ))}
        {slices.some(({ kind }) => kind === "server") && (
          <span>
            This response did not include the service timing needed to separate networking from model
            processing.
          </span>
        )}
      </span>
    </span>
  );
}
