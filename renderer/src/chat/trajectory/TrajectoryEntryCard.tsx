/*
 * Draws one step of a trajectory with its kind, time, summary, evidence and permission. A step
 * that belongs to a call can be scrolled to and focused when the inspector marks it as wanted, and
 * has a button that leads to the conversation. Details are turned into text on demand, since a
 * trajectory can hold many cards.
 */
import { memo, useState } from "react";
import { recordOf, textOf } from "../../../../common/records.ts";
import type { TrajectoryEntry } from "../../../../common/sessions/trajectory.ts";
import { LinkButton } from "../../../shared/controls/controls.tsx";
import { useInView } from "./callLinks.ts";
import styles from "./Trajectory.module.css";

/**
 * A kind that isn't listed has no label, and the card then shows its title alone.
 */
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

/**
 * Statuses that aren't listed leave the card without a tone.
 */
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

export interface TrajectoryEntryCardProps {
  entry: TrajectoryEntry;
  /** It is to be brought into view. */
  isWanted: boolean;
  onReached(): void;
  onOpenCall(callId: string): void;
}

/** There are hundreds, which needn't be drawn anew when one of them is looked for. */
export const TrajectoryEntryCard = memo(function TrajectoryEntryCard({
  entry,
  isWanted,
  onReached,
  onOpenCall,
}: TrajectoryEntryCardProps) {
  const { callId = "", ts, kind, title, summary, status = "", details, provenance, authorization } = entry;
  // Once wanted, the card is scrolled to and focused, and then calls onReached, by which the
  // parent forgets the target.
  const card = useInView<HTMLLIElement>(isWanted, onReached);
  const { actor, origin } = recordOf(provenance);
  // Underscores become spaces, and an empty text becomes "unknown": the actor "mivo_policy"
  // without an origin reads "mivo policy · unknown".
  const evidence = [actor, recordOf(origin).surface].map(
    (text) => textOf(text).replaceAll("_", " ") || "unknown",
  );
  // With -1 a script can focus the card while the Tab key passes it by. Without a tabIndex a list
  // item can't take focus, and the jump to a call would leave focus where it was.
  return (
    <li ref={card} className={styles.entry} data-tone={tones[status]} tabIndex={callId ? -1 : undefined}>
      <header>
        <small>{kindLabels[kind]}</small>
        <b>{title}</b>
        {callId && (
          <LinkButton
            title="Show in conversation"
            aria-label="Show this call in conversation"
            onClick={() => onOpenCall(callId)}
          >
            Conversation
          </LinkButton>
        )}
        {ts && <time dateTime={ts}>{timeLabel(ts)}</time>}
      </header>
      <p dir="auto">{summary}</p>
      <small>Evidence: {evidence.join(" · ")}</small>
      {authorization !== undefined && <Authorization of={recordOf(authorization)} />}
      {Object.keys(recordOf(details)).length > 0 && <Details of={details} />}
    </li>
  );
});

/** Long, and mostly not looked at. */
function Details({ of: details }: { of: unknown }) {
  // Follows the element's own toggle event, so the JSON is built while the details are open and
  // dropped when they close.
  const [isOpen, setOpen] = useState(false);
  return (
    <details onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary>Details</summary>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long details are scrolled by keyboard, too */}
      {isOpen && <pre tabIndex={0}>{JSON.stringify(details, null, 2)}</pre>}
    </details>
  );
}

function Authorization({ of: { verdict, source, modality } }: { of: Record<string, unknown> }) {
  return (
    <small>
      Authorization: {textOf(verdict)} by {textOf(source)} · {textOf(modality)}
    </small>
  );
}

/**
 * Made once and shared by the cards, because building a formatter costs far more than using it.
 * The undefined locale means the default one of the runtime.
 */
const clock = new Intl.DateTimeFormat(undefined, { hour: "2-digit", minute: "2-digit", second: "2-digit" });

function timeLabel(ts: string): string {
  const time = new Date(ts);
  // Formatting an invalid date throws a RangeError, so a time that can't be parsed is shown as it
  // was written.
  return Number.isNaN(time.getTime()) ? ts : clock.format(time);
}
