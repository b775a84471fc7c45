/** Reminds of a decision that waits out of sight, and leads there. */
import { Button } from "../../../shared/controls/controls.tsx";
import { TriangleAlert } from "../../../shared/controls/icons.ts";
import { waitingText } from "../transcript/model/turnStatus.ts";
import styles from "./PendingDecisionBanner.module.css";

export function PendingDecisionBanner({
  waitedMs,
  pending,
  isElsewhere = false,
  onReveal,
}: {
  waitedMs: number;
  pending: number;
  /** Another chat asks than the one above, which may well be working. */
  isElsewhere?: boolean;
  onReveal(): void;
}) {
  return (
    <p className={styles.pending} role="status">
      <TriangleAlert size={15} />
      {isElsewhere && "In another chat: "}
      {waitingText(waitedMs)}
      {pending > 1 && <b>{pending} decisions waiting</b>}
      <Button onClick={onReveal}>Show me</Button>
    </p>
  );
}
