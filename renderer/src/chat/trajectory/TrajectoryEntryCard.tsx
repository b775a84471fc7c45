import { recordOf, textOf } from "../../../../common/records.ts";
import type { TrajectoryEntry } from "../../../../common/sessions/trajectory.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { useCallInView, useCallLinks } from "./callLinks.ts";
import styles from "./Trajectory.module.css";

const kindLabels: Readonly<Record<string, string>> = {
  prompt: "Request",
  model_request: "Model request",
  model_response: "Model response",
  retry: "Retry",
  approval: "Approval",
  tool_call: "Tool call",
  effect: "Effect",
  delegation: "Delegation",
  interruption: "Interruption",
  claim: "Claim",
  trace_limit: "Trace limit",
  outcome: "Outcome",
};

const tones: Readonly<Record<string, string>> = {
  failed: "failure",
  denied: "failure",
  deny: "failure",
  retrying: "warning",
  reported: "warning",
  report: "warning",
  unavailable: "warning",
  limited: "warning",
  completed: "success",
};

export function TrajectoryEntryCard({ entry }: { entry: TrajectoryEntry }) {
  const { callId = "", ts, kind, title, summary, status = "", details, provenance, authorization } = entry;
  const { open } = useCallLinks();
  // The other rows about a call only follow from it.
  const card = useCallInView<HTMLLIElement>(kind === "tool_call" || kind === "delegation" ? callId : "");
  const { actor, origin } = recordOf(provenance);
  const evidence = [actor, recordOf(origin).surface].map(
    (text) => textOf(text).replaceAll("_", " ") || "unknown",
  );
  return (
    <li ref={card} className={styles.entry} data-tone={tones[status]} tabIndex={callId ? -1 : undefined}>
      <header>
        <small>{kindLabels[kind]}</small>
        <b>{title}</b>
        {callId && (
          <Button
            title="Show in conversation"
            aria-label="Show this call in conversation"
            onClick={() => open(callId)}
          >
            Conversation
          </Button>
        )}
        {ts && <time dateTime={ts}>{timeLabel(ts)}</time>}
      </header>
      <p dir="auto">{summary}</p>
      <small>Evidence: {evidence.join(" · ")}</small>
      {authorization !== undefined && <Authorization of={recordOf(authorization)} />}
      {Object.keys(recordOf(details)).length > 0 && (
        <details>
          <summary>Details</summary>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long details are scrolled by keyboard, too */}
          <pre tabIndex={0}>{JSON.stringify(details, null, 2)}</pre>
        </details>
      )}
    </li>
  );
}

function Authorization({ of: { verdict, source, modality } }: { of: Record<string, unknown> }) {
  return (
    <small>
      Authorization: {textOf(verdict)} by {textOf(source)} · {textOf(modality)}
    </small>
  );
}

function timeLabel(ts: string): string {
  const time = new Date(ts);
  if (Number.isNaN(time.getTime())) return ts;
  return time.toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit", second: "2-digit" });
}
