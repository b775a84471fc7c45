/*
 * Renders one banner for each incoming entry of the remote status, with a button that asks for
 * that entry's session to be stopped.
 */
import { Button } from "../../../shared/controls/controls.tsx";
import { useRemoteStatus } from "../../../shared/slices/remoteStatus.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { incomingTaskLabel } from "../../../shared/text/deviceLabels.ts";
import styles from "./IncomingTasks.module.css";

/** Tells of each task that another device has done here, and stops it. */
export function IncomingTasks() {
  const api = usePageApi();
  // Without a status there are no entries, so nothing is rendered.
  const incoming = useRemoteStatus()?.incoming ?? [];
  return incoming.map(({ sessionId, from }) => (
    <p key={sessionId} className={styles.banner} role="status">
      {incomingTaskLabel(from)}
      <Button onClick={() => void api.stopIncoming(sessionId)}>Stop</Button>
    </p>
  ));
}
