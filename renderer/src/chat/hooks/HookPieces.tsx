/** The small marks by which hooks and their runs are known at a glance. */
import { memo } from "react";
import type { HookInvocationView, HookStatusView } from "../../../../common/hooks/hookViews.ts";
import { blinking } from "../../../shared/controls/blinking.ts";
import { TriangleAlert } from "../../../shared/controls/icons.ts";
import { Badge } from "../tools/cards/pieces.tsx";
import styles from "./Hooks.module.css";
import {
  type Activity,
  durationText,
  hookStatusWords,
  hookTimeText,
  invocationActivity,
  invocationStatusLabel,
} from "./model/hookWords.ts";

/**
 * Only a paused hook is muted; an active and a deleted one share the accent tone and differ by
 * their word.
 */
export function HookStatusPill({ status }: { status: HookStatusView }) {
  return <Badge tone={status === "paused" ? "muted" : "accent"}>{hookStatusWords[status]}</Badge>;
}

/**
 * The words for a hook as a whole, used unless the caller brings its own.
 */
const hookActivityWords: Record<Activity, string> = {
  working: "Hook is working",
  unread: "Unread hook activity",
  viewed: "Activity viewed",
};

/**
 * The dot has no text, so its meaning is given as a tooltip and, with the image role, to screen
 * readers. The blinking ref is attached only while there is work; when the activity changes, React
 * detaches it.
 */
export function HookActivityDot({
  activity,
  words = hookActivityWords,
}: {
  activity: Activity;
  /**
   * A replacement must have words for all three activities, as there is no falling back for a
   * single one.
   */
  words?: Record<Activity, string>;
}) {
  const label = words[activity];
  return (
    <i
      ref={activity === "working" ? blinking : null}
      className={styles.dot}
      data-activity={activity}
      role="img"
      title={label}
      aria-label={label}
    />
  );
}

/**
 * The optional title and disabled aren't read by the row but passed straight to its button.
 */
export interface InvocationRowProps {
  run: HookInvocationView;
  title?: string;
  disabled?: boolean;
  words?: Record<Activity, string>;
  onOpen(run: HookInvocationView): void;
}

/** One run of a hook in a list of them, which may be long. */
export const InvocationRow = memo(function InvocationRow(props: InvocationRowProps) {
  // What isn't taken out here is spread onto the button, so a new prop that is no button attribute
  // must be taken out as well.
  const { run, words, onOpen, ...button } = props;
  // The time of the event comes before the time it was received. With neither, the place stays
  // blank, because hookTimeText returns a text it can't read as a time unchanged.
  const { summary, eventAt, receivedAt, status, durationMs } = run;
  return (
    <li>
      <button type="button" className={styles.run} onClick={() => onOpen(run)} {...button}>
        <HookActivityDot activity={invocationActivity(run)} words={words} />
        <span dir="auto">
          {summary || "Hook event"}
          <small>{hookTimeText(eventAt ?? receivedAt ?? "")}</small>
        </span>
        <small data-status={status}>{invocationStatusLabel[status]}</small>
        <small className={styles.duration}>{durationText(durationMs)}</small>
      </button>
    </li>
  );
});

/**
 * An empty error draws nothing. The alert role has a screen reader announce a new error at once.
 */
export function ErrorLine({ error }: { error: string }) {
  return (
    error && (
      <p role="alert" className={styles.error}>
        <TriangleAlert size={14} aria-hidden /> {error}
      </p>
    )
  );
}

/**
 * Both can show together, as when a hook was created but is paused. The notice has the status
 * role, which waits for a pause in speech, unlike an error.
 */
export function Messages({ notice, error }: { notice: string; error: string }) {
  return (
    <>
      {notice && (
        <p role="status" className={styles.notice}>
          {notice}
        </p>
      )}
      <ErrorLine error={error} />
    </>
  );
}
