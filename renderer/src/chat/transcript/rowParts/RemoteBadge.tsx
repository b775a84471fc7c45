/*
 * Names the peer device of a shared session in a small badge, and draws nothing if `remote` is no
 * record or its peer's label comes out empty. The compact form shows the icon alone and moves the
 * words into its accessible name.
 */
import { isRecord } from "../../../../../common/records.ts";
import { neutraliseLabel } from "../../../../../common/text/labels.ts";
import { MonitorSmartphone } from "../../../../shared/controls/icons.ts";
import styles from "./Transcript.module.css";

/** The other device of a session that two of them share. */
export function RemoteBadge({ remote, compact = false }: { remote: unknown; compact?: boolean }) {
  const peer = isRecord(remote) ? neutraliseLabel(remote.peer) : "";
  if (!isRecord(remote) || !peer) return null;
  // Any role other than "executor" reads as "Running on".
  const isDriven = remote.role === "executor";
  const title = `${isDriven ? "Driven from" : "Running on"} ${peer}`;
  return (
    <span className={styles.remote} title={title} {...(compact && { role: "img", "aria-label": title })}>
      <MonitorSmartphone size={13} />
      {!compact && `${isDriven ? "from" : "on"} ${peer}`}
    </span>
  );
}
